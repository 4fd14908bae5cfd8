// What cameras send beside plain video: enciphered and smart-coded pictures, analysis data, a second stream.
#include <ZelvoAnalysis.h>
#include <ZelvoFile.h>
#include <ZelvoPlayer.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <thread>
#include <utility>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Recording.h"
#include "tests/support/Measure.h"
#include "tests/writers/Cipher.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/PacketList.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::ByteString;
using writers::kKey;
using Numbers = std::vector<int>;

// Builds what a camera would record or send, hands it to a player as a file or a stream, and
// checks which pictures come and what comes with them. Most tests fill a Camera, whose
// private_frames gives the records that belong to a picture's number, and pass it to a Viewer. The
// Viewer opens it and recognises shown pictures by checksum; its callbacks write lists under a
// lock, and taking a list empties it. So each expectation covers what came since the last take.
// Picture n lies at n * 40 ms, and -1 stands for nothing.
constexpr int kNone = -1;
// Stands in front of the number in a watermark. WatchMarks cuts these seven characters off again
// before it reads the number, so writer and reader must share it.
const std::string kMark = "number ";
constexpr uint8_t kWrongKey[16] = {1, 2, 3};

struct Way {
  const char* name;
  Camera::Format format;
  // Decides how a Viewer opens the camera: through a temporary file, or as a stream whose data are
  // pushed.
  bool is_file;
};
constexpr Way kProgramFile = {"program stream file", Camera::kProgram, true};
constexpr Way kTransportFile = {"transport stream file", Camera::kTransport, true};
constexpr Way kProgramStream = {"program stream", Camera::kProgram, false};
constexpr Way kTransportStream = {"transport stream", Camera::kTransport, false};
constexpr Way kPackets = {"RTP", Camera::kRtp, false};

// Both ends are included, and it counts down if last is the smaller: Range(12, 0) has 13 numbers.
// It can't be empty, so tests write Numbers() where no picture is expected.
Numbers Range(int first, int last) {
  Numbers numbers = {first};
  while (numbers.back() != last) numbers.push_back(numbers.back() + (last > first ? 1 : -1));
  return numbers;
}

std::vector<writers::ElementaryFrame> Video(const std::string& name) {
  return writers::ReadElementaryStream(TEST_DATA_DIR "/player/" + name + ".264");
}

Camera SmallCamera(Way way) {
  return {.format = way.format,
          .video = writers::ReadElementaryStream(TEST_DATA_DIR "/demux/h264.264"),
          .width = 176,
          .height = 144};
}

Camera EncipheringCamera(Way way, uint32_t encryption) {
  Camera camera = SmallCamera(way);
  camera.encryption = encryption;
  // Encryption 2 reads one enciphered file, any other value the other one.
  const ByteString bytes =
      writers::ReadFile(encryption == 2 ? TEST_DATA_DIR "/demux/h264.aes10" : TEST_DATA_DIR "/demux/h264.aes3");
  const uint8_t* from = bytes.data();
  // Puts enciphered bytes in place of the plain ones, frame by frame, while types, places and
  // sizes stay. The file must hold at least as many bytes as all frames together.
  for (auto& frame : camera.video) {
    std::copy_n(from, frame.data.size(), frame.data.begin());
    from += frame.data.size();
  }
  return camera;
}

// Uses a player of its own, so the index reaches the player under test only as bytes, as if an
// application had kept it from an earlier run.
ByteString IndexOf(const char* path) {
  Player player;
  EXPECT_TRUE(player.OpenIndexed(path));
  unsigned size = 0;
  // The first call passes no buffer and only learns the size; the second one fills a buffer of
  // that size.
  Zelvo_GetRefValue(player.Port(), nullptr, &size);
  ByteString index(size);
  EXPECT_TRUE(Zelvo_GetRefValue(player.Port(), index.data(), &size));
  return index;
}

// An application that knows the pictures of a video, and notes what it is shown and told.
class Viewer {
 public:
  // Entry i of each list of numbers belongs to the same shown picture, as OnPicture adds to all of
  // them at once. Only told grows on its own.
  struct Seen {
    Numbers pictures;  // kNone: not of the video
    Numbers times;
    Numbers targets;  // the number of the first target in each picture's analysis record
    Numbers rules;    // and of its first rule
    Numbers marks;    // in each picture's watermark
    Numbers alarms;   // the rule of each picture's event
    std::vector<std::string> told;
  };

  enum Index { kBuilt, kKept, kMissing };  // of a file; one that was kept is handed in
  // change: what is made of the camera's file before it is opened.
  Viewer(const std::string& video, Camera camera, Way way, Index with = kBuilt,
         const std::function<ByteString(const ByteString&)>& change = std::identity())
      : expected_(ExpectedPictures(video)), camera_(std::move(camera)) {
    // Stays empty for a stream, and the rest of the class tells a file from a stream by that. The
    // camera's bytes pass through change first.
    if (way.is_file) file_.emplace(change(camera_.File()));
    if (with == kBuilt) {
      EXPECT_TRUE(file_ ? player_.OpenIndexed(file_->Path()) : camera_.Open(player_, 1));
    } else {
      // Without a built index the temporary file is used unasked, so kKept and kMissing are for
      // files only.
      EXPECT_TRUE(Zelvo_OpenFile(Port(), file_->Path()));
    }
    if (with == kKept) {
      ByteString index = IndexOf(file_->Path());
      EXPECT_TRUE(Zelvo_SetRefValue(Port(), index.data(), static_cast<unsigned>(index.size())));
    }
    // A steady clock shows every picture, also on a busy machine.
    Zelvo_SetDisplayMode(Port(), 0);
    // The callbacks keep this pointer, so a Viewer must stay in place; its mutex already forbids
    // copies.
    Zelvo_SetDisplayInnerCB(Port(), OnPicture, this);
    Zelvo_SetFileEndCallback(
        Port(), [](int, void* user) { ++static_cast<Viewer*>(user)->ends_; }, this);
  }

  int Port() const { return player_.Port(); }

  // To be called before the pictures come whose marks count; until then marks holds kNone for
  // each.
  void WatchMarks() {
    ASSERT_TRUE(Zelvo_SetSystemKeys(nullptr, reinterpret_cast<const unsigned char*>("watermarkkey")));
    const auto tell = [](int, WATERMARK_INFO* mark, void* user) {
      Viewer& self = *static_cast<Viewer*>(user);
      std::lock_guard lock(self.mutex_);
      const std::string text(mark->data, mark->data + mark->length);
      // Writes into the entry of the newest picture. This relies on OnPicture having noted that
      // picture before its watermark is told, and on nobody having taken the list in between. From
      // "number 007" it reads 7.
      if (mark->found) self.seen_.marks.back() = std::stoi(text.substr(kMark.size()));
    };
    ASSERT_TRUE(Zelvo_SetCheckWatermarkCallBack(Port(), tell, this));
  }

