// What an application asks of a player that plays, stands still, or changes.
#include <ZelvoPlayer.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <thread>

#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/player/KnownRecording.h"
#include "tests/support/Measure.h"
#include "tests/writers/Cipher.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/PacketList.h"

namespace {

using writers::ByteString;
// Drives a player through its C calls and checks what it answers and shows. In the timed tests a
// scenario writes its result in ms to a reference, and KeepsBelow holds it against a limit; a
// scenario that returns early leaves ms as it was. Pictures are recognised by checksum and by
// times 40 ms apart. Taking the shown pictures empties the list, so tests take once before a step
// to drop old ones and once behind it to judge new ones.
constexpr int kWidth = 352;
constexpr int kHeight = 288;

// The longest that any call took.
class Stopwatch {
 public:
  template <typename Call>
  int operator()(Call call) {
    const auto start = std::chrono::steady_clock::now();
    const int result = call();
    // The maximum is kept, not a sum or a mean: calls of 3, 250 and 5 ms give 250, so many quick
    // calls can't hide a slow one.
    longest_ = std::max(longest_, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start));
    return result;
  }
  double Longest() const { return longest_.count(); }

 private:
  std::chrono::duration<double, std::milli> longest_{0};
};

TEST(Answers, PausedFilesAnswerAtOnce) {
  const auto longest_call = [](const std::string& name, double& ms) {
    KnownRecording recording(name);
    const int port = recording.Port();
    Stopwatch timed;
    // The second round starts from what the first one left: a player that has been sought, stepped
    // and reversed, and stands paused again.
    for (int round = 0; round < 2; ++round) {
      EXPECT_TRUE(timed([&] { return Zelvo_Pause(port, 0); }));
      std::this_thread::sleep_for(std::chrono::milliseconds(60));  // the queues fill
      EXPECT_TRUE(timed([&] { return Zelvo_Pause(port, 1); }));
      EXPECT_TRUE(timed([&] { return Zelvo_SetPlayPos(port, 0.3f); }));
      EXPECT_TRUE(timed([&] { return Zelvo_OneByOne(port); }));
      EXPECT_TRUE(timed([&] { return Zelvo_OneByOneBack(port); }));
      EXPECT_GE(timed([&] { return Zelvo_GetPlayedTimeEx(port); }), 0);
      EXPECT_TRUE(timed([&] { return Zelvo_SpeedNormal(port); }));
      EXPECT_TRUE(timed([&] { return Zelvo_ReversePlay(port); }));
      EXPECT_TRUE(timed([&] { return Zelvo_Play(port, nullptr); }));
      // Leaves the player paused at the end of a round, so the next round resumes it, and after
      // the last one Stop and CloseFile are timed on a player that stands still.
      EXPECT_TRUE(timed([&] { return Zelvo_Pause(port, 1); }));
    }
    EXPECT_TRUE(timed([&] { return Zelvo_Stop(port); }));
    EXPECT_TRUE(timed([&] { return Zelvo_CloseFile(port); }));
    ms = timed.Longest();
  };
  for (const std::string& name : kSeekable) {
    SCOPED_TRACE(name);
    // The limit holds for the longest single call of a recording, not for the whole run, which
    // sleeps longer than that by itself.
    EXPECT_TRUE(KeepsBelow(200, [&](double& ms) { longest_call(name, ms); }));
  }
}

