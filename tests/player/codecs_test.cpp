// Every codec through the whole player, in every container that a recorder puts it in.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numeric>
#include <random>
#include <utility>

#include "common/MediaTypes.h"
#include "common/StartCode.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/player/KnownRecording.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/PacketList.h"

// GoogleTest finds this through argument-dependent lookup, so it has to stay in the namespace of
// Clip. Inside the unnamed namespace below it would be passed over, and a failing test would print
// its parameter some other way.
void PrintTo(const Clip& clip, std::ostream* out) {
  *out << clip.name;
}

namespace {

using enum Clip::Container;

class Codecs : public testing::TestWithParam<Clip> {
 protected:
  // Those of the containers that carry the clip.
  std::vector<Clip::Container> Carrying(std::vector<Clip::Container> containers) const {
    // The containers of a clip are a set of bits and each Container is one of them, so the mask
    // picks what can't be written. A clip with only kProgram turns {kOwn, kProgram} into
    // {kProgram}. The order stays, and an empty result makes the callers' loops do nothing.
    std::erase_if(containers, [](Clip::Container container) { return !(GetParam().containers & container); });
    return containers;
  }
};

// Plays the video as a live stream and compares the checksums of its pictures with the expected
// ones, in order. The video may differ from the clip that the checksums come from, which lets the
// tests below change stamps, cut frames apart or leave some out.
void ExpectLive(const Video& video, Clip::Container container, const std::vector<uint32_t>& expected) {
  SCOPED_TRACE(container);
  const Camera camera = Camera::Of(video, Camera::kRtp);
  // RTP has only a header here, as its packets come from the camera itself. The other containers
  // are written whole, header and body in one string.
  const writers::ByteString stream = container == kRtp ? camera.Header() : RecordedIn(container, video);
  Player player;
  ASSERT_TRUE(Zelvo_SetStreamOpenMode(player.Port(), ZELVO_STREAM_LIVE));
  // The player gets the first kMediaHeaderSize bytes as the header. The body is pushed further
  // down from that same offset, so that no byte is sent twice or left out.
  ASSERT_TRUE(Zelvo_OpenStream(player.Port(), stream.data(), kMediaHeaderSize, 1 << 20));
  ASSERT_TRUE(Zelvo_SetDisplayBuf(player.Port(), 1));
  // This comes before play begins, because the first pictures may be decoded as soon as data
  // arrives.
  player.Collect(1, false);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  if (container == kRtp) {
    ASSERT_TRUE(camera.Push(player));
  } else {
    player.Push({stream.begin() + kMediaHeaderSize, stream.end()}, container);
  }
  EXPECT_TRUE(player.WaitForEnd());
  EXPECT_EQ(player.Checksums(), expected);
  // The empty braces stand for the usual less-than and the last argument picks the time. Two
  // pictures with the same time pass, while one that is earlier than its forerunner fails.
  EXPECT_TRUE(std::ranges::is_sorted(player.Pictures(), {}, &Picture::time));
}

// Takes a recording through seeks by number and by time, steps both ways and reverse play, and
// names each picture by its index in the expected list. frames_a_picture is how many numbered
// frames the file counts for one picture: 2 where each field has a number of its own.
void ExpectEveryPictureFound(const std::string& name, const writers::ByteString& file,
                             const std::vector<uint32_t>& expected, unsigned frames_a_picture = 1) {
  // The list must not be empty: the indices count down from this one, and the list for reverse
  // play further down has size() - 1 entries.
  const int last = static_cast<int>(expected.size()) - 1;
  KnownRecording recording(name, file, KnownRecording::Clock::kSteady);
  const int port = recording.Port();
  // All that follows names pictures by their index in this list, so there is no sense in going on
  // when it differs.
  ASSERT_EQ(recording.Checksums(), expected);
  EXPECT_EQ(Zelvo_GetFileTotalFrames(port), expected.size() * frames_a_picture);

  std::vector<int> pictures(expected.size());
  std::iota(pictures.begin(), pictures.end(), 0);
  // The file's size is the seed, so a failure comes back with the same order of seeks when the
  // test is run again on the same file.
  std::ranges::shuffle(pictures, std::mt19937(file.size()));
  for (const int picture : pictures) {
    for (unsigned frame = 0; frame < frames_a_picture; ++frame) {
      // With two frames a picture, picture 5 has the numbers 10 and 11 if NumberOf gives 5, and
      // both have to show it.
      EXPECT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(picture) * frames_a_picture + frame));
      EXPECT_EQ(recording.OnScreen(), picture) << "by number, " << frame;
    }
    // The time leads to the mirror image of the picture just sought, so that this seek has to move
    // too. With 13 pictures, number 3 is followed by the time of picture 9. Only the middle one is
    // sought twice in a row, and over the whole loop each picture is still sought by time once.
    EXPECT_TRUE(Zelvo_SetPlayedTimeEx(port, recording.TimeOf(last - picture)));
    EXPECT_EQ(recording.OnScreen(), last - picture) << "by time";
  }

  // The steps back need the last picture on screen to begin with, and the steps forward then go on
  // from picture 0. A step moves by a whole picture even where the file counts two frames for it.
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, recording.NumberOf(last) * frames_a_picture));
  for (int picture = last - 1; picture >= 0; --picture) {
    EXPECT_TRUE(Zelvo_OneByOneBack(port));
    EXPECT_EQ(recording.OnScreen(), picture) << "a step back";
  }
  for (int picture = 1; picture <= last; ++picture) {
    EXPECT_TRUE(Zelvo_OneByOne(port));
    EXPECT_EQ(recording.OnScreen(), picture) << "a step";
  }

  recording.TakeShown();
  // Counted before reverse play begins, so that the wait below asks for an end that comes later
  // than those already told.
  const int ends = recording.GetPlayer().Ends();
  ASSERT_TRUE(Zelvo_ReversePlay(port));
  ASSERT_TRUE(Zelvo_Fast(port));
  // The end that the last step has reached may be told only now.
  std::vector<int> shown;
  // The count of ends alone could be satisfied by the late one, with reverse play still under way.
  // So picture 0 is awaited first, and then the end. What is taken after that would show a picture
  // too many.
  EXPECT_TRUE(WaitFor([&] {
    for (const int picture : recording.TakeShown()) shown.push_back(picture);
    return !shown.empty() && shown.back() == 0;
  }));
  ASSERT_TRUE(recording.GetPlayer().WaitForEnd(ends + 1));
  for (const int picture : recording.TakeShown()) shown.push_back(picture);
  // The last picture is on screen already and isn't shown again. With 13 pictures this holds 12
  // entries, filled from its back with 0, 1, 2 and so on, which reads 11 down to 0 from the front.
  std::vector<int> backwards(expected.size() - 1);
  std::iota(backwards.rbegin(), backwards.rend(), 0);
  EXPECT_EQ(shown, backwards);
}