  // Static and with a plain pointer, so that callbacks without captures can note something through
  // their user pointer.
  static void Tell(void* viewer, const std::string& what) {
    Viewer& self = *static_cast<Viewer*>(viewer);
    std::lock_guard lock(self.mutex_);
    self.seen_.told.push_back(what);
  }

  // Hands the lists over and leaves empty ones, in one step under the lock, so a picture that
  // comes meanwhile is neither lost nor taken twice.
  Seen Take() {
    std::lock_guard lock(mutex_);
    return std::exchange(seen_, {});
  }
  // Waits for at least this many and may return more. If they don't come the test is marked as
  // failed, but what is there is still returned.
  Seen Take(size_t pictures) {
    EXPECT_TRUE(WaitFor([&] {
      std::lock_guard lock(mutex_);
      return seen_.pictures.size() >= pictures;
    }));
    return Take();
  }

  Seen PlayAll() {
    // A file needs only Play. A stream is pushed after Play has succeeded.
    return UntilEnd([this] { return Zelvo_Play(Port(), nullptr) && (file_ || camera_.Push(player_)); });
  }
  // At twice the speed, or twice that, and so on.
  Seen PlayFast(int faster = 2) {
    // The lambda counts down its own copy of faster. It gives up at the first call that fails,
    // which UntilEnd then reports.
    return UntilEnd([this, faster]() mutable {
      bool plays = Zelvo_Play(Port(), nullptr);
      while (plays && faster-- > 0) plays = Zelvo_Fast(Port());
      return plays;
    });
  }
  // Of a file: steps that keep behind the thread that reads, however slow it is, and play once all is decoded.
  Seen PlayBehindTheReader() {
    constexpr size_t kLead = 12;
    const auto count = [](int, char*, int, FRAME_INFO*, void* user, int) { ++static_cast<Viewer*>(user)->decoded_; };
    // The display buffer of 15 is larger than the lead of 12, so that many decoded pictures can
    // wait while none is shown.
    EXPECT_TRUE(Zelvo_SetDecCallBackExMend(Port(), count, nullptr, 0, this) && Zelvo_SetDisplayBuf(Port(), 15));
    // The first step is repeated until a picture is ready. From then on the player stands, and
    // goes on only by steps.
    EXPECT_TRUE(Zelvo_Play(Port(), nullptr) && WaitFor([this] { return Zelvo_OneByOne(Port()); }));
    const auto step = [this] {
      // The lock is given back before the step, because OnPicture takes the same mutex; holding it
      // across a call that shows a picture could block for ever.
      std::unique_lock lock(mutex_);
      const size_t shown = seen_.pictures.size();
      lock.unlock();
      // With 5 pictures shown, the next step waits until 17 are decoded. A refused step does no
      // harm, as the next turn asks again.
      if (decoded_ >= shown + kLead) Zelvo_OneByOne(Port());
      return decoded_ == expected_.size();
    };
    return UntilEnd([&] { return WaitFor(step) && Zelvo_Play(Port(), nullptr); });
  }
  // Leaves the player paused.
  Seen Seek(unsigned picture) {
    Zelvo_Pause(Port(), 1);
    // Drops what was shown up to the pause, so that the result holds what the seek itself showed.
    // The take behind the seek doesn't wait: the picture must be there when the call returns.
    Take();
    EXPECT_TRUE(Zelvo_SetCurrentFrameNum(Port(), picture));
    return Take();
  }
  // Starts where the player stands, so behind Seek(13) the pictures 12 down to 0 are expected.
  Seen PlayBackwards() {
    return UntilEnd([this] { return Zelvo_ReversePlay(Port()); });
  }
  Seen PlayBackwardsFast() {
    return UntilEnd([this] { return Zelvo_ReversePlay(Port()) && Zelvo_Fast(Port()) && Zelvo_Fast(Port()); });
  }

 private:
  Seen UntilEnd(const std::function<bool()>& start) {
    // The count is read before play starts, so a quick end isn't missed and an earlier one isn't
    // mistaken for it.
    const int ends = ends_;
    EXPECT_TRUE(start() && WaitFor([&] { return ends_ > ends; }));
    return Take();
  }

  static void OnPicture(DISPLAY_INFOEX* picture) {
    Viewer& self = *static_cast<Viewer*>(picture->user);
    const auto& known = self.expected_;
    // A picture's number is the position of its checksum in the known list; if two were alike, the
    // first would be found.
    const auto found = std::find(known.begin(), known.end(), writers::SumOf({picture->buffer, picture->size}).checksum);
    const auto* record = reinterpret_cast<const _INTEL_INFO*>(picture->extra);
    // The length is tested before the record is read, as a picture without a record has nothing
    // behind this pointer that may be looked at.
    const bool has_target = picture->extra_length > 0 && record->sections & ZELVO_HAS_TARGETS;
    const int target = has_target ? static_cast<int>(record->targets.target[0].id) : kNone;
    const bool has_rule = picture->extra_length > 0 && record->sections & ZELVO_HAS_RULES;
    // Locked only now, when the checksum is done, so a waiting test is kept off no longer than the
    // lists need.
    std::lock_guard lock(self.mutex_);
    self.seen_.rules.push_back(has_rule ? record->rules.rule[0].id : kNone);
    self.seen_.pictures.push_back(found == known.end() ? kNone : static_cast<int>(found - known.begin()));
    self.seen_.times.push_back(static_cast<int>(picture->time_stamp));
    self.seen_.targets.push_back(target);
    const bool has_event = picture->extra_length > 0 && record->sections & ZELVO_HAS_EVENT;
    self.seen_.alarms.push_back(has_event ? record->event.rule_id : kNone);
    // Keeps marks as long as the other lists. The callback of WatchMarks replaces this entry if a
    // watermark follows.
    self.seen_.marks.push_back(kNone);
  }

  const std::vector<uint32_t> expected_;
  const Camera camera_;
  std::optional<writers::TemporaryFile> file_;
  std::mutex mutex_;
  Seen seen_;
  // The callbacks may come on the player's threads, so both counters are atomic and can be read
  // without the lock.
  std::atomic<int> ends_ = 0;
  std::atomic<size_t> decoded_ = 0;
  Player player_;  // ends first, and its callbacks with it
};

TEST(Cameras, EncipheredPicturesComeWithTheirKeyOnly) {
  struct Case {
    const uint8_t* key;
    uint32_t encryption;
    const char* told;
  };
  // What is told names the encryption and whether a key is set. A wrong key counts as a key.
  // Without one the number is 2147483650, which is 2 with the top bit of 32 set.
  const Case cases[] = {
      {kKey, 1, "1, key 1"}, {kKey, 2, "2, key 1"}, {kWrongKey, 2, "2, key 1"}, {nullptr, 2, "2147483650, key 0"}};
  for (const Way way : {kProgramFile, kTransportStream, kPackets}) {
    for (const Case& c : cases) {
      SCOPED_TRACE(std::string(way.name) + ", " + c.told);
      Viewer viewer("h264", EncipheringCamera(way, c.encryption), way);
      ASSERT_TRUE(!c.key || Zelvo_SetSecretKey(viewer.Port(), 1, c.key, 128));
      const auto tell = [](int, ENCRYPT_INFO* info, void* user, int) {
        Viewer::Tell(user, std::to_string(info->video) + ", key " + std::to_string(info->has_key));
      };
      ASSERT_TRUE(Zelvo_SetEncryptTypeCallBack(viewer.Port(), 0, tell, &viewer));
      const auto seen = viewer.PlayAll();
      // With a wrong key or none no picture may be shown at all, yet play must still reach its
      // end, which PlayAll waits for.
      EXPECT_EQ(seen.pictures, c.key == kKey ? Range(0, 23) : Numbers());
      // Compares the whole list, so the callback must come exactly once, not with every picture.
      EXPECT_EQ(seen.told, std::vector<std::string>{c.told});
    }
  }
}