// The longest call, in ms.
void PushWhilePaused(const std::string& name, double& ms) {
  constexpr unsigned kBuffer = 100000;
  const ByteString stream = ReadRecording(name);
  const ByteString header = HeaderFor(name);
  Player player;
  const int port = player.Port();
  // In this mode a paused player is expected to refuse data once it is full. LeaveStanding doesn't
  // set it and expects the opposite.
  Zelvo_SetStreamOpenMode(port, ZELVO_STREAM_LIKE_FILE);
  ASSERT_TRUE(Zelvo_OpenStream(port, header.data(), kMediaHeaderSize, kBuffer));
  player.Watch();
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  Stopwatch timed;
  size_t at = 0;
  const auto push = [&] {
    constexpr unsigned kChunk = 1000;
    // Begins again at the front when no whole chunk is left. Of a stream of 4500 bytes the chunks
    // at 0 to 3000 are sent and the last 500 bytes are not.
    if (at + kChunk > stream.size()) at = 0;
    const int taken = timed([&] { return Zelvo_InputData(port, &stream[at], kChunk); });
    // The position moves on only if the chunk was taken, so a refused chunk is offered again and
    // the stream has no hole.
    if (taken) at += kChunk;
    return taken;
  };
  // 20 chunks are 20000 bytes, a fifth of the buffer, so none of them may be refused before play
  // has begun to empty it.
  for (int i = 0; i < 20; ++i) ASSERT_TRUE(push());
  ASSERT_TRUE(WaitFor([&] { return !player.TakeShown().empty(); }));
  EXPECT_TRUE(timed([&] { return Zelvo_Pause(port, 1); }));
  // Bounds the loop below: 2000 chunks are 2 MB, twenty times the buffer. A player that never
  // refuses fails here instead of looping for ever.
  unsigned pushed = 0;
  while (push()) ASSERT_LT(++pushed, 2000u);
  // Asked directly behind the refused push, before another call on this port can leave an error of
  // its own.
  EXPECT_EQ(Zelvo_GetLastError(port), ZELVO_BUFFER_FULL);
  // Paused, the player must still hold more than half of the 100000 bytes; it may not have made
  // room by dropping them.
  EXPECT_GT(timed([&] { return Zelvo_GetSourceBufferRemain(port); }), 50000);
  EXPECT_GE(timed([&] { return Zelvo_GetPlayedTimeEx(port); }), 0);
  // Drops what was shown before, so that the wait for a picture below can be met only by play that
  // goes on.
  player.TakeShown();
  EXPECT_TRUE(timed([&] { return Zelvo_Pause(port, 0); }));
  // Room comes only as play consumes data, so the push is repeated until it is taken.
  EXPECT_TRUE(WaitFor([&] { return push(); }));
  EXPECT_TRUE(WaitFor([&] { return !player.TakeShown().empty(); }));
  EXPECT_TRUE(timed([&] { return Zelvo_ResetSourceBuffer(port); }));
  EXPECT_TRUE(timed([&] { return Zelvo_Stop(port); }));
  ms = timed.Longest();
}

TEST(Answers, PausedStreamsTakeDataUntilTheyAreFull) {
  for (const std::string name : {"plain.own", "reordered.ps", "reordered.ts"}) {
    SCOPED_TRACE(name);
    EXPECT_TRUE(KeepsBelow(200, [&](double& ms) { PushWhilePaused(name, ms); }));
  }
}