TEST_P(Codecs, StreamsGiveEveryPictureInItsOrder) {
  const Clip& clip = GetParam();
  for (const Clip::Container container : Carrying({kOwn, kProgram, kPushedTransport, kRtp})) {
    ExpectLive(clip.Read(), container, clip.Pictures());
  }
}

TEST_P(Codecs, FilesPlaySeekStepAndRunBackwards) {
  const Clip& clip = GetParam();
  std::vector<writers::ByteString> files;
  // The trace gives the index in this list: own format, program stream, transport stream and then
  // the loosely written ones. Those that can't carry the clip are left out, so the same index may
  // mean another container for another clip.
  for (const Clip::Container container : Carrying({kOwn, kProgram, kTransport})) files.push_back(clip.In(container));
  // The private profile is the recorders' alone.
  if (clip.codec != kCodecPrivateH264) {
    for (const Clip::Container container : Carrying({kProgram, kTransport})) files.push_back(clip.LooselyIn(container));
  }
  for (unsigned file = 0; file < files.size(); ++file) {
    SCOPED_TRACE(file);
    ExpectEveryPictureFound(clip.name, files[file], clip.Pictures());
  }
}

std::vector<uint32_t> ChecksumsOf(const std::vector<Shown>& shown) {
  std::vector<uint32_t> checksums;
  for (const Shown& picture : shown) checksums.push_back(picture.checksum);
  return checksums;
}

// A steady clock leaves no picture out, and a busy machine only makes it slower.
TEST_P(Codecs, EveryPictureIsShownAtAnySpeed) {
  const Clip& clip = GetParam();
  const std::vector<uint32_t> expected = clip.Pictures();
  const writers::TemporaryFile file(clip.In(kProgram));
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  ASSERT_TRUE(Zelvo_SetDisplayMode(port, 0));
  player.Watch();
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  // The speed changes with every picture, up from a half to 16 and down again.
  std::vector<uint32_t> shown;
  ASSERT_TRUE(Zelvo_Slow(port));
  size_t changes = 0;
  ASSERT_TRUE(WaitFor([&] {
    // The end is looked up before the pictures are taken. The other way round, a picture shown
    // between the two calls would be left behind when the wait is over.
    const bool ended = player.Ends() > 0;
    for (const uint32_t picture : ChecksumsOf(player.TakeShown())) {
      shown.push_back(picture);
      // Play starts at a half. Five calls of Zelvo_Fast lead over 1, 2, 4 and 8 to 16, and five of
      // Zelvo_Slow lead back to a half, so ten pictures make one round. A sixth call in one
      // direction would leave the range of speeds and fail.
      EXPECT_TRUE(changes++ % 10 < 5 ? Zelvo_Fast(port) : Zelvo_Slow(port));
    }
    return ended;
  }));
  EXPECT_EQ(shown, expected);
}

