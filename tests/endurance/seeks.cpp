// seeks FILE...: seeks, steps and reverse play in recordings of any size, judged by ffmpeg. A bare stream NAME.264,
// .265, .m2v, .m4v, .mjpeg or .svac with its list of frames beside it (see seek_clips.sh) is recorded as program stream
// and, but for H.265 and SVAC, in the own format. So is NAME.rec of the private H.264 profile, also as transport
// stream; its judge is the standard twin NAME.264. That of SVAC is its writer, and its name begins with its size.

#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <span>
#include <stdexcept>
#include <string>
#include <thread>
#include <tuple>
#include <vector>

#include "common/MediaTypes.h"
#include "tests/player/Camera.h"
#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/support/Judge.h"
#include "tests/writers/PacketList.h"
#include "tests/writers/TemporaryFile.h"

namespace {

constexpr int kPositions = 40;
constexpr int kSteps = 20;
constexpr std::chrono::seconds kPatience(5);
// A search decodes a few frames beyond its group, and processor times are noisy.
constexpr int kFramesBeyond = 4;
constexpr double kNoise = 1.4;

// What the judge finds in a file, in the order of display.
struct Judged {
  struct Frame {
    // Of H.264 two: a picture that nothing refers to may be deblocked or not.
    std::vector<uint32_t> checksums;
    double ms;
    unsigned number;
  };
  std::vector<Frame> frames;
  uint32_t width = 0;
  uint32_t height = 0;
  int longest_group = 0;
};

// 0 for a file that has a container.
uint16_t CodecOfBare(const std::string& path) {
  const std::pair<const char*, uint16_t> kCodecs[] = {{".264", kCodecH264},    {".265", kCodecHevc},
                                                      {".m2v", kCodecMpeg2},   {".m4v", kCodecMpeg4},
                                                      {".mjpeg", kCodecMjpeg}, {".svac", kCodecSvac}};
  for (const auto& [suffix, codec] : kCodecs) {
    if (path.ends_with(suffix)) return codec;
  }
  return 0;
}

// Number and time of an AVI file's frames, which its pictures take in their own order. It counts the empty chunks too.
// An MPEG-4 picture that comes again without being coded is shown in the place of the repetition.
std::vector<std::pair<unsigned, double>> Chunks(const std::string& path) {
  constexpr unsigned kLongestNotCoded = 8;
  const Pipe list = RunOn(
      "ffprobe -v error -select_streams v:0 -of csv=p=0 -show_entries packet=dts,dts_time,size \"$RECORDING\"", path);
  std::vector<std::pair<unsigned, double>> chunks;
  unsigned size = 0;
  for (std::pair<unsigned, double> chunk;
       std::fscanf(list.get(), "%u,%lf,%u", &chunk.first, &chunk.second, &size) == 3;) {
    if (size <= kLongestNotCoded && !chunks.empty()) chunks.pop_back();
    chunks.push_back(chunk);
  }
  return chunks;
}

unsigned FramesBeforeKey(const std::string& path) {
  const Pipe flags =
      RunOn("ffprobe -v error -select_streams v:0 -of csv=p=0 -show_entries packet=flags \"$RECORDING\"", path);
  unsigned frames = 0;
  for (char line[16]; std::fgets(line, sizeof line, flags.get()) && line[0] != 'K';) ++frames;
  return frames;
}

Judged JudgeByWriter(const std::string& path) {
  Judged judged;
  if (std::sscanf(std::filesystem::path(path).filename().c_str(), "%ux%u", &judged.width, &judged.height) != 2) {
    throw std::runtime_error("no size in its name");
  }
  const std::vector<uint32_t> checksums = ReadChecksums(path + ".sums");
  int group = 0;
  for (const writers::ElementaryFrame& frame : writers::ReadElementaryStream(path)) {
    judged.frames.push_back({{checksums.at(frame.place)}, 40.0 * frame.place, frame.place});
    group = frame.type == 'I' ? 1 : group + 1;
    judged.longest_group = std::max(judged.longest_group, group);
  }
  return judged;
}

void AddChecksums(const std::string& path, const std::string& options, Judged& judged) {
  const Pipe pictures = RunOn("ffmpeg -v error -nostdin -noautorotate " + options +
                                  " -i \"$RECORDING\" -an -fps_mode passthrough "
                                  "-vf mergeplanes=0x000201:yuv420p -f rawvideo -",
                              path);
  std::vector<uint8_t> planes(size_t{judged.width} * judged.height * 3 / 2);
  for (Judged::Frame& frame : judged.frames) {
    if (std::fread(planes.data(), planes.size(), 1, pictures.get()) != 1) throw std::runtime_error("ffmpeg ends early");
    frame.checksums.push_back(writers::SumOf(planes).checksum);
  }
}

Judged Judge(const std::string& path) {
  if (CodecOfBare(path) == kCodecSvac) return JudgeByWriter(path);
  Judged judged;
  const bool iso = path.ends_with(".mp4") || path.ends_with(".mov");
  // Without "strict" H.264 pictures that come later than it expects are lost.
  const std::string all_frames = std::string("-strict 1 ") + (iso ? "-ignore_editlist 1 " : "");
  const Pipe list = RunOn("ffprobe -v error " + all_frames +
                              "-select_streams v:0 -of csv=p=0 "
                              "-show_entries frame=key_frame,pts_time,best_effort_timestamp_time,width,height "
                              "\"$RECORDING\" | sed 's,N/A,nan,g'",
                          path);
  const bool avi = path.ends_with(".avi");
  const auto chunks = avi ? Chunks(path) : std::vector<std::pair<unsigned, double>>();
  // MP4 numbers those too that come before the first key frame, and aren't shown.
  const unsigned first = iso ? FramesBeforeKey(path) : 0;
  std::vector<double> times;
  int group = 0;
  for (char line[256]; std::fgets(line, sizeof line, list.get());) {
    int key;
    double seconds, guessed;
    if (std::sscanf(line, "%d,%lf,%lf,%u,%u", &key, &seconds, &guessed, &judged.width, &judged.height) != 5) continue;
    if (std::isnan(seconds)) seconds = std::fmax(guessed, 0);
    const auto place = static_cast<unsigned>(judged.frames.size());
    unsigned number = first + place;
    if (avi) std::tie(number, seconds) = chunks.at(place);
    times.push_back(CodecOfBare(path) ? 40.0 * place : 1000 * seconds);
    judged.frames.push_back({{}, 0, number});
    group = key ? 1 : group + 1;
    judged.longest_group = std::max(judged.longest_group, group);
  }
  if (judged.frames.size() < 3) throw std::runtime_error("too few pictures");
  // Stamps may have been given in the order of decoding.
  std::ranges::sort(times);
  for (size_t i = 0; i < times.size(); ++i) judged.frames[i].ms = times[i] - times[0];
  const std::string options = JudgeOptions(path).value();
  AddChecksums(path, all_frames + options, judged);
  if (options.find("noref") != std::string::npos) AddChecksums(path, all_frames, judged);
  return judged;
}

double ProcessorMs() {
  return 1000.0 * static_cast<double>(std::clock()) / CLOCKS_PER_SEC;
}

class Trial {
 public:
  Trial(const std::string& name, const char* path, const Judged& judged)
      : name_(name),
        path_(path),
        judged_(judged),
        last_(static_cast<int>(judged.frames.size()) - 1),
        steps_(std::min(kSteps, last_ - 1)) {}

