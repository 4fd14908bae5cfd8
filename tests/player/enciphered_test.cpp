// What recorders encipher, pictures of every codec and sound, comes out as it went in.
#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Clips.h"
#include "tests/writers/Cipher.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using writers::ByteString;
using writers::Encryption;
using enum Clip::Container;

constexpr Encryption kEncryptions[] = {writers::kThreeRounds, writers::kTenRounds};

// Works on its own copy of the video and gives it back with each frame enciphered in place. The
// container must be the one StreamOf is later given, since it decides what stays clear.
Video Enciphered(Video video, Clip::Container container, Encryption encryption) {
  constexpr size_t kBlockHeader = 20;
  video.encryption = encryption;
  // The own format leaves JPEG clear, whatever its blocks say.
  if (container == kOwn && video.codec == kCodecMjpeg) return video;
  // Start codes are lengthened before enciphering, while they can still be found by their clear
  // bytes; EncipherPicture then gets a span and so can't make a frame longer.
  for (writers::ElementaryFrame& frame : video.frames) {
    // It knows start codes of four bytes only.
    for (size_t at = 1; container == kOwn && video.codec == kCodecH264 && at + 3 < frame.data.size(); ++at) {
      // Taken anew in each round, because an insertion invalidates iterators. The search begins at
      // 1 as the byte before is read too.
      const auto code = frame.data.begin() + static_cast<ptrdiff_t>(at);
      // 65 00 00 01 41 becomes 65 00 00 00 01 41. In the next round the byte before the code is 0,
      // so nothing is added twice.
      if (code[-1] != 0 && code[0] == 0 && code[1] == 0 && code[2] == 1) frame.data.insert(code, 0);
    }
    const size_t clear = container == kOwn && video.codec == kCodecPrivateH264 ? kBlockHeader : 0;
    writers::EncipherPicture(video.codec, std::span(frame.data).subspan(clear), encryption);
  }
  return video;
}

// Plays a stream, which begins with its media header, to its end.
void Play(Player& player, const std::vector<ByteString>& pieces, bool with_sound) {
  const int port = player.Port();
  // The header goes in twice: here to open the stream, and again at the front of the first piece.
  // So pieces[0] must hold at least kMediaHeaderSize bytes.
  ASSERT_TRUE(Zelvo_OpenStream(port, pieces[0].data(), kMediaHeaderSize, 1 << 20));
  ASSERT_TRUE(Zelvo_SetSecretKey(port, 1, writers::kKey, 128));
  ASSERT_TRUE(Zelvo_SetDisplayBuf(port, 1));
  player.Collect(3, false);
  ASSERT_TRUE(!with_sound || Zelvo_PlaySoundShare(port));
  ASSERT_TRUE(Zelvo_Play(port, nullptr));
  for (const ByteString& piece : pieces) {
    ASSERT_TRUE(Zelvo_InputData(port, piece.data(), static_cast<unsigned>(piece.size())));
  }
  // No data with this size tells the player that the stream is over, without which WaitForEnd
  // would have no end to wait for.
  ASSERT_TRUE(Zelvo_InputData(port, nullptr, 0xFFFFFFFF));
  ASSERT_TRUE(player.WaitForEnd());
}

// The first piece always begins with the media header, as Play needs. The own format comes as a
// single piece, the others as a header followed by the camera's pieces.
std::vector<ByteString> StreamOf(const Video& video, Clip::Container container) {
  if (container == kOwn) return {Record(".own", video)};
  const Camera camera = Camera::Of(video, container == kRtp       ? Camera::kRtp
                                          : container == kProgram ? Camera::kProgram
                                                                  : Camera::kTransport);
  std::vector<ByteString> pieces = camera.Pieces();
  pieces.insert(pieces.begin(), camera.Header());
  return pieces;
}

// MPEG-2 and SVAC stay clear, but are marked like the others.
TEST(Enciphered, StreamsOfEveryCodecGiveEveryPicture) {
  for (const Clip& clip : Clips()) {
    for (const Clip::Container container : {kOwn, kProgram, kPushedTransport, kRtp}) {
      // The containers of a clip are a bit mask.
      if (!(clip.containers & container) || (clip.codec == kCodecSvac && container == kRtp)) continue;
      for (const Encryption encryption : kEncryptions) {
        SCOPED_TRACE(testing::Message() << clip.name << " in " << container << ", encryption " << encryption);
        Player player;
        Play(player, StreamOf(Enciphered(clip.Read(), container, encryption), container), false);
        EXPECT_EQ(player.Checksums(), clip.Pictures());
      }
    }
  }
}