// As when the user is asked for the key only after the file has begun to play.
TEST(Cameras, AKeyThatComesLateFindsEveryPictureInItsPlace) {
  for (const uint8_t* first_key : {kWrongKey, static_cast<const uint8_t*>(nullptr)}) {
    SCOPED_TRACE(first_key ? "a wrong key" : "no key");
    Viewer viewer("h264", EncipheringCamera(kProgramFile, 2), kProgramFile);
    ASSERT_TRUE(!first_key || Zelvo_SetSecretKey(viewer.Port(), 1, first_key, 128));
    // A whole play without the right key. What the player learns about the file meanwhile must not
    // spoil the seek below.
    viewer.PlayAll();
    ASSERT_TRUE(Zelvo_SetSecretKey(viewer.Port(), 1, kKey, 128));
    const auto seen = viewer.Seek(13);
    EXPECT_EQ(seen.pictures, Numbers{13});
    // The time is checked too: pictures that couldn't be deciphered must still have counted, or 13
    // would not lie at 520 ms.
    EXPECT_EQ(seen.times, Numbers{13 * 40});
    EXPECT_EQ(viewer.PlayBackwards().pictures, Range(12, 0));
  }
}

// One target that has the picture's number, with every so many pictures.
Camera AnalysingCamera(const std::string& video, Way way, uint32_t every) {
  Camera camera = {.format = way.format, .video = Video(video)};
  camera.private_frames = [every](uint32_t picture) {
    ByteString targets = {0xFF, 0xFF, 0, 1, 1, 0};
    // The picture's number sits above the five lowest bits: 13 gives 0x100000 | 0x1A0 | 0x1F =
    // 0x1001BF. OnPicture reads it back as the id of the first target.
    targets.Big(100, 2).Big(100, 2).Big(1 << 20 | picture << 5 | 0x1F, 3).Fill(0, 3);
    // The condition is the count of elements: true makes a list of one record, false an empty one.
    // With every = 7 the pictures 0, 7, 14 and so on have a record. The round brackets matter, as
    // braces would make a list of elements.
    return std::vector<Camera::PrivateFrame>(picture % every == 0, {3, 1, targets});
  };
  return camera;
}

TEST(Cameras, EachPictureComesWithItsOwnAnalysisRecord) {
  struct Case {
    const char* video;
    Way way;
    bool records_first;
    uint32_t every;
  };
  const Case cases[] = {{"plain", kProgramFile, false, 1},
                        {"plain", kPackets, true, 7},
                        {"reordered", kTransportFile, false, 1},
                        {"reordered", kProgramStream, true, 1}};
  for (const Case& c : cases) {
    SCOPED_TRACE(std::string(c.video) + ", " + c.way.name);
    Camera camera = AnalysingCamera(c.video, c.way, c.every);
    camera.private_frames_first = c.records_first;
    Viewer viewer(c.video, camera, c.way);
    // On a busy machine a picture could be shown before the record behind it is read.
    const auto seen = c.records_first ? viewer.PlayAll() : viewer.PlayBehindTheReader();
    ASSERT_EQ(seen.pictures, Range(0, 49));
    // The first pictures don't wait for records that follow them.
    for (uint32_t picture = c.records_first ? 1 : 12; picture < 50; ++picture) {
      // With a record at every seventh picture, 14 must come with 14 and 15 with none, so a record
      // may not stay on for the pictures after its own.
      EXPECT_EQ(seen.targets[picture], picture % c.every == 0 ? static_cast<int>(picture) : kNone) << picture;
    }
  }
}

TEST(Cameras, ARecordBetweenTheMapAndItsKeyFrameDoesNotHideIt) {
  Camera camera = AnalysingCamera("plain", kProgramFile, 1);
  // Puts the record of a key frame directly before it, where a search for the key frame has to
  // pass over it.
  camera.private_frames_first = true;
  Viewer viewer("plain", camera, kProgramFile);
  EXPECT_EQ(viewer.PlayAll().pictures, Range(0, 49));
  // Picture 30 needs the key frame 24, so the seek fails if the record in front hid that one.
  EXPECT_EQ(viewer.Seek(30).pictures, Numbers{30});
}

TEST(Cameras, AnalysisRecordsFollowSeeksStepsAndReversePlay) {
  Camera camera = AnalysingCamera("reordered", kTransportFile, 1);
  camera.private_frames_first = true;
  Viewer viewer("reordered", camera, kTransportFile);
  viewer.PlayAll();
  // Goes back and then forward again, and ends at 18, from where the steps below count.
  for (const int picture : {47, 13, 18})
    EXPECT_EQ(viewer.Seek(static_cast<unsigned>(picture)).targets, Numbers{picture});
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
  EXPECT_EQ(viewer.Take().targets, Range(19, 22));
  // From 22 four steps lead back to 18, so reverse play then begins with 17.
  for (int i = 0; i < 4; ++i) ASSERT_TRUE(Zelvo_OneByOneBack(viewer.Port()));
  EXPECT_EQ(viewer.Take().targets, Range(21, 18));
  const auto seen = viewer.PlayBackwards();
  ASSERT_EQ(seen.pictures, Range(17, 0));
  // What comes in front of the key frame with which a group begins may be passed over.
  for (size_t i = 0; i < seen.pictures.size(); ++i) {
    // Only 12 and 0, the key frames among these pictures, may lack their record; the others must
    // have their own.
    EXPECT_TRUE(seen.targets[i] == seen.pictures[i] || seen.pictures[i] % 12 == 0) << seen.pictures[i];
  }
}

// Each picture has a record that names it, and a watermark where that can be read: only behind its picture.
Camera ProvingCamera(const std::string& video, Way way, bool records_first) {
  Camera camera = AnalysingCamera(video, way, 1);
  camera.private_frames_first = records_first;
  if (records_first) return camera;
  // The new function holds copies of the old one and of the frames, as it goes on living in the
  // returned camera.
  camera.private_frames = [targets = camera.private_frames, frames = camera.video](uint32_t place) {
    std::string number = std::to_string(place);
    // Fills up to three digits, so 7 becomes 007 and marks are equally long. A place of 1000 or
    // more would not fit this.
    number.insert(0, 3 - number.size(), '0');
    // Looks for the place, not the index: in a reordered video frames are stored in the order of
    // decoding. The watermark must be made from the bytes of its own picture.
    const auto picture = std::ranges::find(frames, place, &writers::ElementaryFrame::place);
    const ByteString mark = writers::WriteWatermark(picture->data, kMark + number);
    std::vector<Camera::PrivateFrame> data = targets(place);
    data.push_back({2, 2, ByteString{0, 0, 1, 0}.Add(mark)});
    return data;
  };
  return camera;
}