  bool Passes() {
    SeekAtOnce();
    PlayThrough();
    SeekPaused();
    SeekPlaying();
    for (const bool playing : {false, true}) Step(playing);
    LookCloser(true);
    TurnRound();
    PlayBackwards();
    LookCloser(false);
    const double groups = dearest_ / group_ms_;
    if (groups > kNoise * (judged_.longest_group + kFramesBeyond) / judged_.longest_group)
      Fault("a search costs more than its group");
    std::printf("%s: %d faults; group of %d: %.0f ms, dearest search %.2f of that; reverse play shows %d of %d\n",
                name_.c_str(), faults_, judged_.longest_group, group_ms_, groups, shown_backwards_, last_);
    return faults_ == 0;
  }

 private:
  enum By { kNumber, kTime, kRatio };
  static constexpr const char* kBy[] = {"number", "time", "ratio"};

  int Port() const { return player_->Port(); }
  const Judged::Frame& FrameOf(int picture) const { return judged_.frames[static_cast<size_t>(picture)]; }
  int Random(int most) { return std::uniform_int_distribution(0, most)(random_); }

  void Fault(const std::string& what, const std::vector<int>& shown = {}) {
    constexpr int kMostTold = 8;
    if (++faults_ > kMostTold) return;
    std::printf("  %s: %s;", name_.c_str(), what.c_str());
    for (const int picture : shown) std::printf(" %d", picture);
    std::puts("");
  }