// A live view that stands still while its camera sends several times what the player has room for. The longest that
// data was refused, or that the newest picture took to come, in ms.
void LeaveStanding(Clip::Container container, bool steps, double& ms) {
  // The clip has 50 pictures and a key frame at every twelfth. Cut to 48 it ends with a whole
  // group, and a copy put behind it begins with a key frame.
  constexpr size_t kWholeGroups = 48;
  Video video{writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264"), kWidth, kHeight};
  video.frames.resize(kWholeGroups);
  // Reads 48 places behind the growing end, so copies are copied in turn: picture 96 comes from
  // 48, which came from 0, and its place is 48 + 48. In all there are 13 * 48 = 624 pictures,
  // about 25 s.
  for (size_t i = 0; i < 12 * kWholeGroups; ++i) {
    video.frames.push_back(video.frames[i]);
    video.frames.back().place += kWholeGroups;
  }
  const Camera camera = Camera::Of(video, Camera::kRtp);
  const ByteString stream = container == Clip::kRtp ? camera.Header() : RecordedIn(container, video);
  std::vector<ByteString> pieces;
  if (container == Clip::kRtp) pieces = camera.Pieces();
  // For RTP the stream is the header alone, so nothing is added to the camera's own pieces.
  // Otherwise what follows the header is cut up: 2500 bytes give pieces of 1000, 1000 and 500.
  for (size_t at = kMediaHeaderSize; at < stream.size(); at += pieces.back().size()) {
    pieces.emplace_back().Add(std::span(stream).subspan(at, std::min<size_t>(1000, stream.size() - at)));
  }

  Player player;
  const int port = player.Port();
  ASSERT_TRUE(Zelvo_OpenStream(port, stream.data(), kMediaHeaderSize, 51200));
  std::atomic<int> faults = 0;
  // A lambda without captures, as the player takes a plain function pointer; the counter travels
  // through the user pointer. It is atomic because the callback may come on another thread.
  const auto count = [](int, RunTimeInfo*, void* user) { ++*static_cast<std::atomic<int>*>(user); };
  Zelvo_SetRunTimeInfoCallBackEx(port, 2, count, &faults);
  player.Watch();
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  Stopwatch timed;
  for (size_t i = 0; i < pieces.size(); ++i) {
    const auto push = [&] {
      return Zelvo_InputData(port, pieces[i].data(), static_cast<unsigned>(pieces[i].size())) == 1;
    };
    // Times the whole wait until the piece is taken, retries included. A single refused call may
    // return quickly and would hide for how long data was refused.
    ASSERT_TRUE(timed([&] { return WaitFor(push, std::chrono::minutes(1)); }));
    // Longer than the 2 s named below, so the first half of the stream has grown old by the time
    // the stepping is checked. It must stand in front of the continue, which skips the rest for
    // this piece.
    if (steps && i == pieces.size() / 2) std::this_thread::sleep_for(std::chrono::milliseconds(2200));
    // Of 1000 pieces, number 50 is the one behind which the view is made to stand still; the other
    // 949 follow while it stands.
    if (i != pieces.size() / 20) continue;
    ASSERT_TRUE(WaitFor([&] { return !player.TakeShown().empty(); }));
    // Either way of standing still is tried. A step is repeated until it answers 1, as the next
    // picture may not be ready, while Pause has to succeed at once.
    ASSERT_TRUE(steps ? WaitFor([&] { return Zelvo_OneByOne(port) == 1; }) : Zelvo_Pause(port, 1) == 1);
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(1200));  // until nothing is new any more
  player.TakeShown();
  if (steps) {
    // Three steps must show three neighbours, such as 20000, 20040 and 20080 ms, which lie 80 ms
    // apart. Any other distance ends the run without a result in ms.
    for (int i = 0; i < 3; ++i) ASSERT_TRUE(WaitFor([&] { return Zelvo_OneByOne(port) == 1; }));
    const std::vector<Shown> neighbours = player.TakeShown();
    ASSERT_EQ(neighbours.size(), 3u);
    // What came within 2 s is as good as new. On a busy machine that can be one of the old ones: measure again.
    if (neighbours[2].time - neighbours[0].time != 2 * 40u) return;
  }
  ASSERT_TRUE(steps ? Zelvo_Play(port, nullptr) : Zelvo_Pause(port, 0));
  // That the last one is whole may show only when more comes.
  const int newest = (static_cast<int>(video.frames.size()) - 2) * 40;
  // With 624 pictures newest is 622 * 40 = 24880, so the wait ends above 24860. The 20 ms are half
  // a picture, for formats that round times.
  ASSERT_TRUE(timed([&] { return WaitFor([&] { return Zelvo_GetPlayedTimeEx(port) > newest - 20; }); }));

  const std::vector<uint32_t> expected = ExpectedPictures("plain");
  for (const Shown& picture : player.TakeShown()) {
    // Adding half a picture before dividing undoes the rounding: 24879 gives 24899 / 40 = 622, and
    // 622 % 48 = 46 is the picture of the clip that was repeated there.
    EXPECT_EQ(picture.checksum, expected[(picture.time + 20) / 40 % kWholeGroups]);  // some formats round times
    // What is shown after the stand must come from the second half of the stream, here later than
    // 12440 ms. Playing on from the old place would fail.
    EXPECT_GT(picture.time, static_cast<uint32_t>(newest) / 2);
  }
  EXPECT_EQ(faults, 0);
  ms = timed.Longest();
}

TEST(Answers, PausedLiveStreamsTakeEverythingAndGoOnWithTheNewest) {
  using enum Clip::Container;
  for (const auto& [container, steps] :
       {std::pair(kOwn, false), {kProgram, false}, {kTransport, false}, {kRtp, false}, {kProgram, true}}) {
    SCOPED_TRACE(std::to_string(container) + (steps ? ", stepping" : ""));
    // The limit covers both delays that LeaveStanding times: how long a piece was refused, and how
    // long the newest picture took to come.
    EXPECT_TRUE(KeepsBelow(500, [&](double& ms) { LeaveStanding(container, steps, ms); }));
  }
}

// The size that a JPEG names in its frame header.
std::pair<int, int> SizeOfJpeg(const std::vector<uint8_t>& jpeg) {
  // Goes from marker to marker, starting behind the two bytes that open a JPEG. A segment's length
  // counts its own two bytes but not the marker, hence the 2: one of length 16 at offset 2 leads
  // to offset 20. The bound keeps the bytes up to i + 8 readable.
  for (size_t i = 2; i + 9 < jpeg.size() && jpeg[i] == 0xFF; i += 2 + size_t{jpeg[i + 2]} * 256 + jpeg[i + 3]) {
    // The frame header names the height before the width, so the two are swapped here: 0x01 0x60
    // at i + 7 is a width of 352.
    if (jpeg[i + 1] == 0xC0) return {jpeg[i + 7] * 256 + jpeg[i + 8], jpeg[i + 5] * 256 + jpeg[i + 6]};
  }
  // A pair of zeros when no such header is found, which matches no expected size.
  return {};
}

TEST(Answers, SnapshotsShowThePictureOrAPartOfIt) {
  KnownRecording recording("plain.mp4");
  const int port = recording.Port();
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, 20));
  constexpr size_t kBmpHeader = 54;
  // Four bytes a pixel: 352 * 288 * 4 + 54 = 405558 bytes, exactly what the call must report.
  std::vector<uint8_t> whole(kBmpHeader + kWidth * kHeight * 4);
  std::vector<uint8_t> part(whole.size());
  unsigned size = 0;
  ASSERT_TRUE(Zelvo_GetBMP(port, whole.data(), static_cast<unsigned>(whole.size()), &size));
  EXPECT_EQ(size, whole.size());
  EXPECT_FALSE(Zelvo_GetBMP(port, whole.data(), 1000, &size));

  const _MP_RECT_ rect{64, 32, 223, 159};  // the last row and column belong to it
  constexpr size_t kPartWidth = 160;
  constexpr size_t kPartHeight = 128;
  CROP_PIC_INFO crop{part.data(), 0, static_cast<uint32_t>(part.size()), 0, 0, 0, &rect};
  ASSERT_TRUE(Zelvo_GetCropBMP(port, &crop));
  EXPECT_EQ(crop.width, kPartWidth);
  EXPECT_EQ(crop.height, kPartHeight);
  ASSERT_EQ(crop.size, kBmpHeader + kPartWidth * kPartHeight * 4);
  for (size_t y = 0; y < kPartHeight; ++y) {
    // Where row y of the part begins in the whole: for y = 0 at (32 * 352 + 64) * 4 = 45312 bytes.
    // This relies on rows stored from the top; stored from the bottom, the part would begin at row
    // 287 - 159 = 128.
    const size_t from = ((32 + y) * kWidth + 64) * 4;
    ASSERT_EQ(std::memcmp(&part[kBmpHeader + y * kPartWidth * 4], &whole[kBmpHeader + from], kPartWidth * 4), 0) << y;
  }

  std::vector<uint8_t> jpeg(kWidth * kHeight * 3 / 2);
  ASSERT_TRUE(Zelvo_GetJPEG(port, jpeg.data(), static_cast<unsigned>(jpeg.size()), &size));
  EXPECT_EQ(SizeOfJpeg(jpeg), std::pair(kWidth, kHeight));
  // Reuses the buffer of the whole JPEG, which is overwritten. Its length stays in size for the
  // comparison at the end.
  crop = {jpeg.data(), 0, static_cast<uint32_t>(jpeg.size()), 0, 0, 0, &rect};
  ASSERT_TRUE(Zelvo_GetCropJPEG(port, &crop));
  EXPECT_EQ(SizeOfJpeg(jpeg), std::pair(160, 128));
  EXPECT_LT(crop.size, size);
}

