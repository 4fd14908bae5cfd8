// Plays clips of every codec, of real sizes and bit rates, in every container and with every sound, as a file and
// pushed in chunks of random size, and compares pictures and sound with their judges'. Needs ffmpeg, x264 and Python.
//   matrix FOLDER [PART]      the clips are made in the folder and stay there; only those with PART in their name play
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <thread>
#include <utility>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Judge.h"
#include "tests/writers/PacketList.h"

namespace {

using writers::ByteString;

// The two pushed ways differ in the mode given to Zelvo_SetStreamOpenMode, 0 for kLive and 1 for
// kLikeFile, and only kLive also sets the display buffer.
enum class Way { kFile, kLive, kLikeFile };
// Indexed by the value of Way, so both lists must keep the same order.
const char* const kWayNames[] = {"file", "live stream", "stream like a file"};

// One line of clips.txt, whose fields main reads in order.
struct Clip {
  std::string video, sound, container;
  uint16_t video_codec;
  // codec is that of the sound. It and channels are read wide and narrowed in SoundFormat:
  // extraction into a uint8_t would take a single character, not a number.
  uint32_t width, height, codec, sample_rate, channels;

  std::string Name() const { return video + "-" + sound + "." + container; }
  bool IsMute() const { return sound == "mute"; }
  // WriteClip records these before they play. A mute clip is among them whatever its container.
  bool IsWrittenHere() const { return container == "ps" || container == "own" || IsMute(); }
  // A prefix before "mp4" is accepted here, whereas CanBePushed turns away only the exact name.
  bool IsIso() const { return container.ends_with("mp4") || container.ends_with("mov"); }
  bool CanBeOpened() const { return container != "ts" || (video_codec != kCodecHevc && video_codec != kCodecSvac); }
  // An index at the end comes too late.
  bool CanBePushed() const { return container != "avi" && container != "mp4"; }
  uint16_t SystemFormat() const { return IsIso() ? 5 : container == "ts" ? 3 : container == "ps" ? 2 : 1; }
  // Frames and samples per frame stay empty: the media header is made from this as it is, and
  // Recorded fills them in.
  Sound SoundFormat() const {
    return {{}, 0, static_cast<uint16_t>(codec), sample_rate, static_cast<uint8_t>(channels)};
  }
};

void Check(bool holds, const std::string& otherwise) {
  if (!holds) throw std::runtime_error(otherwise);
}

ByteString Recorded(const Clip& clip) {
  const Video video = clip.video_codec == kCodecPrivateH264
                          ? ReadPrivateVideo(clip.video)
                          : Video{writers::ReadElementaryStream(clip.video), clip.width, clip.height, clip.video_codec};
  if (clip.IsMute()) return Camera::Of(video, static_cast<Camera::Format>(clip.SystemFormat())).File();
  Sound sound = clip.SoundFormat();
  sound.frames = ReadSoundFrames(clip.sound);
  // The PCM has 2 bytes per sample and channel. With 409600 bytes of stereo that makes 102400
  // samples per channel, and with 100 frames 1024 samples in each.
  const size_t samples = std::filesystem::file_size(clip.sound + ".pcm") / 2 / clip.channels;
  sound.frame_samples = static_cast<uint32_t>(samples / sound.frames.size());
  return (clip.container == "own" ? WriteOwn : WriteProgram)(video, sound);
}

void WriteClip(const Clip& clip) {
  const ByteString bytes = Recorded(clip);
  std::ofstream(clip.Name(), std::ios::binary)
      .write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
}

struct ExpectedPcm {
  ByteString bytes;
  size_t unsure = 0;  // at its start: a frame that overlaps with one that was left out
};

// Sound of clips written here must come out whole. For the others the judge's PCM is cut at both
// ends as the .cut list says: of 10000 bytes with start 2048 and end 1000, 6952 remain, and
// CheckSound passes over the first 2048 of these.
ExpectedPcm ExpectedSoundOf(const Clip& clip, Way way) {
  if (clip.IsMute()) return {};
  if (clip.IsWrittenHere()) return {writers::ReadFile(clip.sound + ".pcm")};
  std::ifstream list(clip.Name() + ".cut");
  const SoundCut cut = ReadSoundCut(list, way != Way::kFile);
  const ByteString all = writers::ReadFile(clip.Name() + ".pcm");
  return {ByteString(all.data() + cut.start, all.data() + all.size() - cut.end), cut.start};
}

// The size has to match in full, the unsure start included; only the comparison of samples begins
// behind it.
void CheckSound(const ByteString& ours, const ExpectedPcm& expected) {
  constexpr int kRounding = 2;
  Check(ours.size() == expected.bytes.size(),
        std::to_string(ours.size()) + " bytes of sound, not " + std::to_string(expected.bytes.size()));
  for (size_t at = expected.unsure; at < ours.size(); at += 2) {
    int16_t a, b;
    std::memcpy(&a, &ours[at], 2);
    std::memcpy(&b, &expected.bytes[at], 2);
    // The condition stands outside Check so that the message isn't put together for every sample.
    if (std::abs(a - b) > kRounding) Check(false, "the sound differs at byte " + std::to_string(at));
  }
}

void CheckPictures(std::span<const uint32_t> ours, std::span<const uint32_t> expected) {
  // mismatch stops at the end of the shorter list, so it can't tell a missing tail; equal below
  // does. With 98 good pictures for 100 the message says that the first 98 are right.
  const auto same = std::ranges::mismatch(ours, expected).in1 - ours.begin();
  Check(std::ranges::equal(ours, expected), std::to_string(ours.size()) + " pictures for " +
                                                std::to_string(expected.size()) + ", the first " +
                                                std::to_string(same) + " are right");
}

// ends counts from the creation of the player: 1 after the first play, 2 after the seek back.
void CheckEnd(Player& player, int ends) {
  Check(player.WaitForEnd(ends), "end " + std::to_string(ends) + " doesn't come");
  // Long enough for the player to look at its source again.
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  Check(player.Ends() == ends, "the end is told more than once");
}

// Our pictures of Motion JPEG may be 1 off ffmpeg's. Once they have shown that, every play has to give just those.
void WriteJpegChecksums(const Clip& clip) {
  struct Judged {
    Pipe pictures;
    std::vector<uint32_t> checksums = {};
    bool is_near = true;
  } judged = {RunOn("ffmpeg -v error -nostdin " + JudgeOptions(clip.video).value() +
                        " -i \"$RECORDING\" -fps_mode passthrough -vf mergeplanes=0x000201:yuv420p -f rawvideo -",
                    clip.video)};
  // It captures nothing, so that it converts to a plain function pointer; its state comes through
  // user. Each call reads as many bytes from ffmpeg's pipe as our picture has, which keeps both in
  // step. Once is_near is false it stays so.
  const auto compare = [](int, char* data, int size, FRAME_INFO*, void* user, int) {
    Judged& by = *static_cast<Judged*>(user);
    const std::span ours(reinterpret_cast<const uint8_t*>(data), static_cast<size_t>(size));
    std::vector<uint8_t> theirs(ours.size());
    by.is_near &= std::fread(theirs.data(), theirs.size(), 1, by.pictures.get()) == 1 &&
                  std::ranges::equal(ours, theirs, [](int a, int b) { return std::abs(a - b) <= 1; });
    by.checksums.push_back(writers::SumOf(ours).checksum);
  };
  // Declared after judged and so destroyed before it, since the callback holds a pointer to
  // judged.
  Player player;
  Check(Zelvo_OpenFile(player.Port(), clip.Name().c_str()), "doesn't open");
  player.Collect(1, false);
  Check(Zelvo_SetDecCallBackMend(player.Port(), compare, &judged) && Zelvo_Play(player.Port(), nullptr),
        "doesn't play");
  CheckEnd(player, 1);
  // Anything left in the pipe means that ffmpeg has more pictures than we gave.
  Check(judged.is_near && std::fgetc(judged.pictures.get()) == EOF, clip.video + " is not as ffmpeg has it");
  std::ofstream sums(clip.video + ".sums");
  for (const uint32_t checksum : judged.checksums) sums << std::hex << checksum << '\n';
}

// Without a decode callback the pictures take a shorter way. The steady clock leaves none of them out.
void CheckShown(const Clip& clip, const std::vector<Picture>& decoded) {
  Player player;
  Check(Zelvo_OpenFile(player.Port(), clip.Name().c_str()) && Zelvo_SetDisplayMode(player.Port(), 0), "doesn't open");
  player.Watch();
  Check(Zelvo_Play(player.Port(), nullptr), "doesn't play");
  CheckEnd(player, 1);
  // A picture too few or too many fails as well, because equal compares the lengths too.
  Check(std::ranges::equal(player.TakeShown(), decoded, {}, &Shown::planes, &Picture::planes), "shows other pictures");
}

void Play(const Clip& clip, Way way, unsigned seed) {
  Player player;
  const int port = player.Port();
  if (way == Way::kFile) {
    Check(player.OpenIndexed(clip.Name().c_str()), "doesn't open");
  } else {
    const ByteString header = HeaderFor(clip.SystemFormat(), clip.SoundFormat(), clip.video_codec);
    Zelvo_SetStreamOpenMode(port, way == Way::kLive ? 0 : 1);
    Check(Zelvo_OpenStream(port, header.data(), kMediaHeaderSize, 1 << 20), "doesn't open");
    if (way == Way::kLive) Zelvo_SetDisplayBuf(port, 1);
  }
  // Collecting has to be set up before play starts, or the first pictures could be missed.
  player.Collect(3, false);
  Check((clip.IsMute() || Zelvo_PlaySoundShare(port)) && Zelvo_Play(port, nullptr), "doesn't play");
  if (way != Way::kFile) player.Push(writers::ReadFile(clip.Name()), seed);
  CheckEnd(player, 1);
  const std::vector<uint32_t> expected = ReadChecksums(clip.video + ".sums");
  CheckPictures(player.Checksums(), expected);
  CheckSound(player.Sound(), ExpectedSoundOf(clip, way));
  if (way != Way::kFile) return;
  if (clip.container == "mp4") CheckShown(clip, player.Pictures());

  // About 30 of 100 pictures should follow; 20 to 50 are accepted below.
  Check(Zelvo_SetPlayPos(port, 0.7f), "doesn't seek back");
  CheckEnd(player, 2);
  const std::vector<uint32_t> all = player.Checksums();
  // Checksums goes on growing over both plays, so those of the first are skipped.
  const auto again = std::span(all).subspan(expected.size());
  Check(again.size() >= expected.size() / 5 && again.size() <= expected.size() / 2,
        std::to_string(again.size()) + " pictures after the seek back");
  // Wherever the seek landed, the rest must be exactly the tail of the film. The check of the
  // count above also keeps last within expected.
  CheckPictures(again, std::span(expected).last(again.size()));
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc < 2) {
    std::fprintf(stderr, "usage: matrix FOLDER [PART]\n");
    return 2;
  }
  std::filesystem::create_directories(argv[1]);
  // All names from here on are relative to the folder.
  std::filesystem::current_path(argv[1]);
  if (std::system("sh '" MAKE_CLIPS "' .") != 0) return 2;