// The decode callback overwrites every picture.
TEST_P(Codecs, EveryPictureIsShownAsItWasDecoded) {
  const Clip& clip = GetParam();
  const writers::TemporaryFile file(clip.In(kProgram));
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()));
  ASSERT_TRUE(Zelvo_SetDisplayMode(player.Port(), 0));
  player.Watch();
  player.Collect(1, false);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  // Both lists must match the clip: what the decode callback was given and what came on screen.
  // Were the screen to share the callback's buffer, the second would hold the overwritten
  // pictures.
  EXPECT_EQ(player.Checksums(), clip.Pictures());
  EXPECT_EQ(ChecksumsOf(player.TakeShown()), clip.Pictures());
}

// The planes that the plainest of the display callbacks is given last.
class LastPicture {
 public:
  // Empties the shared planes first, so that Await can't return a picture of an earlier player.
  explicit LastPicture(int port) {
    Take();
    Zelvo_SetDisplayCallBack(port, [](int, char* buffer, int size, int width, int height, int, int type, int) {
      // Planes in 4:2:0 take one byte of luma for each pixel and a quarter of that for each of two
      // chroma planes: 352 x 288 pixels give 152064 bytes.
      EXPECT_EQ(size, width * height * 3 / 2);
      EXPECT_EQ(type, 3);
      std::lock_guard lock(mutex_);
      planes_.assign(buffer, buffer + size);
    });
  }
  static writers::ByteString Take() {
    std::lock_guard lock(mutex_);
    // Taking empties the store, so that the next call tells whether another picture has come
    // since.
    return std::exchange(planes_, {});
  }
  // If none comes in time, the result is empty. The callers check that, one directly and one by
  // comparing sizes.
  static writers::ByteString Await() {
    writers::ByteString planes;
    WaitFor([&] { return !(planes = Take()).empty(); });
    return planes;
  }

 private:
  // The callback has no user pointer, so its state is static and shared by all objects of this
  // class. Two players must therefore not show pictures at the same time. The lock is needed
  // because a callback may run on a thread of the player while the test takes the planes.
  static inline std::mutex mutex_;
  static inline writers::ByteString planes_;
};

// Bitmaps are what the tests above know a picture by.
TEST_P(Codecs, AJpegSnapshotShowsThePictureSought) {
  constexpr unsigned kPicture = 3;
  const Clip& clip = GetParam();
  const writers::TemporaryFile file(clip.In(kProgram));
  Player player;
  const int port = player.Port();
  ASSERT_TRUE(player.OpenIndexed(file.Path()));
  const LastPicture screen(port);
  ASSERT_TRUE(Zelvo_Play(port, nullptr) && !screen.Await().empty() && Zelvo_Pause(port, 1));
  ASSERT_TRUE(Zelvo_SetCurrentFrameNum(port, kPicture));
  // There is no wait here: the seek has to have shown its picture when it returns. One that came
  // between the first picture and the pause has been overwritten by it.
  const writers::ByteString picture = screen.Take();
  ASSERT_EQ(writers::SumOf(picture).checksum, clip.Pictures()[kPicture]);
  int width = 0, height = 0;
  ASSERT_TRUE(Zelvo_GetPictureSize(port, &width, &height));
  writers::ByteString jpeg(4 * picture.size());
  unsigned size = 0;
  ASSERT_TRUE(Zelvo_GetJPEG(port, jpeg.data(), static_cast<unsigned>(jpeg.size()), &size));
  jpeg.resize(size);
  // The planes are shared, so the first player must be quiet before the second one is watched.
  ASSERT_TRUE(Zelvo_Stop(port));

  // The snapshot is checked by the player itself: it becomes a video of a single MJPEG key frame
  // in a program stream, and what the viewer decodes is compared with the planes that were on
  // screen.
  const Camera camera = Camera::Of(
      {{{jpeg, 'I'}}, static_cast<uint32_t>(width), static_cast<uint32_t>(height), kCodecMjpeg}, Camera::kProgram);
  Player viewer;
  ASSERT_TRUE(camera.Open(viewer, ZELVO_STREAM_LIVE));
  const LastPicture other_screen(viewer.Port());
  ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr) && camera.Push(viewer));
  const writers::ByteString snapshot = other_screen.Await();
  // The loop below reads both at the same index, so sizes that differ have to stop the test.
  ASSERT_EQ(snapshot.size(), picture.size());
  double error = 0;
  for (size_t i = 0; i < picture.size(); ++i) error += std::abs(snapshot[i] - picture[i]);
  // Some clips are noise, of which JPEG keeps least.
  EXPECT_LT(error / static_cast<double>(picture.size()), 8);
}