// How far the pictures of two players are apart, in ms, but for the worst tenth.
void PlayTogether(double& ms) {
  KnownRecording first("reordered.ps");
  KnownRecording second("reordered.ps");
  for (KnownRecording* recording : {&first, &second}) {
    // Both join the group and go to picture 0 before either runs, so the late start below is the
    // one difference between them.
    ASSERT_TRUE(Zelvo_SetSycGroup(recording->Port(), 1));
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(recording->Port(), 0));
  }
  first.TakeShown();
  second.TakeShown();
  ASSERT_TRUE(Zelvo_Pause(first.Port(), 0));
  // The second player starts 150 ms late. Without the group its pictures would stay about that far
  // behind, well above the limit of 20 ms.
  std::this_thread::sleep_for(std::chrono::milliseconds(150));
  ASSERT_TRUE(Zelvo_Pause(second.Port(), 0));
  ASSERT_TRUE(first.GetPlayer().WaitForEnd());
  ASSERT_TRUE(second.GetPlayer().WaitForEnd());
  const auto one = first.GetPlayer().TakeShown();
  const auto other = second.GetPlayer().TakeShown();
  std::vector<double> apart;
  for (const Shown& shown : one) {
    const auto same =
        std::find_if(other.begin(), other.end(), [&](const Shown& picture) { return picture.time == shown.time; });
    // Leaves out pictures that the other player didn't show and the first 800 ms, in which the
    // late one may still be catching up.
    if (same == other.end() || shown.time < 800) continue;
    apart.push_back(std::abs(std::chrono::duration<double, std::milli>(same->at - shown.at).count()));
  }
  if (apart.size() < 20) return;  // late ones were left out
  std::sort(apart.begin(), apart.end());
  // Of 30 sorted distances this is number 27, counted from 0, so the two largest don't count.
  ms = apart[apart.size() * 9 / 10];
}