  // The steady clock leaves no picture out, also on a busy machine.
  void Open(bool with_index = true) {
    player_ = std::make_unique<Player>();
    // An AVI file announces its index before it has it.
    FRAME_POS key;
    const auto has_index = [&] { return Zelvo_GetKeyFramePos(Port(), 0, 1, &key) == 1; };
    if (with_index ? !player_->OpenIndexed(path_) || !WaitFor(has_index) : !Zelvo_OpenFile(Port(), path_)) {
      throw std::runtime_error("doesn't open");
    }
    Zelvo_SetDisplayMode(Port(), 0);
    player_->Watch();
    Zelvo_PlaySoundShare(Port());
    Zelvo_Play(Port(), nullptr);
  }

  // Beyond this speed large pictures are left out.
  void Hurry() {
    for (int i = 0; i < 2; ++i) Zelvo_Fast(Port());
  }

  // -1 for one that isn't in the file. Of equal pictures the time tells.
  std::vector<int> TakeShown() {
    std::vector<int> pictures;
    for (const Shown& shown : player_->TakeShown()) {
      const auto off = [&](int picture) { return std::abs(FrameOf(picture).ms - shown.time); };
      int best = -1;
      for (int picture = 0; picture <= last_; ++picture) {
        const auto& checksums = FrameOf(picture).checksums;
        if (std::ranges::find(checksums, shown.checksum) != checksums.end() && (best < 0 || off(picture) < off(best)))
          best = picture;
      }
      pictures.push_back(best);
    }
    return pictures;
  }

  void ExpectOnScreen(const std::string& what, bool done, int picture) {
    const std::vector<int> shown = TakeShown();
    if (!done || shown.empty() || shown.back() != picture) {
      Fault(what + (done ? " to " : " refused, to ") + std::to_string(picture), shown);
    } else if (Zelvo_GetCurrentFrameNum(Port()) != static_cast<int>(FrameOf(picture).number)) {
      Fault(what + " to " + std::to_string(picture) + " tells another number", {Zelvo_GetCurrentFrameNum(Port())});
    }
  }

  // Pictures of the old place may come first.
  void ExpectPlayFrom(const std::string& what, int picture, int count) {
    const int end = std::min(picture + count, last_);
    std::vector<int> expected;
    for (int next = picture; next <= end; ++next) expected.push_back(next);
    std::vector<int> shown;
    const auto has_come = [&] {
      for (const int next : TakeShown()) shown.push_back(next);
      return !std::ranges::search(shown, expected).empty();
    };
    if (!WaitFor(has_come, kPatience)) {
      shown.resize(std::min<size_t>(shown.size(), kSteps));
      Fault(what + " doesn't play on from " + std::to_string(picture), shown);
    }
  }

