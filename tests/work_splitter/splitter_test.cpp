/*
 * Tests splitters that are fed with bytes: the own format, program streams and RTP. Each test
 * builds a stream in memory with the writers, mostly from the pictures of one H.264 file, sends it
 * through a SplitterStage and checks the frames, callbacks and results. Settings such as keys,
 * callbacks and skipped kinds are made before the data they are to act on. In the program streams
 * the last frame added stays inside the splitter and only finishes the one before it, so tests add
 * one frame more than they expect or call OutPutLastFrame. The last test checks GetNaluInfo by
 * itself.
 */
#include <gtest/gtest.h>

#include <string>

#include "src/WorkModule/Splitter/RecordUnits.h"
#include "tests/work_splitter/SplitterStage.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/OwnFormat.h"
#include "tests/writers/Rtp.h"

namespace {

using writers::ByteString;
const std::string kData = TEST_DATA_DIR "/demux/";
constexpr uint8_t kKey[16] = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x00,
                              0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};

std::vector<writers::ElementaryFrame> Pictures() {
  return writers::ReadElementaryStream(kData + "h264.264");
}

// Each picture is followed by one sound, so frame 2n of the result is picture n and frame 2n + 1
// its sound.
ByteString OwnRecording() {
  writers::OwnFormatWriter writer({.system_format = 1, .video_codec = 0x100, .audio_codec = 0x7111});
  for (const auto& picture : Pictures()) {
    writer.Video(picture.data, picture.type);
    writer.Audio(ByteString().Fill(0xD5, 320));
  }
  return writer.Bytes();
}

// A program stream of one or two videos with the maker's descriptors.
class Program {
 public:
  // The pack header and the program map go in first, so they are part of the first Take only. The
  // map names 0xE0 and 0xE1 as H.264 video and 0xC0 as audio; all of them carry the descriptors
  // made from info.
  explicit Program(const writers::MakerInfo& info = {}) {
    bytes_ = writers::WritePack(0, 0);
    bytes_.Add(
        writers::WriteProgramMap(writers::DeviceDescriptors(info), {{0x1B, 0xE0, 0, writers::VideoDescriptor(info)},
                                                                    {0x1B, 0xE1, 0, writers::VideoDescriptor(info)},
                                                                    {0x90, 0xC0, 0, writers::AudioDescriptor(info)}}));
  }
  // Time stamps of a program stream run at 90 kHz, so 3600 is 40 ms, one picture at 25 a second.
  // Private data moves the time on as well.
  Program& Add(uint8_t stream_id, const ByteString& frame, uint32_t scrambling = 0) {
    time_ += 3600;
    bytes_.Add(writers::WritePes(stream_id, frame, {.pts = time_, .scrambling = scrambling, .frame_end = true}));
    return *this;
  }
  // Builds 36 bytes with the numbers in big-endian order: type, the number 8, sub_type, six zeros
  // and 24 bytes of filling. 0xBD is the stream id of private stream 1.
  Program& AddPrivate(uint16_t type, uint16_t sub_type) {
    ByteString frame;
    frame.Big(type, 2).Big(8, 2).Big(sub_type, 2).Fill(0, 6).Fill(0x77, 24);
    return Add(0xBD, frame);
  }
  // What the next Push needs, and no more than it.
  ByteString Take() { return std::exchange(bytes_, {}); }

 private:
  ByteString bytes_;
  uint64_t time_ = 0;
};

TEST(Splitter, IsThereForEveryContainer) {
  for (const ContainerTraits& traits : kContainerTraits)
    EXPECT_TRUE(SplitterStage(traits.format).splitter) << traits.format;
}

TEST(Splitter, PushesEachKindThroughItsPin) {
  SplitterStage stage(kFormatOwn);
  stage.Push(OwnRecording());
  const auto pictures = Pictures();
  EXPECT_EQ(stage.Count(kChannelVideo), pictures.size());
  EXPECT_EQ(stage.Count(kChannelAudio), pictures.size());
  EXPECT_EQ(stage.flushes, pictures.size());
  // Frame 4 is the third picture, as a sound follows each one; frame 5 is its sound.
  const SplitterStage::Pushed& third = stage.frames[4];
  EXPECT_EQ(third.codec, kCodecH264);
  EXPECT_EQ(third.data, pictures[2].data);
  EXPECT_EQ(third.video.frame_type, kFrameP);
  EXPECT_EQ(third.video.frame.type, kFrameP);
  EXPECT_EQ(third.video.frame.frame_number, 2u);
  EXPECT_EQ(third.video.frame.width, 176u);
  EXPECT_EQ(third.video.frame_interval, 40u);
  EXPECT_EQ(stage.frames[5].audio.sample_rate, 8000u);
}