// A player by its handle that was given a whole stream, and the pictures that it has shown.
struct Handle {
  // The stream dies when the constructor returns, so the player can't rely on these pointers
  // afterwards. Failures are noted with EXPECT, since ASSERT contains a return that a constructor
  // doesn't allow.
  explicit Handle(ByteString stream) {
    const _MP_STREAM_PARA_ mode = {1, ZELVO_STREAM_LIKE_FILE};
    const _MP_STREAM_DATA_ records[] = {{0, kMediaHeaderSize, stream.data()},
                                        {1, static_cast<uint32_t>(stream.size()), stream.data()},
                                        {1, 0xFFFFFFFF, nullptr}};
    EXPECT_EQ(MP_CreateHandle(&player, 1, 0), MP_OK);
    EXPECT_EQ(MP_SetStreamMode(player, &mode), MP_OK);
    EXPECT_EQ(MP_OpenStream(player, &records[0]), MP_OK);
    EXPECT_EQ(MP_InputData(player, &records[1], 0), MP_OK);
    EXPECT_EQ(MP_InputData(player, &records[2], 0), MP_OK);
    // The checksum is stored before the count goes up, so whoever sees shown reach n finds at
    // least n checksums.
    const auto on_picture = [](void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
      Handle& self = *static_cast<Handle*>(user);
      self.checksums.push_back(writers::SumOf({frame->data, frame->data_length}).checksum);
      ++self.shown;
    };
    // The player keeps this pointer, so a Handle must stay where it is; its atomic member already
    // forbids copies.
    MP_RegisterDisplayCB(player, on_picture, this, 0, 0);
    MP_SetDisplayMode(player, 0);
    MP_SetVideoWindow(player, nullptr, 0, 0);
  }
  ~Handle() { MP_DestroyHandle(player); }
  bool WaitForShown(size_t pictures) const {
    return WaitFor([&] { return shown >= pictures; });
  }

  void* player = nullptr;
  // Has no lock. It may be read only when no more pictures can come, as behind MP_Stop.
  std::vector<uint32_t> checksums;
  std::atomic<size_t> shown = 0;
};