TEST(Cameras, WhatIsSoughtComesWithItsOwnRecordAndWatermark) {
  const struct {
    const char* video;
    Way way;
    bool records_first;
  } cases[] = {{"plain", kProgramFile, false},     {"plain", kProgramFile, true},
               {"plain", kTransportFile, false},   {"plain", kTransportFile, true},
               {"reordered", kProgramFile, false}, {"reordered", kTransportFile, true}};
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.video) + ", " + c.way.name + (c.records_first ? ", records first" : ""));
    const Camera camera = ProvingCamera(c.video, c.way, c.records_first);
    const bool is_marked = !c.records_first;
    Viewer viewer(c.video, camera, c.way);
    viewer.WatchMarks();
    // Checks pictures, targets and marks against the same numbers, so a record or a mark of a
    // neighbour shows at once.
    const auto expect = [&](const Numbers& pictures) {
      const Viewer::Seen seen = viewer.Take();
      EXPECT_EQ(seen.pictures, pictures);
      EXPECT_EQ(seen.targets, pictures);
      EXPECT_EQ(seen.marks, is_marked ? pictures : Numbers(pictures.size(), kNone));
    };
    // Starts and pauses, then drops the pictures shown so far, so that the first seek is judged
    // alone.
    ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr) && Zelvo_Pause(viewer.Port(), 1));
    viewer.Take();
    for (const int picture : {47, 13, 0, 24, 49, 18}) {
      // Asks for a moment 10 ms into the picture: 530 ms lies between 520 and 560 and must lead to
      // picture 13, not to 14.
      ASSERT_TRUE(Zelvo_SetPlayedTimeEx(viewer.Port(), static_cast<unsigned>(picture) * 40 + 10));
      expect({picture});
      // Seeks the picture that is already on screen. It must be shown again, with its record and
      // its mark.
      ASSERT_TRUE(Zelvo_SetCurrentFrameNum(viewer.Port(), static_cast<unsigned>(picture)));
      expect({picture});
    }
    for (int i = 0; i < 4; ++i) ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
    expect(Range(19, 22));
    // From 22 back to 8 is 14 steps, across the key frame 12, so the group before it has to be
    // read as well.
    for (int i = 0; i < 14; ++i) ASSERT_TRUE(Zelvo_OneByOneBack(viewer.Port()));
    expect(Range(21, 8));
    ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
    expect({9});
  }
}

// From the second key frame to a picture that needs a later one.
ByteString Export(const ByteString& recording) {
  const writers::TemporaryFile source(recording), output((ByteString()));
  void* handle = nullptr;
  // In ms: from picture 12, a key frame, to picture 30. The export is expected to run on to 32,
  // since 30 can't be decoded without a later one.
  const CLIP_INFO part = {12 * 40, 30 * 40};
  EXPECT_EQ(FILEOP_Create(&handle), FILEOP_OK);
  EXPECT_EQ(FILEOP_GetClip(handle, source.Path(), &part, output.Path()), FILEOP_OK);
  // The handle is given back before the output is read.
  FILEOP_Release(handle);
  return writers::ReadFile(output.Path());
}

TEST(Cameras, ExportedPicturesKeepTheirRecordsAndWatermarks) {
  for (const Way way : {kProgramFile, kTransportFile}) {
    for (const bool records_first : {true, false}) {
      SCOPED_TRACE(std::string(way.name) + (records_first ? ", records first" : ""));
      Viewer viewer("reordered", ProvingCamera("reordered", way, records_first), way, Viewer::kBuilt, Export);
      viewer.WatchMarks();
      EXPECT_EQ(viewer.PlayAll().pictures, Range(12, 32));
      for (const int picture : {12, 22, 32}) {
        // The exported file counts from 0 again, while its pictures, records and marks keep the
        // old numbers: 22 is sought as 10.
        const Viewer::Seen seen = viewer.Seek(static_cast<unsigned>(picture - 12));
        EXPECT_EQ(seen.pictures, Numbers{picture});
        EXPECT_EQ(seen.targets, Numbers{picture});
        // Cameras that send records first have no watermark, so nothing may be found there.
        EXPECT_EQ(seen.marks, Numbers{records_first ? kNone : picture});
      }
    }
  }
}

// From speed 8 on only the key frames of large pictures are decoded; here they lie two seconds apart.
TEST(Cameras, FastPlayTellsEveryAlarm) {
  Camera camera = {.video = Video("walk"), .width = 1920, .height = 1080};
  camera.video.resize(75);
  // Doubles the distance between pictures to 80 ms, so the 75 pictures have the even places 0 to
  // 148.
  for (auto& frame : camera.video) frame.place *= 2;
  camera.private_frames = [](uint32_t place) {
    const ByteString event = ByteString{0x60, 0x41, 0}.Big(place, 1).Fill(0, 20);
    // True for the places 6, 56 and 106. They lie six places behind a key frame, thus on pictures
    // that are skipped when only key frames are decoded.
    return std::vector<Camera::PrivateFrame>(place % 50 == 6, {3, 2, event});
  };
  for (int faster = 1; faster <= 4; ++faster) {
    Viewer viewer("walk", camera, kProgramFile);
    Numbers alarms = viewer.PlayFast(faster).alarms;
    // Removes the pictures without an alarm, as their number changes with the speed. What is left
    // must hold each alarm once and in order.
    std::erase(alarms, kNone);
    EXPECT_EQ(alarms, (Numbers{6, 56, 106})) << "speed " << (1 << faster);
  }
}

TEST(Cameras, TheAlarmInFrontOfTheFirstPictureIsTold) {
  for (const Way way : {kProgramFile, kTransportFile}) {
    Camera camera = {.format = way.format, .video = Video("plain"), .private_frames_first = true};
    camera.private_frames = [](uint32_t place) {
      const ByteString event = ByteString{0x60, 0x41, 0, 9}.Fill(0, 20);
      return std::vector<Camera::PrivateFrame>(place == 0, {3, 2, event});
    };
    const Numbers alarms = Viewer("plain", camera, way).PlayAll().alarms;
    // Counts the alarm instead of asking which picture brought it: it has to come once, neither
    // lost nor repeated.
    EXPECT_EQ(std::ranges::count(alarms, 9), 1) << way.name;
  }
}