TEST(Splitter, SkipsWhatIsNotWanted) {
  SplitterStage stage(kFormatOwn);
  // Skipping can be set for some kinds only; this one is refused and must not disturb the skipping
  // of video set next.
  EXPECT_EQ(stage.splitter->SetSkipType(4, 1), MP_E_NOT_SUPPORTED);
  stage.splitter->SetSkipType(MP_SKIP_VIDEO, 1);
  stage.Push(OwnRecording());
  EXPECT_EQ(stage.Count(kChannelVideo), 0u);
  EXPECT_EQ(stage.Count(kChannelAudio), Pictures().size());
}

// A key counts from the next data on, whether or not there were any before it.
TEST(Splitter, TakesAKeyAtAnyTime) {
  ByteString enciphered = writers::ReadFile(kData + "h264.aes10");
  const auto picture = Pictures()[0].data;
  // The file holds the enciphered pictures one after another and enciphering keeps the length, so
  // cutting it to the size of the first plain picture leaves just that picture.
  enciphered.resize(picture.size());
  for (const bool before : {true, false}) {
    SplitterStage stage(kFormatProgramStream);
    // Here the splitter has already seen the headers of a stream when the key arrives.
    if (!before) stage.Push(Program().Take());
    EXPECT_EQ(stage.splitter->SetDcryptKey({1, 128, kKey}), MP_OK);
    // The two refused calls must leave the first key in force, or the picture below would not come
    // out plain.
    EXPECT_EQ(stage.splitter->SetDcryptKey({1, 130, kKey}), MP_E_NOT_SUPPORTED);
    EXPECT_EQ(stage.splitter->SetDcryptKey({1, 64, nullptr}), MP_E_PARAMETER);
    stage.Push(Program().Add(0xE0, enciphered, 2).Take());
    // No further frame follows to finish this one, so it has to be fetched.
    EXPECT_EQ(stage.splitter->OutPutLastFrame(), MP_OK);
    ASSERT_EQ(stage.frames.size(), 1u);
    EXPECT_EQ(stage.frames[0].data, picture);
  }
}

TEST(Splitter, TellsHowTheStreamIsEncrypted) {
  const auto report = [](void*, const _MP_ENCRYPT_INFO_* info, void* user, int) {
    static_cast<std::vector<uint32_t>*>(user)->push_back(info->video);
  };
  const auto picture = Pictures()[0].data;
  Program program;
  // The first frame is plain like the start state and is not told; 2 is told once for two frames,
  // then come 0 and 1.
  for (const uint32_t scrambling : {0, 2, 2, 0, 1}) program.Add(0xE0, picture, scrambling);
  // The added plain frame only finishes the one before it. It stays unfinished, so its change back
  // to 0 is not told.
  const ByteString stream = program.Add(0xE0, picture).Take();
  // This bit is set beside the kind of encryption because the test gives no key; a plain frame is
  // told as a bare 0.
  constexpr uint32_t kNoKey = 0x80000000;
  // Type 0 wants every change, type 1 the first encrypted frame only.
  for (const auto& [type, expected] :
       {std::pair{0u, std::vector{2 | kNoKey, 0u, 1 | kNoKey}}, std::pair{1u, std::vector{2 | kNoKey}}}) {
    std::vector<uint32_t> told;
    SplitterStage stage(kFormatProgramStream);
    stage.splitter->RegisterEncryptTypeCallBack(type, report, &told);
    stage.Push(stream);
    EXPECT_EQ(told, expected) << type;
  }
}

// With the wrong key nothing can be read of the frame but how it is encrypted.
TEST(Splitter, TellsOfFramesThatItCanNotRead) {
  std::vector<uint32_t> reasons;
  SplitterStage stage(kFormatProgramStream);
  stage.splitter->RegisterRunTimeInfoCB([](void*, const MP_RUNTIME_INFO* info, void* user,
                                           int) { static_cast<std::vector<uint32_t>*>(user)->push_back(info->reason); },
                                        &reasons);
  stage.splitter->SetDcryptKey({1, 128, kKey});
  // Behind the start code there is nothing but filling, so deciphering it with the key yields no
  // readable picture.
  const ByteString noise = ByteString{0, 0, 0, 1}.Fill(0x5A, 200);
  // The second frame finishes the first and stays inside, hence one reason and not two.
  stage.Push(Program().Add(0xE0, noise, 2).Add(0xE0, noise).Take());
  EXPECT_EQ(reasons, std::vector<uint32_t>{5});
  EXPECT_TRUE(stage.frames.empty());
}