// Each clip is followed by one of another codec, mostly in another container.
std::vector<Clip> InTurns() {
  std::vector<Clip> left = Clips(), turns;
  while (!left.empty()) {
    // Takes the first clip left whose codec differs from that of the last one taken. Codecs A, A,
    // B, C come out as A, B, A, C.
    auto next =
        std::ranges::find_if(left, [&](const Clip& c) { return turns.empty() || c.codec != turns.back().codec; });
    // Only clips of the same codec are left, so two of them have to follow each other.
    if (next == left.end()) next = left.begin();
    turns.push_back(*next);
    left.erase(next);
  }
  // The first clip comes once more at the end, so that it is also played by a player that has been
  // through the others.
  turns.push_back(turns.front());
  return turns;
}

TEST(ChangeOfCodec, ANewHeaderBringsTheNextOne) {
  Player player;
  const int port = player.Port();
  std::vector<uint32_t> expected;
  int turn = 0;
  for (const Clip& clip : InTurns()) {
    const Clip::Container wanted = std::array{kOwn, kRtp, kProgram, kPushedTransport}[static_cast<size_t>(turn % 4)];
    // The turn decides the container, and a clip that it can't carry goes into a program stream
    // instead.
    const Clip::Container container = clip.containers & wanted ? wanted : kProgram;
    SCOPED_TRACE(testing::Message() << clip.name << " in " << container);
    const Camera camera = Camera::Of(clip.Read(), Camera::kRtp);
    const writers::ByteString stream = container == kRtp ? camera.Header() : clip.In(container);
    if (turn == 0) {
      ASSERT_TRUE(Zelvo_SetStreamOpenMode(port, ZELVO_STREAM_LIKE_FILE));
      ASSERT_TRUE(Zelvo_OpenStream(port, stream.data(), kMediaHeaderSize, 1 << 20) && Zelvo_Play(port, nullptr));
      while (Zelvo_Fast(port)) continue;
    } else {
      // Later headers arrive as ordinary input, while the player goes on playing at the speed that
      // the first turn raised as far as it would go.
      ASSERT_TRUE(Zelvo_InputData(port, stream.data(), kMediaHeaderSize));
    }
    player.Collect(1, false);
    if (container == kRtp) {
      ASSERT_TRUE(camera.Push(player));
    } else {
      player.Push({stream.begin() + kMediaHeaderSize, stream.end()}, container);
    }
    // One end is told for each clip, so the turn also counts the ends to wait for. Its increment
    // picks the next container.
    ASSERT_TRUE(player.WaitForEnd(++turn));
    for (const uint32_t picture : clip.Pictures()) expected.push_back(picture);
    // The checksums of all turns pile up in one list, so a picture of an earlier clip that came
    // late or twice would be noticed here too.
    ASSERT_EQ(player.Checksums(), expected);
  }
}

// As when a camera is set to another codec while it sends. What the decoder holds back isn't lost.
TEST(ChangeOfCodec, ANewProgramMapBringsTheNextOne) {
  for (const Camera::Format format : {Camera::kProgram, Camera::kTransport}) {
    SCOPED_TRACE(format);
    writers::ByteString stream;
    std::vector<uint32_t> expected;
    for (const Clip& clip : InTurns()) {
      Camera camera = Camera::Of(clip.Read(), format);
      // The numbers go on where the clip before stopped: after 13 pictures the next clip begins at
      // 13, as from a camera whose clock runs on.
      camera.first_number = static_cast<uint32_t>(expected.size());
      // Only the first clip gives a header. The later ones follow as bare pieces, so the player
      // learns of the change from the stream alone.
      if (stream.empty()) stream = camera.Header();
      for (const writers::ByteString& piece : camera.Pieces()) stream.Add(piece);
      for (const uint32_t picture : clip.Pictures()) expected.push_back(picture);
    }
    Player player;
    ASSERT_TRUE(Zelvo_OpenStream(player.Port(), stream.data(), kMediaHeaderSize, 1 << 20));
    ASSERT_TRUE(Zelvo_SetDisplayBuf(player.Port(), 1));
    player.Collect(1, false);
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
    player.Push({stream.begin() + kMediaHeaderSize, stream.end()}, format);
    ASSERT_TRUE(player.WaitForEnd());
    EXPECT_EQ(player.Checksums(), expected);
  }
}