  // Time and ratio lie in the midst of those that mean the picture: containers round.
  bool Seek(By by, int picture) {
    const Judged::Frame& frame = FrameOf(picture);
    if (by == kNumber) return Zelvo_SetCurrentFrameNum(Port(), frame.number);
    if (by == kRatio) {
      const double ratio = (frame.number + 0.5) / FrameOf(last_).number;
      return Zelvo_SetPlayPos(Port(), static_cast<float>(std::min(ratio, 1.0)));
    }
    if (picture == last_) return Zelvo_SetPlayedTimeEx(Port(), last_time_);
    return Zelvo_SetPlayedTimeEx(Port(), static_cast<unsigned>((frame.ms + FrameOf(picture + 1).ms) / 2));
  }

  // What seems dearer than all before is tried again: the machine may have been busy.
  bool Timed(
      const std::function<bool()>& search, const std::function<void()>& undo = [] {}) {
    double cost = INFINITY;
    bool done = true;
    for (int i = 0; i < 3 && done && cost > dearest_; ++i) {
      if (i > 0) undo();
      const double before = ProcessorMs();
      done = search();
      cost = std::min(cost, ProcessorMs() - before);
    }
    dearest_ = std::max(dearest_, cost);
    return done;
  }

  // As an application does that goes on where its user left off.
  void SeekAtOnce() {
    for (const By by : {kNumber, kTime, kRatio}) {
      const int picture = Random(last_ - 1);
      Open();
      Seek(by, picture);
      ExpectPlayFrom(std::string("first seek by ") + kBy[by], picture, 3);
    }
  }

  void PlayThrough() {
    const double before = ProcessorMs();
    Open();
    Hurry();
    if (!WaitFor([&] { return player_->Ends() > 0; }, std::chrono::hours(1))) throw std::runtime_error("doesn't end");
    group_ms_ = (ProcessorMs() - before) / (last_ + 1) * judged_.longest_group;
    last_time_ = static_cast<unsigned>(Zelvo_GetPlayedTimeEx(Port()));
    ExpectPlayFrom("play", 0, last_);
    Zelvo_SpeedNormal(Port());
  }

  void SeekPaused() {
    Zelvo_Pause(Port(), 1);
    for (int i = 0; i < kPositions; ++i) {
      for (const By by : {kNumber, kTime, kRatio}) {
        const int picture = i == 0 ? last_ : i == 1 ? 0 : Random(last_);
        ExpectOnScreen(std::string("seek by ") + kBy[by], Timed([&] { return Seek(by, picture); }), picture);
        if (by != kNumber) continue;
        const auto time = static_cast<unsigned>(Zelvo_GetPlayedTimeEx(Port()));
        ExpectOnScreen("seek by its own time", Zelvo_SetPlayedTimeEx(Port(), time), picture);
      }
    }
  }

  void SeekPlaying() {
    Zelvo_Play(Port(), nullptr);
    Hurry();
    for (int i = 0; i < kPositions; ++i) {
      const auto by = static_cast<By>(i % 3);
      const int picture = Random(last_);
      TakeShown();
      Seek(by, picture);
      ExpectPlayFrom(std::string("seek in play by ") + kBy[by], picture, 5);
    }
  }

  // Across a key frame, where the file has groups of the same length.
  void Step(bool playing) {
    Zelvo_Play(Port(), nullptr);
    if (!playing) Zelvo_Pause(Port(), 1);
    Seek(kNumber, std::clamp(judged_.longest_group - steps_ / 2, 0, last_ - steps_ - 1));
    Zelvo_OneByOne(Port());
    const std::vector<int> shown = TakeShown();
    if (shown.empty() || shown.back() < 0) return Fault("no first step", shown);
    const int from = shown.back();
    const int to = std::min(from + steps_, last_);
    for (int picture = from + 1; picture <= to; ++picture) ExpectOnScreen("step", Zelvo_OneByOne(Port()), picture);
    for (int picture = to - 1; picture >= from; --picture) {
      const bool done = Timed([&] { return Zelvo_OneByOneBack(Port()); }, [&] { Seek(kNumber, picture + 1); });
      ExpectOnScreen("step back", done, picture);
    }
    Zelvo_Play(Port(), nullptr);
    ExpectPlayFrom("play after steps", from + 1, 5);
  }