// Behind a step back the group is read again. What it tells up to the picture on screen is known.
TEST(Cameras, AnAlarmBehindAStepBackIsNotToldAgain) {
  for (const bool records_first : {true, false}) {
    SCOPED_TRACE(records_first ? "records first" : "records behind");
    Camera camera = {.video = Video("plain"), .private_frames_first = records_first};
    camera.private_frames = [](uint32_t place) {
      const ByteString event = ByteString{0x60, 0x41, 0, 9}.Fill(0, 20);
      return std::vector<Camera::PrivateFrame>(place == 26, {3, 2, event});
    };
    Viewer viewer("plain", camera, kProgramFile);
    ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
    // The steps go from 32 to 31 and 30, behind the alarm at 26, and from 28 to 27 and 26, onto
    // it.
    for (const unsigned picture : {32u, 28u}) {
      viewer.Seek(picture);
      for (int i = 0; i < 2; ++i) ASSERT_TRUE(Zelvo_OneByOneBack(viewer.Port()));
      // Decoding 30 reads the group from 24 on and so passes the alarm at 26, which may not be
      // told there. Only arriving at 26 itself brings it.
      EXPECT_EQ(viewer.Take().alarms, (Numbers{kNone, picture == 28 ? 9 : kNone}));
      ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
      // The step forward leads to 31 or 27, which have no alarm of their own.
      EXPECT_EQ(viewer.Take().alarms, Numbers{kNone}) << picture;
    }
  }
}

// Two rules alarm on a picture, and one on the next.
TEST(Cameras, NoAlarmHidesAnother) {
  Camera camera = {.video = Video("plain")};
  camera.private_frames = [](uint32_t place) {
    std::vector<Camera::PrivateFrame> frames;
    // The second form is a count and a value: one byte 3 for picture 27, and no byte for the
    // others.
    for (const uint8_t rule : place == 26 ? ByteString{1, 2} : ByteString(place == 27, 3)) {
      frames.push_back({3, 2, ByteString{0x60, 0x41, 0, rule}.Fill(0, 20)});
    }
    return frames;
  };
  Viewer viewer("plain", camera, kProgramFile);
  ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
  EXPECT_EQ(viewer.Seek(26).alarms, Numbers{1});
  for (int i = 0; i < 3; ++i) ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
  // A picture brings one event, so those that wait move on: 26 showed rule 1, 27 brings rule 2, 28
  // brings rule 3 that belongs to 27, and 29 has none left.
  EXPECT_EQ(viewer.Take().alarms, (Numbers{2, 3, kNone}));
}

// Records may follow their picture, and no other one comes to tell that they are complete.
TEST(Cameras, TheStepToTheLastPictureIsQuick) {
  const auto last = static_cast<unsigned>(ExpectedPictures("plain").size()) - 1;
  EXPECT_TRUE(KeepsBelow(200, [=](double& ms) {
    Camera camera = {.video = Video("plain")};
    camera.private_frames = [](uint32_t) {
      return std::vector<Camera::PrivateFrame>{{3, 2, ByteString{0x60, 0x41, 0, 9}.Fill(0, 20)}};
    };
    Viewer viewer("plain", camera, kProgramFile);
    ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
    viewer.Seek(last - 3);
    // From 46 to 47 and 48 untimed, so that only the step to 49 is measured.
    ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()) && Zelvo_OneByOne(viewer.Port()));
    const auto start = std::chrono::steady_clock::now();
    ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
    ms = std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
    EXPECT_EQ(viewer.Take().pictures.back(), static_cast<int>(last));
  }));
}

TEST(Cameras, ASeekTellsWhenItsPictureWasRecorded) {
  for (const Way way : {kProgramFile, kTransportFile}) {
    Viewer viewer("plain", {.format = way.format, .video = Video("plain")}, way);
    ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
    for (const unsigned picture : {30u, 5u, 14u, 49u}) {
      ASSERT_EQ(viewer.Seek(picture).pictures, Numbers{static_cast<int>(picture)});
      ZELVO_SYSTEM_TIME time = {};
      ASSERT_TRUE(Zelvo_GetSystemTime(viewer.Port(), &time));
      // Picture 49 lies at 1960 ms and must be told as second 1 and 960 ms. Minutes can be left
      // out, as the clip lasts two seconds.
      EXPECT_EQ(time.second * 1000 + time.millisecond, picture * 40) << way.name;
    }
  }
}

TEST(Cameras, ASeekFindsTheRulesThatWereSentOnce) {
  Camera camera = {.video = Video("plain")};
  // With every twelfth picture a rule that has its number.
  camera.private_frames = [](uint32_t picture) {
    ByteString rule = {1, 0, 0x8A, 0x14};
    rule.Fill(0x40, 8).Big(picture, 1).Fill(0x40, 11);
    // True for the pictures 2, 14, 26 and 38, so most pictures come without a rule of their own.
    return std::vector<Camera::PrivateFrame>(picture % 12 == 2, {3, 3, rule});
  };
  Viewer viewer("plain", camera, kProgramFile);
  ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
  // The group of 34 begins at 24, and its one rule came with 26. The seek has to read on from the
  // key frame to find it, and may not keep an older one.
  EXPECT_EQ(viewer.Seek(34).rules, Numbers{26});
}

TEST(Cameras, AWatermarkProvesNoOtherPictureThanItsOwn) {
  ASSERT_TRUE(Zelvo_SetSystemKeys(nullptr, reinterpret_cast<const unsigned char*>("watermarkkey")));
  Camera camera = SmallCamera(kTransportFile);
  camera.private_frames = [](uint32_t picture) {
    const ByteString mark = ByteString{0, 0, 2, 0}.Add(writers::ReadFile(TEST_DATA_DIR "/demux/watermark.aes10"));
    return std::vector<Camera::PrivateFrame>(picture == 0, {2, 2, mark});
  };
  Viewer viewer("h264", camera, kTransportFile);
  // Notes a word for a mark that was found and the mark's own text for one that was not, so the
  // list tells the two apart.
  const auto tell = [](int, WATERMARK_INFO* mark, void* user) {
    Viewer::Tell(user, mark->found ? "shown" : std::string(mark->data, mark->data + mark->length));
  };
  ASSERT_TRUE(Zelvo_SetCheckWatermarkCallBack(viewer.Port(), tell, &viewer));
  const auto told = viewer.PlayAll().told;
  ASSERT_FALSE(told.empty());
  // The text is taken by its length, so the spaces at its end belong to it.
  EXPECT_EQ(told[0], "a mark that nobody sees   ");
  viewer.Seek(0);
  ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
  // The seek took its own list already, so this one holds only what the step to picture 1 brought.
  // The mark of picture 0 may not be found there.
  const auto seen = viewer.Take();
  EXPECT_EQ(seen.pictures, Numbers{1});
  EXPECT_EQ(std::count(seen.told.begin(), seen.told.end(), "shown"), 0);
}