// Of the frames that begin in one packet only the first has a stamp.
TEST(LooseFiles, SeeksFindPicturesWithoutAStamp) {
  for (const Clip& clip : Clips()) {
    if (!std::string_view(clip.name).starts_with("open.")) continue;
    SCOPED_TRACE(clip.name);
    const auto file = writers::WriteLoosely(kFormatProgramStream, clip.codec, clip.Read().frames,
                                            [](size_t at) { return at % 2028 == 0; });
    KnownRecording recording(clip.name, file, KnownRecording::Clock::kSteady);
    ASSERT_EQ(recording.Checksums(), clip.Pictures());
    // Goes from the last picture to the first, so that each seek leads back from what is on
    // screen.
    for (int picture = static_cast<int>(recording.Checksums().size()); picture-- > 0;) {
      EXPECT_TRUE(Zelvo_SetCurrentFrameNum(recording.Port(), recording.NumberOf(picture)));
      EXPECT_EQ(recording.OnScreen(), picture);
    }
  }
}

// GoogleTest allows letters, digits and underscores in these names, so "open.264" becomes
// "open_264". Two clips whose names differ only in a dot and an underscore would clash.
INSTANTIATE_TEST_SUITE_P(, Codecs, testing::ValuesIn(Clips()), [](const testing::TestParamInfo<Clip>& clip) {
  std::string name = clip.param.name;
  std::ranges::replace(name, '.', '_');
  return name;
});

// The name must be that of a clip, because the result of the search is used without a check.
const Clip& ClipNamed(std::string_view name) {
  return *std::ranges::find(Clips(), name, &Clip::name);
}

TEST(Order, StampsThatOnlyCountFramesDoNotDecideIt) {
  for (const char* name : {"open.264", "open.265", "open.m2v", "open.m4v"}) {
    SCOPED_TRACE(name);
    const Clip& clip = ClipNamed(name);
    Video video = clip.Read();
    // The frames lie in the order of decoding. Places 0, 3, 1, 2 of a key frame, a P and two B
    // pictures become 0, 1, 2, 3, which would show the P picture too early. The expected order is
    // still that of the clip.
    for (uint32_t i = 0; i < video.frames.size(); ++i) video.frames[i].place = i;
    const Clip::Container container = clip.containers & kOwn ? kOwn : kProgram;
    ExpectLive(video, container, clip.Pictures());
    ExpectEveryPictureFound(name, RecordedIn(container, video), clip.Pictures());
  }
}

// Half a minute is missing. The pictures that lead the next key frame refer to some that never come.
TEST(Order, AGapCostsNoPictureBehindItsKeyFrame) {
  for (const char* name : {"open.264", "open.265", "open.m2v", "open.m4v"}) {
    SCOPED_TRACE(name);
    const Clip& clip = ClipNamed(name);
    const std::vector<uint32_t> pictures = clip.Pictures();
    const Video whole = clip.Read();
    const auto is_key = [](const auto& frame) { return frame.type == 'I'; };
    // The frames from the second key frame up to the third are left out, so the clip needs at
    // least three.
    const auto gap = std::find_if(whole.frames.begin() + 1, whole.frames.end(), is_key);
    const auto key = std::find_if(gap + 1, whole.frames.end(), is_key);
    Video video = whole;
    video.frames.assign(whole.frames.begin(), gap);
    // As many pictures as frames stand before the gap. The B pictures that lead the lost key frame
    // follow it in the stream, so they are lost with it.
    std::vector<uint32_t> expected(pictures.begin(), pictures.begin() + (gap - whole.frames.begin()));
    // The list goes on with the key frame itself. If its place is 24 and pictures 22 and 23 follow
    // it in the stream, those two refer to lost ones and must not be shown.
    expected.insert(expected.end(), pictures.begin() + key->place, pictures.end());
    for (auto frame = key; frame != whole.frames.end(); ++frame) {
      video.frames.push_back(*frame);
      // 750 frames of 40 ms are the 30 seconds. The shift is the same for the whole rest, so its
      // inner order stays.
      video.frames.back().place += 750;
    }
    ExpectLive(video, clip.containers & kOwn ? kOwn : kProgram, expected);
  }
}