  // Whatever fast play has left out or read ahead.
  void LookCloser(bool with_index) {
    // AVI numbers frames as they come: a picture has its own number only beside those that it follows in the file.
    const bool needs_all = std::string_view(path_).ends_with(".avi");
    for (int i = 0; i < 8; ++i) {
      if (!with_index) Open(false);
      if (needs_all) Zelvo_SetDecodeFrameType(Port(), ZELVO_DECODE_ALL_AT_ANY_SPEED);
      Zelvo_Play(Port(), nullptr);
      if (with_index) Seek(kNumber, Random(last_ / 2));
      for (int speed = 1; speed < 16; speed *= 2) Zelvo_Fast(Port());
      std::vector<int> shown;
      const auto has_come = [&] {
        for (const int picture : TakeShown()) shown.push_back(picture);
        return !shown.empty();
      };
      WaitFor(has_come, kPatience);
      std::this_thread::sleep_for(std::chrono::milliseconds(Random(60)));
      Zelvo_Pause(Port(), 1);
      Zelvo_RefreshPlay(Port());  // behind a picture that is on its way to the screen
      if (!has_come() || shown.back() < 0) return Fault("no fast play", shown);
      int next = shown.back() + 1;
      if (next > last_) continue;
      if (i % 2 && with_index) ExpectOnScreen("step behind fast play", Zelvo_OneByOne(Port()), next++);
      Zelvo_SpeedNormal(Port());
      ExpectPlayFrom("play behind fast play", next, 3);
    }
  }

  // The renderer has room for so many pictures of a group; of longer groups it shows every second, fourth...
  int LongestLeap() const {
    const uint32_t samples = judged_.width * judged_.height;
    const int room = samples <= 352 * 288 ? 400 : samples < 1280 * 960 ? 100 : 25;
    int leap = 1;
    while (leap * room < judged_.longest_group) leap *= 2;
    return leap == 1 ? 1 : 2 * leap;
  }

  void ExpectFalling(const std::string& what, int from, const std::vector<int>& shown) {
    for (const int picture : shown) {
      if (picture < 0 || picture >= from || from - picture > LongestLeap()) Fault(what, {from, picture});
      from = picture;
    }
  }

  // Backwards from anywhere, also after a seek in reverse play; step by step, and forward again.
  void TurnRound() {
    for (int i = 0; i < 8; ++i) {
      const int near_key = judged_.longest_group - i;
      const int from = std::clamp(i < 4 ? near_key : Random(last_), steps_, last_);
      Zelvo_Pause(Port(), 1);
      if (i % 3 == 2) Zelvo_ReversePlay(Port());
      Seek(kNumber, from);
      Zelvo_ReversePlay(Port());
      for (int step = 0; step < 2; ++step) Zelvo_OneByOne(Port());
      std::vector<int> shown = TakeShown();
      shown.erase(shown.begin(), std::find(shown.rbegin(), shown.rend(), from).base());
      if (shown.size() < 2) return Fault("no steps in reverse play from " + std::to_string(from), shown);
      ExpectFalling("steps in reverse play", from, shown);
      const int picture = shown.back() + i % 2;
      if (i % 2) ExpectOnScreen("step back in reverse play", Zelvo_OneByOneBack(Port()), picture);
      Zelvo_Play(Port(), nullptr);
      ExpectPlayFrom("play after reverse play", picture, 5);
    }
  }