TEST(Answers, ASnapshotInAFileIsTheOneInMemory) {
  const writers::TemporaryFile file(ByteString(1 << 20, 7));  // longer than what replaces it
  const Handle handle(ReadRecording("plain.own"));
  EXPECT_NE(MP_GetPictureFile(handle.player, MP_PICTURE_BMP, 32, file.Path(), 0, 0), MP_OK) << "nothing is shown yet";
  ASSERT_EQ(MP_Play(handle.player), MP_OK);
  ASSERT_TRUE(handle.WaitForShown(1));
  // Paused, the snapshot in memory and the one in the file are of the same picture. While it
  // played, another could come between the two calls.
  ASSERT_EQ(MP_Pause(handle.player, 1), MP_OK);
  const std::pair<_MP_PICTURE_, int> cases[] = {{MP_PICTURE_BMP, 32}, {MP_PICTURE_JPEG, 90}, {MP_PICTURE_JPEG, 20}};
  for (const auto& [format, quality] : cases) {
    ByteString in_memory(1 << 20);
    // Goes in as the room in the buffer and comes back as the length written, to which the buffer
    // is then cut for the comparison.
    auto size = static_cast<uint32_t>(in_memory.size());
    ASSERT_EQ(MP_GetPictureData(handle.player, format, quality, in_memory.data(), &size, 0, 0), MP_OK);
    in_memory.resize(size);
    ASSERT_EQ(MP_GetPictureFile(handle.player, format, quality, file.Path(), 0, 0), MP_OK);
    EXPECT_TRUE(writers::ReadFile(file.Path()) == in_memory) << quality;
    // Two ways to fail: the first path can't be opened, while /dev/full opens and then refuses
    // what is written, so errors of writing must be noticed too.
    for (const char* path : {"/no/such/folder/picture", "/dev/full"}) {
      EXPECT_NE(MP_GetPictureFile(handle.player, format, quality, path, 0, 0), MP_OK) << path;
    }
  }
}

// Nothing packs what is kept, so no data comes; but it must cost no picture, full or not, nor hold up the end.
TEST(Answers, PreRecordingLeavesPlayAsItIs) {
  const MP_PreRecordCB never = [](void*, const MP_RECORD_DATA_INFO*, void*, int) { ADD_FAILURE(); };
  Camera camera = {.video = writers::ReadElementaryStream(TEST_DATA_DIR "/player/plain.264")};
  ByteString recording = camera.Header();
  std::vector<uint32_t> expected;
  // Numbers go on from one pass to the next, 0, 50 and so on to 250: six passes, 300 pictures,
  // long enough to switch recording while it plays.
  for (; camera.first_number < 300; camera.first_number += KnownRecording::kPictures) {
    for (const ByteString& piece : camera.Pieces()) recording.Add(piece);
    for (const uint32_t picture : ExpectedPictures("plain")) expected.push_back(picture);
  }
  Handle handle(recording);
  ASSERT_EQ(MP_SetPreRecordFlag(handle.player, 1), MP_OK);
  ASSERT_EQ(MP_Play(handle.player), MP_OK);
  ASSERT_EQ(MP_SetPlaySpeed(handle.player, 16), MP_OK);
  ASSERT_TRUE(handle.WaitForShown(220));
  // Registered and switched in mid-play, after 220 and 250 of 300 pictures, so a picture lost
  // through the change would be missing from the comparison below.
  EXPECT_EQ(MP_RegisterPreRecordCB(handle.player, never, nullptr, 0), MP_OK);
  ASSERT_TRUE(handle.WaitForShown(250));
  EXPECT_EQ(MP_SetPreRecordFlag(handle.player, 0), MP_OK);
  // With the flag off, registering must be refused as out of order. The flag then goes on again
  // for the rest of play.
  EXPECT_EQ(MP_RegisterPreRecordCB(handle.player, never, nullptr, 0), MP_E_ORDER);
  EXPECT_EQ(MP_SetPreRecordFlag(handle.player, 1), MP_OK);
  ASSERT_TRUE(handle.WaitForShown(expected.size()));
  // Stops the player before the checksums are read, which have no lock.
  ASSERT_EQ(MP_Stop(handle.player), MP_OK);
  EXPECT_EQ(handle.checksums, expected);
}

TEST(Answers, PlayersOfAGroupShowTheSameMoment) {
  EXPECT_TRUE(KeepsBelow(20, PlayTogether));
}