TEST(Order, RecordingsThatMisleadAreSeenThrough) {
  for (const std::string name : {"pyramid.avi", "packed.avi", "flash.ts", "cut.mp4"}) {
    SCOPED_TRACE(name);
    const std::string path = TEST_DATA_DIR "/order/" + name;
    ExpectEveryPictureFound(name, writers::ReadFile(path), ReadChecksums(path + ".sums"));
  }
}

// Pixels that differ from both lines beside them, as where a weave shows two moments.
TEST(Interlaced, Mpeg2ByOthersIsShownWithoutCombs) {
  struct Seen {
    uint32_t combs = 0, pictures = 0;
  } seen;
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), TEST_DATA_DIR "/player/combed.ts"));
  player.Collect(1, false);
  Zelvo_SetDecCallBackMend(
      player.Port(),
      [](int, char* data, int, FRAME_INFO* frame, void* user, int) {
        Seen& told = *static_cast<Seen*>(user);
        ++told.pictures;
        // The luma plane alone is looked at. It comes first in the buffer and has one byte for
        // each pixel.
        const size_t width = frame->width, size = width * frame->height;
        const std::span luma(reinterpret_cast<const uint8_t*>(data), size);
        // The first and the last line are left out, as they lack a neighbour on one side.
        for (size_t i = width; i < size - width; ++i) {
          // A pixel of 200 between two of 100 counts as a comb. With 100 above and 200 below it
          // doesn't, so that a plain edge isn't counted.
          told.combs += std::abs(luma[i] - luma[i - width]) > 50 && std::abs(luma[i] - luma[i + width]) > 50;
        }
      },
      &seen);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  EXPECT_EQ(seen.pictures, 3u);
  EXPECT_LT(seen.combs, 100u);  // of 14,000
}

TEST(Interlaced, FilmStaysAsItIs) {
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), TEST_DATA_DIR "/player/film.ts"));
  player.Collect(1, false);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(player.WaitForEnd());
  // Exact checksums: whatever takes combs out of interlaced video must not change a single pixel
  // here.
  EXPECT_EQ(player.Checksums(), ExpectedPictures("film"));
}

// Each with a stamp of its own. Of these clips each field begins with a picture header, or is one slice.
Video WithFieldsApart(Video video) {
  // The frames are moved out of the video first, so that the halves can be added to the same one,
  // which keeps its codec and size.
  for (const writers::ElementaryFrame& frame : std::exchange(video.frames, {})) {
    // The mask ignores the bit in which slice types 1 and 5 of H.264 differ: 0x41 and 0x65 both
    // give 1, while the parameter set 0x67 gives 3. In MPEG-2 a picture header has the start code
    // 0.
    const auto begins_field = [&](uint8_t code) { return video.codec == kCodecH264 ? (code & 0x1B) == 1 : code == 0; };
    size_t second = 0;
    for (const zelvo::Unit unit : zelvo::Units(frame.data)) {
      // The last unit that begins a field wins, which is the second of the two. A frame without
      // one would leave the first half empty.
      if (begins_field(unit[0])) second = unit.Offset() - (video.codec == kCodecH264 ? 1 : 0);
    }
    const auto middle = frame.data.begin() + static_cast<ptrdiff_t>(second);
    video.frames.push_back({{frame.data.begin(), middle}, frame.type, 2 * frame.place});
    // Picture 3 becomes the fields 6 and 7. The second field of a key frame counts as P, because
    // it may refer to the first and so is no place to begin.
    video.frames.push_back({{middle, frame.data.end()}, frame.type == 'B' ? 'B' : 'P', 2 * frame.place + 1});
  }
  return video;
}

TEST(Order, FieldsThatComeApartGiveOnePicture) {
  for (const char* name : {"fields.264", "fields.m2v"}) {
    SCOPED_TRACE(name);
    const Clip& clip = ClipNamed(name);
    const Video video = WithFieldsApart(clip.Read());
    for (const Clip::Container container : {kOwn, kProgram, kRtp}) ExpectLive(video, container, clip.Pictures());
  }
}