  void PlayBackwards() {
    Zelvo_Pause(Port(), 1);
    Seek(kNumber, last_);
    TakeShown();
    Zelvo_ReversePlay(Port());
    const int ends = player_->Ends();
    Hurry();
    WaitFor([&] { return player_->Ends() > ends; }, kPatience + std::chrono::milliseconds(200) * last_);
    const std::vector<int> shown = TakeShown();
    shown_backwards_ = static_cast<int>(shown.size());
    ExpectFalling("reverse play", last_, shown);
    if (shown.empty() || shown.back() != 0 || player_->Ends() == ends) Fault("reverse play doesn't reach the start");
  }

  const std::string name_;
  const char* const path_;
  const Judged& judged_;
  const int last_;
  const int steps_;
  std::unique_ptr<Player> player_;
  std::mt19937 random_;
  unsigned last_time_ = 0;
  int faults_ = 0;
  int shown_backwards_ = 0;
  double group_ms_ = 0;
  double dearest_ = 0;
};

writers::ByteString Recorded(const std::string& path, const std::string& suffix, const Judged& judged) {
  const Video video = path.ends_with(".rec")
                          ? ReadPrivateVideo(path)
                          : Video{writers::ReadElementaryStream(path), judged.width, judged.height, CodecOfBare(path)};
  if (suffix == ".own" || video.codec == kCodecH264) return Record(suffix, video);
  return Camera::Of(video, suffix == ".ts" ? Camera::kTransport : Camera::kProgram).File();
}

// suffix: the format in which a raw stream is recorded; empty for other files.
bool Passes(const std::string& path, const std::string& suffix) try {
  const Judged judged = Judge(path.ends_with(".rec") ? path.substr(0, path.size() - 3) + "264" : path);
  if (suffix.empty()) return Trial(path, path.c_str(), judged).Passes();
  const writers::TemporaryFile file(Recorded(path, suffix, judged));
  return Trial(path + suffix, file.Path(), judged).Passes();
} catch (const std::exception& failure) {
  std::printf("%s%s: %s\n", path.c_str(), suffix.c_str(), failure.what());
  return false;
}

// Trials side by side, each in a process of its own, whose processor time is then its alone.
class Trials {
 public:
  void Start(const std::string& path, const std::string& suffix) {
    if (running_.size() >= std::max(std::thread::hardware_concurrency(), 1u)) WaitForOne();
    const pid_t child = fork();
    if (child < 0) throw std::runtime_error("can't start a trial");
    if (child == 0) std::exit(Passes(path, suffix) ? 0 : 1);
    running_[child] = path + suffix;
  }

  bool AllPass() {
    while (!running_.empty()) WaitForOne();
    return all_pass_;
  }

 private:
  void WaitForOne() {
    int status = 0;
    const pid_t child = wait(&status);
    if (WIFSIGNALED(status)) std::fprintf(stderr, "%s: signal %d\n", running_[child].c_str(), WTERMSIG(status));
    all_pass_ &= status == 0;
    running_.erase(child);
  }

  std::map<pid_t, std::string> running_;
  bool all_pass_ = true;
};

}  // namespace

int main(int count, char** arguments) {
  if (count < 2) return std::fputs("usage: seeks FILE...\n", stderr), 2;
  setenv("ALSOFT_DRIVERS", "null", 0);  // the sound is on, and nobody has to hear it
  Trials trials;
  for (const std::string path : std::span(arguments, static_cast<size_t>(count)).subspan(1)) {
    if (const uint16_t codec = CodecOfBare(path)) {
      trials.Start(path, ".ps");
      if (codec != kCodecHevc && codec != kCodecSvac) trials.Start(path, ".own");
    } else if (path.ends_with(".rec")) {
      for (const char* suffix : {".ps", ".ts", ".own"}) trials.Start(path, suffix);
    } else {
      trials.Start(path, "");
    }
  }
  return trials.AllPass() ? 0 : 1;
}