TEST(Answers, ANewHeaderOpensTheStreamAgain) {
  const ByteString first = ReadRecording("plain.own");
  const ByteString header =
      writers::WriteMediaHeader({.system_format = 2, .video_codec = 0x100, .audio_codec = 0x7111});
  Player player;
  const int port = player.Port();
  Zelvo_SetStreamOpenMode(port, 0);
  ASSERT_TRUE(Zelvo_OpenStream(port, first.data(), kMediaHeaderSize, 1 << 20));
  Zelvo_SetDisplayBuf(port, 1);
  player.Collect(1);
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  // The second argument grows with each push, 1, 2, 3, and so does the number of ends that is
  // waited for.
  player.Push(first, 1);
  ASSERT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), ExpectedPictures("plain"));

  // The same header changes nothing.
  ASSERT_TRUE(Zelvo_InputData(port, first.data(), kMediaHeaderSize));
  player.Push(first, 2);
  ASSERT_TRUE(player.WaitForEnd(2));
  EXPECT_EQ(player.Checksums().size(), 2 * size_t{KnownRecording::kPictures});

  ASSERT_TRUE(Zelvo_InputData(port, header.data(), kMediaHeaderSize));
  player.Collect(1);
  player.Push(ReadRecording("large.ps"), 3);
  ASSERT_TRUE(player.WaitForEnd(3));
  auto pictures = player.Checksums();
  // The collected pictures of both earlier passes are still at the front, 2 * 50 of them, and are
  // removed so that only those behind the new header are compared.
  pictures.erase(pictures.begin(), pictures.begin() + 2 * KnownRecording::kPictures);
  EXPECT_EQ(pictures, ExpectedPictures("large"));
}

TEST(Answers, EncipheredStreamsNeedTheirKey) {
  using writers::kKey;
  constexpr uint8_t kWrongKey[16] = {1, 2, 3};
  constexpr uint32_t kTenRounds = 2;
  const ByteString enciphered = writers::ReadFile(TEST_DATA_DIR "/demux/h264own.aes10");
  ByteString stream = writers::WriteMediaHeader({.system_format = 1, .video_codec = 0x100});
  auto from = enciphered.begin();
  uint32_t number = 0;
  for (const auto& frame : writers::ReadElementaryStream(TEST_DATA_DIR "/demux/h264.264")) {
    // The enciphered file is cut with the frame sizes of the plain one, which works because
    // enciphering keeps each frame's length.
    const auto end = from + static_cast<std::ptrdiff_t>(frame.data.size());
    const bool key = frame.type == 'I';
    stream.Add(
        writers::WriteOwnGroup({number,
                                number * 64 / 25,
                                key ? 0x1001u : 0x1003u,
                                {{key ? uint16_t{0x1003} : uint16_t{0x1004}, ByteString(from, end), kTenRounds}}}));
    from = end;
    ++number;
  }
  const auto expected = ExpectedPictures("h264");
  for (const uint8_t* key : {kKey, kWrongKey, static_cast<const uint8_t*>(nullptr)}) {
    // Compares addresses, not contents: the list holds a pointer to kKey itself.
    SCOPED_TRACE(key == kKey ? "the key" : key ? "a wrong key" : "no key");
    Player player;
    const int port = player.Port();
    Zelvo_SetStreamOpenMode(port, 0);
    ASSERT_TRUE(Zelvo_OpenStream(port, HeaderFor(".ps").data(), kMediaHeaderSize, 1 << 20));
    if (key) {
      ByteString lent(key, key + sizeof(kKey));
      ASSERT_TRUE(Zelvo_SetSecretKey(port, 1, lent.data(), 128));
      // Wipes the lent key, so that a player which kept the pointer instead of the bytes would
      // decipher with zeros and fail.
      std::fill(lent.begin(), lent.end(), 0);
    }
    // The key outlasts the application's copy, and a new header.
    ASSERT_TRUE(Zelvo_InputData(port, stream.data(), kMediaHeaderSize));
    player.Collect(1);
    player.Push(stream, 1);
    // The end must come with a wrong key or none as well; data that can't be read may not hold it
    // up.
    EXPECT_TRUE(player.WaitForEnd());
    const auto pictures = player.Checksums();
    if (key == kKey) {
      EXPECT_EQ(pictures, expected);
    } else {
      // Without the right key the player may show something or nothing, but no picture of the real
      // video.
      for (const uint32_t picture : pictures) EXPECT_EQ(std::count(expected.begin(), expected.end(), picture), 0);
    }
  }
}

}  // namespace