// An exporter of evidence has no window, and may ask for nothing else.
TEST(Cameras, WhatBelongsToPicturesIsToldWithoutAWindow) {
  using Calls = std::atomic<int>;
  const struct {
    const char* name;
    // A plain function pointer for each case, which registers one callback and nothing else; no
    // window is set and no pictures are asked for.
    int (*listen)(int port, Calls* calls);
  } cases[] = {{"watermark",
                [](int port, Calls* calls) {
                  const auto tell = [](int, WATERMARK_INFO* mark, void* user) {
                    *static_cast<Calls*>(user) += static_cast<int>(mark->found);
                  };
                  return Zelvo_SetCheckWatermarkCallBack(port, tell, calls);
                }},
               {"size",
                [](int port, Calls* calls) {
                  return Zelvo_SetEncTypeChangeCallBack(
                      port, [](int, void* user) { ++*static_cast<Calls*>(user); }, calls);
                }},
               {"data of the picture", [](int port, Calls* calls) {
                  const auto tell = [](int, AdditionDataInfo*, void* user) { ++*static_cast<Calls*>(user); };
                  return Zelvo_SetAdditionDataCallBack(port, ZELVO_DATA_OF_PICTURE, tell, calls);
                }}};
  Camera camera = {.video = writers::ReadElementaryStream(TEST_DATA_DIR "/avc/watermark_modes.264"),
                   .width = 96,
                   .height = 64,
                   .private_frames = [](uint32_t) {
                     return std::vector<Camera::PrivateFrame>{{ZELVO_DATA_OF_PICTURE, 0, ByteString(16)}};
                   }};
  const writers::TemporaryFile file(camera.File());
  for (const auto& c : cases) {
    // Declared before the player, so they are destroyed after it and callbacks that come while it
    // closes still find them.
    Calls calls = 0, ends = 0;
    Player player;
    ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()) && c.listen(player.Port(), &calls));
    Zelvo_SetFileEndCallback(
        player.Port(), [](int, void* user) { ++*static_cast<Calls*>(user); }, &ends);
    ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr) && WaitFor([&] { return ends > 0; }));
    EXPECT_GT(calls, 0) << c.name;
  }
}

TEST(Cameras, DataOfEveryTypeReachTheApplicationThatAsks) {
  const struct {
    uint16_t type, sub_type;
    // The type that the callback must name. It differs from the one asked for in the first case,
    // and for thermal data it is the sub-type.
    uint32_t told;
  } cases[] = {{ZELVO_DATA_MOTION_STATISTICS, 0, 0},
               {ZELVO_DATA_POSITION_TEXT, 0, ZELVO_DATA_POSITION_TEXT},
               {ZELVO_DATA_MOTION_POSITION, 0, ZELVO_DATA_MOTION_POSITION},
               {ZELVO_DATA_AUTOME, 0, ZELVO_DATA_AUTOME},
               {ZELVO_DATA_UAV, 0, ZELVO_DATA_UAV},
               {ZELVO_DATA_THERMAL, 1, 1},
               {ZELVO_DATA_THERMAL_RAW, 0, ZELVO_DATA_THERMAL_RAW}};
  for (const Way way : {kProgramStream, kPackets}) {
    Camera camera = SmallCamera(way);
    // One picture for each case and two more, which carry only thermal data of another sub-type.
    camera.video.resize(std::size(cases) + 2);
    camera.private_frames = [&](uint32_t picture) {
      // Thermal data of another sub-type are nobody's.
      if (picture >= std::size(cases))
        return std::vector<Camera::PrivateFrame>{{ZELVO_DATA_THERMAL, 2, ByteString(16)}};
      const auto& c = cases[picture];
      // Fills the 16 bytes with the low byte of the type. The callback reports the last one, so a
      // wrong length or someone else's data would show.
      return std::vector<Camera::PrivateFrame>{{c.type, c.sub_type, ByteString(16, static_cast<uint8_t>(c.type))}};
    };
    for (const auto& c : cases) {
      Viewer viewer("h264", camera, way);
      const auto tell = [](int, AdditionDataInfo* info, void* user) {
        Viewer::Tell(user, std::to_string(info->type) + " " + std::to_string(info->data[info->length - 1]));
      };
      ASSERT_TRUE(Zelvo_SetAdditionDataCallBack(viewer.Port(), c.type, tell, &viewer));
      // Each viewer asks for one type and must be told exactly once, though the stream carries the
      // others too.
      EXPECT_EQ(viewer.PlayAll().told, std::vector{std::to_string(c.told) + " " + std::to_string(c.type & 0xFF)})
          << way.name << ", type " << c.type;
    }
  }
}

TEST(Cameras, TheSecondVideoStreamStaysOffTheScreen) {
  // Both streams lie in the same file. Pictures of the second would be unknown to the viewer and
  // appear as -1.
  Viewer viewer("plain", {.video = Video("plain"), .second_video = Video("smart")}, kProgramFile);
  EXPECT_EQ(viewer.PlayAll().pictures, Range(0, 49));
  EXPECT_EQ(viewer.Seek(40).pictures, Numbers{40});
  EXPECT_EQ(viewer.PlayBackwards().pictures, Range(39, 0));
}

// The key frame that a picture refers to may lie long before it.
TEST(Cameras, SmartCodedFilesAreSoughtAndPlayedBackwards) {
  Camera smart = {.video = Video("smart"), .width = 96, .height = 64, .smart = true};
  Camera without_gaps = smart;
  for (auto& frame : without_gaps.video) {
    constexpr size_t kPermission = 9;  // the byte of the parameter set that permits gaps in the frame numbers
    // Clears one bit, 0x08, of that byte and leaves the other seven as they are.
    if (frame.type == 'I') frame.data[kPermission] &= 0xF7;
  }
  Camera switched_off = smart;
  // From picture 30 on the camera codes plainly, so one file holds both kinds.
  switched_off.plain_from = 30;
  Camera hevc = smart;
  hevc.codec = kCodecHevc;
  hevc.video = writers::ReadElementaryStream(TEST_DATA_DIR "/player/smart_hevc.265");
  const struct {
    const char* name;
    const char* video;
    // A reference, also for the last case, which is made on the spot: initialising with braces
    // keeps that camera alive as long as the array.
    const Camera& camera;
    std::vector<Way> ways;
  } cases[] = {{"smart", "smart", smart, {kProgramFile, kTransportFile}},
               {"without gaps", "smart", without_gaps, {kProgramFile, kTransportFile}},
               {"switched off midway", "smart", switched_off, {kProgramFile}},
               {"H.265", "smart_hevc", hevc, {kProgramFile}},
               {"marked falsely", "plain", {.video = Video("plain"), .smart = true}, {kProgramFile}}};
  for (const auto& c : cases) {
    for (const Way way : c.ways) {
      for (const Viewer::Index index : {Viewer::kBuilt, Viewer::kKept}) {
        SCOPED_TRACE(std::string(c.name) + ", " + way.name + (index == Viewer::kKept ? ", its index handed in" : ""));
        // A copy, as the case is used for several ways and only the format changes.
        Camera camera = c.camera;
        camera.format = way.format;
        Viewer viewer(c.video, camera, way, index);
        EXPECT_EQ(viewer.PlayFast().pictures, Range(0, 49));
        // Goes back and forward and ends at 44, so three steps back give 43 to 41 and reverse play
        // begins with 40.
        for (const int picture : {13, 0, 27, 44}) {
          EXPECT_EQ(viewer.Seek(static_cast<unsigned>(picture)).pictures, Numbers{picture});
        }
        for (int i = 0; i < 3; ++i) ASSERT_TRUE(Zelvo_OneByOneBack(viewer.Port()));
        EXPECT_EQ(viewer.Take().pictures, Range(43, 41));
        EXPECT_EQ(viewer.PlayBackwardsFast().pictures, Range(40, 0));
      }
    }
  }
}