  std::vector<std::pair<Clip, Way>> plays;
  std::string last_video;
  std::ifstream list("clips.txt");
  for (Clip c; list >> c.video >> c.sound >> c.container >> c.video_codec >> c.width >> c.height >> c.codec >>
               c.sample_rate >> c.channels;) {
    if (argc > 2 && c.Name().find(argv[2]) == std::string::npos) continue;
    if (c.IsWrittenHere()) WriteClip(c);
    // The sums belong to the video, so consecutive clips that share it write them once. This needs
    // the clip's file, hence after WriteClip, and comes before any play reads the sums.
    if (c.video_codec == kCodecMjpeg && c.video != std::exchange(last_video, c.video)) WriteJpegChecksums(c);
    for (const Way way : {Way::kFile, Way::kLive, Way::kLikeFile}) {
      if (way == Way::kFile ? c.CanBeOpened() : c.CanBePushed()) plays.emplace_back(c, way);
    }
  }

  // Side by side, since most of them keep their clock.
  std::atomic<unsigned> next = 0;
  std::atomic<int> wrong = 0;
  const auto work = [&] {
    // The atomic increment gives each play to one thread. The index is also the seed of the chunk
    // sizes, so another PART may cut the same clip differently.
    for (unsigned i; (i = next++) < plays.size();) {
      const auto& [clip, way] = plays[i];
      try {
        Play(clip, way, i);
      } catch (const std::exception& failure) {
        std::printf("%s, %s: %s\n", clip.Name().c_str(), kWayNames[static_cast<int>(way)], failure.what());
        ++wrong;
      }
    }
  };
  // hardware_concurrency may return 0; at least four workers start even then, and 16 with 8
  // processors.
  std::vector<std::thread> workers(std::max(4u, 2 * std::thread::hardware_concurrency()));
  for (std::thread& worker : workers) worker = std::thread(work);
  for (std::thread& worker : workers) worker.join();
  std::printf("%zu plays, %d wrong\n", plays.size(), wrong.load());
  // No plays at all is a failure too, so a PART that matches nothing doesn't pass.
  return plays.empty() || wrong > 0;
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