// The index is made without the key; that of a transport stream can't be.
TEST(Enciphered, FilesOfEveryCodecAreSought) {
  for (const Clip& clip : Clips()) {
    for (const Clip::Container container : {kOwn, kProgram}) {
      if (!(clip.containers & container)) continue;
      for (const Encryption encryption : kEncryptions) {
        SCOPED_TRACE(testing::Message() << clip.name << " in " << container << ", encryption " << encryption);
        ByteString bytes;
        for (const ByteString& piece : StreamOf(Enciphered(clip.Read(), container, encryption), container)) {
          bytes.Add(piece);
        }
        const writers::TemporaryFile file(bytes);
        const std::vector<uint32_t> expected = clip.Pictures();
        Player player;
        const int port = player.Port();
        ASSERT_TRUE(player.OpenIndexed(file.Path()));
        ASSERT_TRUE(Zelvo_SetSecretKey(port, 1, writers::kKey, 128));
        EXPECT_EQ(Zelvo_GetFileTotalFrames(port), std::ssize(expected));
        player.Watch();
        ASSERT_TRUE(Zelvo_Play(port, nullptr));
        ASSERT_TRUE(WaitFor([&] { return !player.TakeShown().empty(); }));
        ASSERT_TRUE(Zelvo_Pause(port, 1));
        // Jumps near the end, then back, then forward: of 10 pictures, 8, 1 and 5. A clip needs at
        // least two, or the unsigned subtraction wraps.
        for (const size_t picture : {expected.size() - 2, size_t{1}, expected.size() / 2}) {
          EXPECT_TRUE(Zelvo_SetCurrentFrameNum(port, static_cast<unsigned>(picture)));
          const std::vector<Shown> shown = player.TakeShown();
          // Pictures that came on screen before the pause took hold may still be in the list, so
          // only the last one counts.
          EXPECT_EQ(shown.empty() ? 0 : shown.back().checksum, expected[picture]) << picture;
        }
      }
    }
  }
}

// No encryption: clear.
std::vector<ByteString> WithSound(Video video, Sound sound, Clip::Container container, Encryption encryption) {
  // The ADTS header of 7 bytes stays clear in files and is dropped for RTP.
  const size_t adts = sound.codec == kCodecAac ? 7 : 0;
  if (encryption) video = Enciphered(video, container, encryption);
  for (ByteString& frame : sound.frames) {
    const size_t length = frame.size() - adts;
    // With three rounds, RTP has only the first 16 bytes of a longer frame enciphered: of 328
    // bytes, 312 stay clear.
    const bool head_only = container == kRtp && encryption == writers::kThreeRounds && length > 16;
    if (encryption) writers::Encipher({&frame[adts], head_only ? 16 : length}, encryption);
  }
  if (container == kOwn) return {WriteOwn(video, sound)};
  if (container == kProgram) return {HeaderFor(kFormatProgramStream, sound, video.codec), WriteProgram(video, sound)};

  std::vector<ByteString> pieces = StreamOf(video, kRtp);
  // The header from StreamOf was made for the video alone; this one tells of the sound as well.
  pieces[0] = HeaderFor(kFormatRtp, sound, video.codec);
  writers::RtpWriter writer;
  uint32_t time = 0;
  for (const ByteString& frame : sound.frames) {
    // The exchange gives the time before the step, so AAC packets are stamped 0, 1024, 2048 and so
    // on.
    writers::RtpPacket packet{adts ? 104u : 8u, std::exchange(time, time + sound.frame_samples), true, {}};
    // The length of the AU headers, 16 bits, then one such header: the size in its upper 13 bits,
    // and an index of 0. 100 bytes give 100 << 3 = 800. Both fields stay clear, as the frame was
    // enciphered before.
    if (adts) packet.payload.Big(16, 2).Big((frame.size() - adts) << 3, 2);
    packet.payload.Add(std::span(frame).subspan(adts));
    if (encryption) Camera::MarkEnciphered(encryption, &packet);
    writer.Add(packet);
  }
  for (const ByteString& packet : PacketsOf(writer.Bytes())) pieces.push_back(packet);
  return pieces;
}

TEST(Enciphered, SoundIsThatOfTheClearStream) {
  const auto tone = [](const std::string& name) {
    std::vector<ByteString> frames = ReadSoundFrames(TEST_DATA_DIR "/player/" + name);
    frames.resize(10);
    return frames;
  };
  const Sound aac = {tone("tone.aac"), 1024, kCodecAac, 16000};
  const Sound mpeg = {tone("tone.mp2"), 1152, 0x2000, 16000};
  // Its frames end in less than a block.
  Sound g711 = {std::vector<ByteString>(10), 328, kCodecG711A};
  // Filled before the cases below, which hold references to the sounds and not copies.
  for (size_t i = 0; i < 10 * 328; ++i) g711.frames[i / 328].Big(i * 7, 1);
  const std::pair<const Sound&, Clip::Container> cases[] = {
      {g711, kOwn}, {mpeg, kOwn}, {g711, kProgram}, {aac, kProgram}, {mpeg, kProgram}, {g711, kRtp}, {aac, kRtp}};
  const Video video = Clip{"plain.m4v", kCodecMpeg4, 0}.Read();
  for (const auto& [sound, container] : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << sound.codec << " in " << container);
    Player clear;
    Play(clear, WithSound(video, sound, container, {}), true);
    // Two bytes a sample: ten G.711 frames give 10 * 328 * 2 = 6560. Without this check, two
    // silent players would pass as equal.
    ASSERT_EQ(clear.Sound().size(), sound.frames.size() * sound.frame_samples * 2);
    for (const Encryption encryption : kEncryptions) {
      Player player;
      Play(player, WithSound(video, sound, container, encryption), true);
      EXPECT_TRUE(player.Sound() == clear.Sound()) << "encryption " << encryption;
    }
  }
}

}  // namespace