// Every sixth picture behind a key frame refers to that alone.
TEST(Cameras, DamageLastsToTheNextPictureThatRefersToTheKeyFrame) {
  Camera camera = {.video = writers::ReadElementaryStream(TEST_DATA_DIR "/player/smart_hevc.265"),
                   .width = 96,
                   .height = 64,
                   .codec = kCodecHevc,
                   .smart = true};
  // A reference into the camera, so the damage lands in the video from which the file is made.
  ByteString& spoilt = camera.video[3].data;
  // Keeps the first 16 bytes, so the picture is still there but its content can't be decoded.
  std::fill(spoilt.begin() + 16, spoilt.end(), 0xFF);
  Numbers expected = Range(0, 2);
  // Pictures 3 to 6 are missing: the damaged one and those that build on it. 7 needs only the key
  // frame and must come again.
  for (const int picture : Range(7, 49)) expected.push_back(picture);
  EXPECT_EQ(Viewer("smart_hevc", camera, kProgramFile).PlayFast().pictures, expected);
}

// Such an index was made when every mark of smart coding was believed. The file's key frames are those of every twelfth
// picture.
TEST(Cameras, AnIndexThatListsOrdinaryPicturesLeadsToTheirKeyFrames) {
  const Camera camera = {.video = Video("plain"), .smart = true};
  ByteString index;
  // Begins behind the header and grows by each piece, so each entry points to where its picture
  // starts in the file.
  uint64_t position = camera.Header().size();
  uint32_t number = 0;
  for (const ByteString& picture : camera.Pieces()) {
    // An entry of 44 bytes: position, time, number and zeros. Picture 3 gets the time 120 and the
    // number 3. Each picture is listed as if play could begin there.
    index.Little(position, 8).Little(number * 40, 4).Little(number, 4).Fill(0, 28);
    position += picture.size();
    ++number;
  }
  const writers::TemporaryFile file(camera.File());
  Player player;
  ASSERT_TRUE(Zelvo_OpenFile(player.Port(), file.Path()));
  ASSERT_TRUE(Zelvo_SetRefValue(player.Port(), index.data(), static_cast<unsigned>(index.size())));
  player.Watch();
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr) && Zelvo_Pause(player.Port(), 1));
  player.TakeShown();
  const std::vector<uint32_t> expected = ExpectedPictures("plain");
  // The key frames needed are 12, 36 and 0. Starting at the listed entry itself could not give the
  // right picture.
  for (const unsigned picture : {23u, 40u, 6u}) {
    ASSERT_TRUE(Zelvo_SetCurrentFrameNum(player.Port(), picture));
    const auto shown = player.TakeShown();
    // Exactly one picture: those decoded on the way from the key frame may not be shown.
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_EQ(shown[0].checksum, expected[picture]);
  }
}

// As while the index of a long file is still being built. Behind a fifth of the file, picture 12 refers to a key frame.
TEST(Cameras, SmartCodedFilesAreSoughtWithoutAnIndex) {
  const Camera camera = {.video = Video("smart"), .width = 96, .height = 64, .smart = true};
  Viewer viewer("smart", camera, kProgramFile, Viewer::kMissing);
  ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
  // Waits for the first picture before pausing, so the seek meets a player that is really under
  // way.
  viewer.Take(1);
  ASSERT_TRUE(Zelvo_Pause(viewer.Port(), 1));
  viewer.Take();
  EXPECT_TRUE(Zelvo_SetPlayPos(viewer.Port(), 0.2f));
  EXPECT_EQ(viewer.Take().pictures, Numbers{12});
  ASSERT_TRUE(Zelvo_OneByOne(viewer.Port()));
  EXPECT_EQ(viewer.Take().pictures, Numbers{13});
}

// Key frames are the highest layer of this video, the B pictures that nothing refers to its lowest.
TEST(Cameras, OnlyTheFramesThatAreAskedForAreDecoded) {
  const struct {
    bool layered;
    std::vector<unsigned> types;  // chosen one after the other
    // Pictures whose value is below this must not appear; 4 is above the highest value, 3, and so
    // expects none.
    int least;                    // nal_ref_idc
  } cases[] = {{true, {ZELVO_DECODE_ALL}, 0},           {true, {ZELVO_DECODE_FEWER_LAYERS}, 2},
               {true, {ZELVO_DECODE_FEWEST_LAYERS}, 3}, {true, {5}, 3},
               {true, {5, ZELVO_DECODE_ALL}, 0},        {false, {ZELVO_DECODE_FEWEST_LAYERS}, 0},
               {false, {ZELVO_DECODE_KEY_FRAMES}, 3},   {false, {ZELVO_DECODE_KEY_FRAMES, ZELVO_DECODE_ALL}, 0},
               {false, {ZELVO_DECODE_NO_VIDEO}, 4},     {false, {ZELVO_DECODE_NO_VIDEO, ZELVO_DECODE_ALL}, 0}};
  for (const auto& [layered, types, least] : cases) {
    const Camera camera = {.video = Video("reordered"), .layered = layered};
    Numbers expected;
    for (const auto& frame : camera.video) {
      // The byte behind the four of the start code holds nal_ref_idc above its five lowest bits:
      // 0x41 >> 5 is 2. Key frames count as 3 without a look at their first unit.
      if ((frame.type == 'I' ? 3 : frame.data[4] >> 5) >= least) expected.push_back(static_cast<int>(frame.place));
    }
    // The frames are listed in the order of decoding, but shown by place.
    std::ranges::sort(expected);
    Viewer viewer("reordered", camera, kProgramFile);
    // Where there are two types the second must undo the first, so only the last one counts.
    for (const unsigned type : types) ASSERT_TRUE(Zelvo_SetDecodeFrameType(viewer.Port(), type));
    const auto seen = viewer.PlayFast();
    EXPECT_EQ(seen.pictures, expected) << "types " << testing::PrintToString(types);
    // Turns the numbers into times. Pictures that are left out must leave gaps and not move the
    // others together.
    for (int& picture : expected) picture *= 40;
    EXPECT_EQ(seen.times, expected) << "types " << testing::PrintToString(types);
  }
}