TEST(Splitter, GivesTheApplicationThePrivateDataThatItAsksFor) {
  std::vector<uint32_t> told;
  SplitterStage stage(kFormatProgramStream);
  stage.splitter->RegisterAdditionDataCallBack(
      9,
      [](void*, const MP_ADDITION_DATA* data, void* user, int) {
        static_cast<std::vector<uint32_t>*>(user)->push_back(data->type);
      },
      &told);
  Program program;
  // Type 9 has a callback, so it goes there and not to the pin. Types 6 and 4 are pushed behind
  // the first picture, as frames 1 and 2.
  program.Add(0xE0, Pictures()[0].data).AddPrivate(9, 0).AddPrivate(6, 0).AddPrivate(4, 7);
  stage.Push(program.Add(0xE0, Pictures()[1].data).Take());
  EXPECT_EQ(told, std::vector<uint32_t>{9});
  ASSERT_EQ(stage.Count(kChannelPrivate), 2u);
  EXPECT_EQ(stage.frames[1].analysis.type, 6u);
  EXPECT_EQ(stage.frames[2].analysis.sub_type, 7u);
}

TEST(Splitter, SecondVideoHasItsOwnPin) {
  const auto pictures = Pictures();
  SplitterStage stage(kFormatProgramStream);
  uint32_t index = 0;
  Program program;
  // The third frame only finishes the second, so each of the two pins has one frame and the last
  // one read is that of 0xE1.
  stage.Push(program.Add(0xE0, pictures[0].data).Add(0xE1, pictures[0].data).Add(0xE0, pictures[1].data).Take());
  stage.splitter->GetChanIndex(&index);
  EXPECT_EQ(index, 1u);
  EXPECT_EQ(stage.Count(kChannelVideo), 1u);
  ASSERT_EQ(stage.Count(kChannelSubVideo), 1u);
  EXPECT_EQ(stage.frames[1].video.frame.stream_index, 1u);
}

TEST(Splitter, SessionsOfTwoVideosAreToldApartBySource) {
  // With the mark 0x82 the second source gets the pin of the second video; with 0 both sources
  // come out of the first pin.
  for (const uint32_t mark : {0x82u, 0u}) {
    _RTP_SESSION_IF_ session = {};
    session.stream_count = 2;
    for (uint32_t i = 0; i < 2; ++i) {
      session.stream[i].kind = 1;
      session.stream[i].ssrc = 10 + i;
      session.stream[i].camera_mark = mark;
    }
    _VEK_MEDIAINFO_ header;
    ReadMediaHeader(writers::WriteMediaHeader({.system_format = 4, .video_codec = 0x100}), &header);

    SplitterStage stage(kFormatRtp);
    EXPECT_EQ(stage.splitter->SetRTPSessionInfo(&session, 1, &header), MP_OK);
    writers::RtpWriter packets;
    const auto picture = Pictures()[0].data;
    // A unit needs no more than its bytes behind the start code: the picture's units as one, which decoders accept.
    const ByteString unit(picture.begin() + 4, picture.end());
    // Both packets are alike but for the source, so nothing else can tell the two videos apart.
    // The second picture comes out with no packet behind it.
    for (uint32_t ssrc : {10, 11}) packets.Add({96, 9000, true, unit, {}, {}, ssrc});
    stage.Push(packets.Bytes());
    EXPECT_EQ(stage.Count(kChannelVideo), mark ? 1u : 2u);
    EXPECT_EQ(stage.Count(kChannelSubVideo), mark ? 1u : 0u);
  }
}

// The decoder gets the key frame before each frame that refers to it, when a smart stream is played backwards. R: it is
// sent again. Other streams may be marked as smart, too.
TEST(Splitter, RepeatsTheKeyFrameOfSmartStreams) {
  // Nine pictures go in and eight come out, as the last stays unfinished. In the first case the
  // key frame is sent again before the seventh picture, which makes nine letters. Kind 2 repeats
  // nothing, nor does the third stream, which is marked as smart in its descriptors only.
  const struct {
    const char* video;
    uint32_t kind;
    std::string pushed;
  } cases[] = {
      {"player/smart.264", 4, "IPPPPPRPP"}, {"player/smart.264", 2, "IPPPPPPP"}, {"demux/h264.264", 4, "IPPPPPPP"}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.video);
    writers::MakerInfo info;
    info.smart = true;
    SplitterStage stage(kFormatProgramStream);
    EXPECT_EQ(stage.splitter->SetAimFrameTime(3, 0, 0), MP_E_NOT_SUPPORTED);
    EXPECT_EQ(stage.splitter->SetAimFrameTime(c.kind, 0, 0), MP_OK);
    Program program(info);
    auto pictures = writers::ReadElementaryStream(std::string(TEST_DATA_DIR "/") + c.video);
    pictures.resize(9);
    for (const auto& picture : pictures) program.Add(0xE0, picture.data);
    stage.Push(program.Take());
    std::string pushed;
    for (const auto& frame : stage.frames) {
      pushed += frame.video.frame.sent_again ? 'R' : frame.video.frame_type == kFrameI ? 'I' : 'P';
    }
    EXPECT_EQ(pushed, c.pushed);
  }
}