TEST(Order, FieldsWithNumbersOfTheirOwnAreFoundAsPictures) {
  for (const std::string name : {"fields.avi", "fields.mp4"}) {
    SCOPED_TRACE(name);
    const std::string folder = TEST_DATA_DIR "/order/";
    ExpectEveryPictureFound(name, writers::ReadFile(folder + name), ReadChecksums(folder + "fields.sums"), 2);
  }
  for (const char* name : {"fields.264", "fields.m2v"}) {
    const Clip& clip = ClipNamed(name);
    for (const Clip::Container container : {kOwn, kProgram}) {
      SCOPED_TRACE(testing::Message() << name << " in " << container);
      ExpectEveryPictureFound(name, RecordedIn(container, WithFieldsApart(clip.Read())), clip.Pictures(), 2);
    }
  }
}

// The anchor of a packed frame is shown in the place of a later frame, which isn't coded.
TEST(Order, APackedStreamThatIsCutShortGivesItsLastAnchor) {
  const std::string path = TEST_DATA_DIR "/order/packed.avi";
  // The file ends with the three frames of two B pictures and their anchor.
  writers::ByteString file = writers::ReadFile(path);
  std::vector<uint32_t> expected = ReadChecksums(path + ".sums");
  for (int lost = 1; lost <= 2; ++lost) {
    SCOPED_TRACE(lost);
    // Spoils the last start code of a picture without changing the file's length, so positions in
    // it stay right. The next round no longer finds that one and spoils the one before it.
    std::ranges::find_end(file, writers::ByteString{0, 0, 1, 0xB6})[2] = 0xFF;
    // Losing the frame that isn't coded costs no picture. Losing the second B picture costs the
    // last but one of the list, as the anchor is shown after it.
    if (lost == 2) expected.erase(expected.end() - 2);
    EXPECT_EQ(KnownRecording("packed.avi", file, KnownRecording::Clock::kSteady).Checksums(), expected);
  }
}

// Plays to the end what the player has open; a stream is pushed. The times of which it was told.
std::vector<uint32_t> PlayUndecodable(Player& player, const writers::ByteString& stream = {}) {
  // The callback captures nothing and gets no user pointer, so it writes to a static list, which
  // is emptied for each call. The caller gets a copy.
  static std::vector<uint32_t> told;
  told.clear();
  const auto on_trouble = [](int, RunTimeInfo* info, void*) {
    if (info->reason == ZELVO_REASON_UNDECODABLE) told.push_back(info->time_stamp);
  };
  player.Collect(1, false);
  EXPECT_TRUE(Zelvo_SetRunTimeInfoCallBackEx(player.Port(), ZELVO_STAGE_DECODER, on_trouble, nullptr));
  EXPECT_TRUE(Zelvo_Play(player.Port(), nullptr));
  while (stream.empty() && Zelvo_Fast(player.Port())) continue;
  if (!stream.empty()) player.Push(stream, 1);
  EXPECT_TRUE(player.WaitForEnd());
  return told;
}

// No picture is made up of half of one, or from a reference that has a half missing.
TEST(Order, AFieldThatStaysAloneIsToldAndCostsWhatRefersToIt) {
  const struct {
    const char* name;
    // An index in the stream of fields: 5 is the second field of the third frame.
    uint32_t lost_field;
    std::vector<size_t> left;
  } cases[] = {
      {"fields.m2v", 5, {0, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
      {"fields.264", 5, {0, 2}},  // of a B picture that is a reference
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const Clip& clip = ClipNamed(c.name);
    Video video = WithFieldsApart(clip.Read());
    // The other fields keep their places, so the stamps show a hole where the lost one was.
    video.frames.erase(video.frames.begin() + c.lost_field);
    const writers::TemporaryFile file(RecordedIn(kProgram, video));
    Player player;
    ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()));
    EXPECT_EQ(PlayUndecodable(player).size(), 1u);
    std::vector<uint32_t> expected;
    for (const size_t picture : c.left) expected.push_back(clip.Pictures()[picture]);
    EXPECT_EQ(player.Checksums(), expected);
  }
}