// The application pushes the groups last to first. Their times are what paces them.
TEST(Cameras, AStreamPlaysBackwardsAndForwardsAgain) {
  Camera camera = {.video = Video("plain")};
  camera.private_frames = [](uint32_t place) {
    const ByteString event = ByteString{0x60, 0x41, 0, 9}.Fill(0, 20);
    return std::vector<Camera::PrivateFrame>(place == 5, {3, 2, event});
  };
  const auto pieces = camera.Pieces();
  Viewer viewer("plain", camera, kProgramStream);
  const auto push = [&](size_t first, size_t end) {
    for (size_t i = first; i < end; ++i) {
      ASSERT_TRUE(Zelvo_InputData(viewer.Port(), pieces[i].data(), static_cast<unsigned>(pieces[i].size())));
    }
  };
  const auto expect_steps = [](const Numbers& times, int step) {
    for (size_t i = 1; i < times.size(); ++i) EXPECT_EQ(times[i] - times[i - 1], step) << i;
  };
  ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
  // Sends one picture more than the group has: 48 tells that 47 is complete. Twelve are then
  // certain to come.
  push(36, 49);
  EXPECT_EQ(viewer.Take(12).pictures, Range(36, 47));

  ASSERT_TRUE(Zelvo_ReversePlay(viewer.Port()));
  // Each group goes in forwards, but the last group first. 24 pictures are certain, 35 to 12; the
  // group from 0 on has nothing behind it yet that completes it.
  for (const size_t group : {24u, 12u, 0u}) push(group, group + 12);
  auto seen = viewer.Take(24);
  EXPECT_EQ(seen.pictures, Range(35, 12));
  expect_steps(seen.times, -40);

  ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
  // Sends everything from the start again. Forward play must go on from where reverse play stood,
  // so the pictures before 12 are passed over.
  push(0, 49);
  seen = viewer.Take(36);
  EXPECT_EQ(seen.pictures, Range(12, 47));
  EXPECT_EQ(seen.alarms, Numbers(36, kNone)) << "the alarm lies in front of them";
  expect_steps(seen.times, 40);
}

// Pictures that the next ones refer to have passed meanwhile.
TEST(Cameras, AStreamThatWasStoppedGoesOnWithAKeyFrame) {
  // 17 is 12 + 5 and 29 is 24 + 5. With the same place in the group, the new data could seem to
  // fit the old ones, although a whole group's length is missing.
  constexpr size_t kStopped = 17, kBack = 29, kNextKey = 36;  // the same place in the next group
  for (const Way way : {kProgramStream, kTransportStream, kPackets}) {
    SCOPED_TRACE(way.name);
    Camera camera = {.format = way.format, .video = Video("plain")};
    Viewer viewer("plain", camera, way);
    ASSERT_TRUE(Zelvo_Play(viewer.Port(), nullptr));
    Camera later = camera;
    later.video.erase(later.video.begin(), later.video.begin() + kBack);
    // Keeps the numbering of the whole video, so the second part has the gap that a real stop
    // leaves.
    later.first_number = kBack;
    camera.video.resize(kStopped);
    for (const Camera* part : {&camera, &later}) {
      for (const ByteString& piece : part->Pieces()) {
        ASSERT_TRUE(Zelvo_InputData(viewer.Port(), piece.data(), static_cast<unsigned>(piece.size())));
      }
      // Of 17 pictures pushed, only the first group is sure to be shown. After the gap nothing may
      // come before 36, as 29 to 35 refer to pictures that never arrived.
      const Numbers expected = part == &camera ? Range(0, 11) : Range(kNextKey, kNextKey + 11);
      Numbers seen = viewer.Take(expected.size()).pictures;
      // Cuts off pictures that happened to come beyond the certain ones.
      seen.resize(expected.size());
      EXPECT_EQ(seen, expected);
      // Stops and starts behind each part. The port stays open, so the player itself must forget
      // the pictures of the first part.
      ASSERT_TRUE(Zelvo_Stop(viewer.Port()) && Zelvo_Play(viewer.Port(), nullptr));
    }
  }
}

TEST(Cameras, SoundWithoutPicturesPlaysToItsEnd) {
  constexpr uint32_t kFrames = 25;
  constexpr size_t kSamples = 320;
  const ByteString header = writers::WriteMediaHeader({.system_format = 1, .video_codec = 0, .audio_codec = 0x7111});
  ByteString stream;
  for (uint32_t i = 0; i < kFrames; ++i) {
    // The time in steps of 1/64 s, rounded down: group 24 has 24 * 64 / 25 = 61. A group holds
    // sound and no picture.
    stream.Add(writers::WriteOwnGroup({i, i * 64 / 25, 0x1003, {{0x1001, ByteString(kSamples, 0x55)}}}));
  }
  Player player;
  ASSERT_TRUE(Zelvo_OpenStream(player.Port(), header.data(), kMediaHeaderSize, 1 << 20));
  player.Collect(2);
  ASSERT_TRUE(Zelvo_Play(player.Port(), nullptr));
  ASSERT_TRUE(Zelvo_PlaySound(player.Port()));
  player.Push(stream, 1);
  ASSERT_TRUE(player.WaitForEnd());
  // Each coded byte must become a sample of two bytes: 25 * 320 * 2 = 16000.
  EXPECT_EQ(player.Sound().size(), kFrames * kSamples * 2);
  // Leaves time for a second end to be told, which the count below would reveal.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(player.Ends(), 1);
}

TEST(Cameras, SoftwareDecodesWhereThereIsNoHardware) {
  struct Shown {
    std::vector<uint32_t> checksums;
    // Set by the player's callback and read by the waiting test, hence atomic.
    std::atomic<bool> ended = false;
  } shown;
  void* player = nullptr;
  ASSERT_EQ(MP_CreateHandle(&player, {}, 0), 0u);
  EXPECT_EQ(MP_OpenFile(player, TEST_DATA_DIR "/player/plain.mp4"), 0u);
  // Asks for the other engine. The call must succeed even where that engine can't be had, and the
  // player then has to fall back by itself.
  EXPECT_EQ(MP_SetDecodeEngine(player, 1), 0u);
  const auto on_picture = [](void*, const _MP_FRAME_INFO_* frame, void* user, int, int) {
    static_cast<Shown*>(user)->checksums.push_back(writers::SumOf({frame->data, frame->data_length}).checksum);
  };
  MP_RegisterDisplayCB(player, on_picture, &shown, 0, 0);
  MP_RegisterPlayEndCB(
      player, [](void*, void* user, int) { static_cast<Shown*>(user)->ended = true; }, &shown);
  MP_SetDisplayMode(player, 0);
  MP_SetVideoWindow(player, nullptr, 0, 0);
  EXPECT_EQ(MP_Play(player), 0u);
  EXPECT_TRUE(WaitFor([&] { return shown.ended.load(); }));
  // Starts as 1, so a call that writes nothing can't pass for the answer 0.
  uint32_t engine = 1;
  MP_GetDecodeEngine(player, &engine);
  // Destroyed before the checksums are compared, as the callback adds to them without a lock.
  MP_DestroyHandle(player);
  EXPECT_EQ(engine, 0u);
  EXPECT_EQ(shown.checksums, ExpectedPictures("plain"));
}

}  // namespace