// A caller that pulls keeps its own place in the data: the third field of the input points to
// used, which receives the bytes taken by the call. A sound is told by PulledChannel and leaves
// out.data null. Nothing may go through the pins meanwhile.
TEST(Splitter, GivesFramesOneByOneToWhoPulls) {
  const auto pictures = Pictures();
  SplitterStage stage(kFormatOwn);
  ByteString recording = OwnRecording();
  uint32_t at = 0;
  for (size_t frames = 0; frames < 2 * pictures.size(); ++frames) {
    uint32_t used = 0;
    _MP_DATA_ in = {recording.data() + at, static_cast<uint32_t>(recording.size()) - at, &used};
    _MP_DATA_ out = {};
    ASSERT_EQ(stage.splitter->SplitData(&in, &out), MP_OK);
    // The next call starts behind the bytes just taken; at the end the sum must be the whole
    // recording.
    at += used;
    const bool sound = frames % 2 != 0;
    EXPECT_EQ(stage.splitter->PulledChannel(), sound ? kChannelAudio : kChannelVideo);
    EXPECT_EQ(out.data == nullptr, sound);
    if (!sound) {
      EXPECT_EQ(ByteString(out.data, out.data + out.length), pictures[frames / 2].data);
    }
  }
  EXPECT_EQ(at, recording.size());
  EXPECT_TRUE(stage.frames.empty());
}

TEST(Splitter, PreRecordingKeepsItsOrder) {
  // This callback fails the test if it is ever called: collecting data must not hand out a
  // recording by itself.
  const MP_PreRecordCB never = [](void*, const MP_RECORD_DATA_INFO*, void*, int) { ADD_FAILURE(); };
  const _MP_MEDIA_INFO_ info = {};
  SplitterStage stage(kFormatOwn);
  ISplitter& splitter = *stage.splitter;
  // A callback is refused until the flag is set, and the flag cannot be set without media
  // information. Even then a time of 0xFFFFFFFF is refused, while 400 is taken.
  EXPECT_EQ(splitter.RegisterPreRecordCallBack(never, nullptr, 0), MP_E_ORDER);
  EXPECT_EQ(splitter.SetPreRecordFlag(1, nullptr), MP_E_PARAMETER);
  EXPECT_EQ(splitter.SetPreRecordFlag(1, &info), MP_OK);
  EXPECT_EQ(splitter.RegisterPreRecordCallBack(never, nullptr, 0xFFFFFFFF), MP_E_ORDER);
  EXPECT_EQ(splitter.RegisterPreRecordCallBack(never, nullptr, 400), MP_OK);
  for (int i = 0; i < 10; ++i) stage.Push(OwnRecording());  // more than the list holds
  // Turning it off needs no media information. The stream must go on afterwards, and turning it on
  // again must work.
  EXPECT_EQ(splitter.SetPreRecordFlag(0, nullptr), MP_OK);
  stage.Push(OwnRecording());
  EXPECT_EQ(splitter.SetPreRecordFlag(1, &info), MP_OK);
}

TEST(RecordUnits, ListsTheUnitsOfAFrame) {
  const ByteString picture = Pictures()[0].data;  // parameter sets, settings of the encoder and a slice
  _H264_FRAME_INFO_ info = {};
  ASSERT_EQ(GetNaluInfo(0x1B, &info, picture.data(), static_cast<uint32_t>(picture.size())), MP_OK);
  ByteString types, joined;
  for (uint32_t i = 0; i < info.count; ++i) {
    const std::span<const uint8_t> unit(info.nalu[i].data, info.nalu[i].length);
    // A unit keeps its start code, of three bytes if the third is 1 and of four otherwise. The low
    // five bits of the byte behind it are the type.
    types.push_back(unit[unit[2] == 1 ? 3 : 4] & 31);
    joined.Add(unit);
  }
  EXPECT_EQ(types, (ByteString{7, 8, 6, 5}));
  // The units must cover the picture without a gap or an overlap.
  EXPECT_EQ(joined, picture);
  // Calls add to the list and do not start it anew: 4 units and 3 times 4 more would make 16, and
  // the count must stop at kMaxNalus.
  for (int i = 0; i < 3; ++i) GetNaluInfo(0x1B, &info, picture.data(), static_cast<uint32_t>(picture.size()));
  EXPECT_EQ(info.count, kMaxNalus);
  EXPECT_EQ(GetNaluInfo(0x90, &info, picture.data(), 100), MP_E_NOT_SUPPORTED);
}

}  // namespace