TEST(Undecodable, VideoOfAnUnknownKindIsRefusedOrTold) {
  constexpr uint8_t kUnknown = 0x33;
  const Video video = ClipNamed("open.264").Read();
  // The map gives the video an unknown type, while the frames themselves are plain H.264 and the
  // media header says so too.
  const std::vector<writers::MapEntry> streams = {{kUnknown, 0xE0, 0x101, {}}, {0x90, 0xC0, 0x102, {}}};
  writers::ByteString packets;
  writers::TransportStreamWriter transport({}, streams);
  for (const writers::ElementaryFrame& frame : video.frames) {
    // These stamps count a clock of 90 kHz, so 3600 are 40 ms: place 3 gives 10800, or 120 ms.
    const writers::ByteString picture = writers::WritePes(0xE0, frame.data, {.pts = frame.place * 3600});
    packets.Add(writers::WritePack(0, 0)).Add(picture);
    transport.Pes(0x101, picture);
  }
  const auto header = [](uint16_t format) {
    return writers::WriteMediaHeader({.system_format = format, .video_codec = kCodecH264, .audio_codec = kCodecG711A});
  };
  const auto own = [&](uint16_t codec) {
    Video named = video;
    named.codec = codec;
    return RecordedIn(kOwn, named);
  };
  const std::pair<const char*, writers::ByteString> cases[] = {
      {"program stream", header(kFormatProgramStream)
                             .Add(writers::WritePack(0, 0))
                             .Add(writers::WriteProgramMap({}, streams))
                             .Add(packets)},
      {"program stream without a map", header(kFormatProgramStream).Add(packets)},
      {"program stream without a map or a header", packets},
      {"transport stream", header(kFormatTransportStream).Add(transport.Bytes())},
      {"own format", own(kUnknown)},
      {"own format, a codec that it doesn't carry", own(kCodecHevc)},
  };
  for (const auto& [what, bytes] : cases) {
    SCOPED_TRACE(what);
    const writers::TemporaryFile file(bytes);
    Player of_file, of_stream;
    // A file may be refused when it is opened. If it isn't, the player has to tell of the trouble
    // exactly once, however many frames follow.
    if (Zelvo_OpenFile(of_file.Port(), file.Path())) {
      EXPECT_EQ(PlayUndecodable(of_file).size(), 1u);
    }
    // A stream has to open in every case. Where the bytes have no media header, the first ones of
    // the packets stand in its place.
    ASSERT_TRUE(Zelvo_OpenStream(of_stream.Port(), bytes.data(), kMediaHeaderSize, 1 << 20));
    EXPECT_EQ(PlayUndecodable(of_stream, {bytes.begin() + kMediaHeaderSize, bytes.end()}).size(), 1u);
  }
}

TEST(Undecodable, MovieOfAnUnknownKindIsTold) {
  writers::ByteString movie = writers::ReadFile(TEST_DATA_DIR "/player/plain.mp4");
  // The new name is as long as the old one, so the sizes and offsets in the movie stay right. It
  // replaces the last place where the old one occurs.
  std::ranges::copy(std::string_view("jpeg"), std::ranges::find_end(movie, std::string_view("avc1")).begin());
  const writers::TemporaryFile file(movie);
  Player of_file, of_stream;
  ASSERT_TRUE(Zelvo_OpenFile(of_file.Port(), file.Path()));
  EXPECT_EQ(PlayUndecodable(of_file).size(), 1u);
  const auto header = writers::WriteMediaHeader({.system_format = kFormatMp4, .video_codec = kCodecH264});
  ASSERT_TRUE(Zelvo_OpenStream(of_stream.Port(), header.data(), kMediaHeaderSize, 1 << 20));
  EXPECT_EQ(PlayUndecodable(of_stream, movie).size(), 1u);
}

TEST(Undecodable, IsToldOnceUntilPicturesComeAgain) {
  for (const char* name : {"open.264", "open.265", "open.m4v"}) {
    SCOPED_TRACE(name);
    const Clip& clip = ClipNamed(name);
    const Video whole = clip.Read();
    Video video = whole;
    video.frames.clear();
    // Three damaged key frames, good ones, and three damaged ones again.
    for (uint32_t round = 0; round < 3; ++round) {
      for (writers::ElementaryFrame frame : whole.frames) {
        // The rounds follow each other in time: with 50 frames a round, the third begins at place
        // 100.
        frame.place += round * static_cast<uint32_t>(whole.frames.size());
        // Without their last 300 bytes the key frames can't be decoded, and the pictures that
        // build on them can't be shown either. Only the second round stays whole.
        if (round != 1 && frame.type == 'I') frame.data.resize(frame.data.size() - 300);
        video.frames.push_back(frame);
      }
    }
    const writers::TemporaryFile file(RecordedIn(kProgram, video));
    Player player;
    ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()));
    const std::vector<uint32_t> told = PlayUndecodable(player);
    EXPECT_EQ(player.Checksums(), clip.Pictures());
    // One telling at the start of the first round and one at the start of the third, not one for
    // each damaged key frame. With 50 frames of 40 ms a round, these are 0 and 4000 ms.
    EXPECT_EQ(told, (std::vector<uint32_t>{0, 2 * 40 * static_cast<uint32_t>(whole.frames.size())}));
  }
}

}  // namespace
