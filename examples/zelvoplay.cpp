// Plays a recording in a window, or writes what it holds.
//
//   zelvoplay [--stream] [--pictures OUT] [--sound OUT] FILE
//
// --stream    pushes the file's bytes, as they would come from a camera, instead of opening it by name
// --pictures  no window: writes every picture as planar Y, U, V, as fast as it decodes
// --sound     no window: writes the sound as 16-bit samples; a file plays at its normal speed for that
//
// OUT may be - for standard output. The last line says what was played, or why nothing was; then the status is 1.
#include <X11/Xlib.h>
#include <Zelvoctl.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr unsigned kSourceBuffer = 4 << 20;

struct Options {
  bool stream = false;
  std::string pictures;
  std::string sound;
  std::string file;
  bool Writes() const { return !pictures.empty() || !sound.empty(); }
};

// What the callbacks found, on the player's threads.
struct Playback {
  std::FILE* pictures_out = nullptr;
  std::FILE* sound_out = nullptr;
  std::atomic<int> pictures = 0;
  std::atomic<int> width = 0;
  std::atomic<int> height = 0;
  std::atomic<long> sound_us = 0;
  std::atomic<bool> lost_frames = false;
  std::atomic<bool> write_failed = false;
  std::atomic<bool> ended = false;
};

void Write(Playback& playback, std::FILE* out, const char* data, size_t size) {
  if (out && std::fwrite(data, 1, size, out) != size) playback.write_failed = true;
}

void OnFrame(int, char* buffer, int size, FRAME_INFO* frame, void* user, int) {
  Playback& playback = *static_cast<Playback*>(user);
  auto bytes = static_cast<size_t>(size);
  if (frame->type == ZELVO_TYPE_SOUND) {
    size_t second = size_t{frame->frame_rate} * frame->width * frame->height / 8;
    if (second) playback.sound_us += static_cast<long>(bytes * 1000000 / second);
    Write(playback, playback.sound_out, buffer, bytes);
    return;
  }
  playback.width = static_cast<int>(frame->width);
  playback.height = static_cast<int>(frame->height);
  ++playback.pictures;
  size_t luma = size_t{frame->width} * frame->height;
  size_t chroma = luma / 4;
  Write(playback, playback.pictures_out, buffer, luma);
  Write(playback, playback.pictures_out, buffer + luma + chroma, chroma);  // V comes before U
  Write(playback, playback.pictures_out, buffer + luma, chroma);
}

void OnEnd(int, void* user) {
  static_cast<Playback*>(user)->ended = true;
}

void OnTrouble(int, RunTimeInfo* info, void* user) {
  const char* const why = info->reason == ZELVO_REASON_UNDECODABLE ? "the video can't be decoded"
                          : info->reason == ZELVO_REASON_NO_MEMORY ? "memory is short"
                                                                   : nullptr;
  if (why && !static_cast<Playback*>(user)->lost_frames.exchange(true)) {
    std::fprintf(stderr, "frames were lost: %s at %u ms\n", why, info->time_stamp);
  }
}

class Window {
 public:
  Window() : display_(XOpenDisplay(nullptr)) {
    if (!display_) return;
    window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 640, 360, 0, 0, 0);
    XSelectInput(display_, window_, ExposureMask);
    close_ = XInternAtom(display_, "WM_DELETE_WINDOW", False);
    XSetWMProtocols(display_, window_, &close_, 1);
    XStoreName(display_, window_, "zelvoplay");
    XMapWindow(display_, window_);
    XSync(display_, False);
  }
  ~Window() {
    if (display_) XCloseDisplay(display_);
  }
  explicit operator bool() const { return display_; }
  void* Handle() const { return reinterpret_cast<void*>(window_); }

  // False once the window was closed. Waits a moment for something to happen.
  bool Serve(int port, const Playback& playback) {
    if (playback.pictures && !sized_) {
      sized_ = true;
      const Screen* const screen = DefaultScreenOfDisplay(display_);
      const double scale =
          std::min({1.0, 0.9 * screen->width / playback.width, 0.9 * screen->height / playback.height});
      XResizeWindow(display_, window_, static_cast<unsigned>(playback.width * scale),
                    static_cast<unsigned>(playback.height * scale));
    }
    XFlush(display_);
    pollfd connection{ConnectionNumber(display_), POLLIN, 0};
    if (!XPending(display_)) poll(&connection, 1, 20);
    bool uncovered = false;
    while (XPending(display_)) {
      XEvent event;
      XNextEvent(display_, &event);
      if (event.type == ClientMessage && static_cast<Atom>(event.xclient.data.l[0]) == close_) return false;
      uncovered |= event.type == Expose;
    }
    if (uncovered) Zelvo_RefreshPlay(port);
    return true;
  }

 private:
  Display* display_;
  ::Window window_ = 0;
  Atom close_ = 0;
  bool sized_ = false;
};

// The bytes of a file, pushed whenever the player has room.
class Pusher {
 public:
  explicit Pusher(const std::string& path) : file_(std::fopen(path.c_str(), "rb")), chunk_(64 << 10) {
    if (file_) chunk_.resize(std::fread(chunk_.data(), 1, ZELVO_MEDIA_HEADER_SIZE, file_));
  }
  ~Pusher() {
    if (file_) std::fclose(file_);
  }

  bool IsReadable() const { return file_ && !std::ferror(file_); }

  bool Open(int port) {
    if (!Zelvo_OpenStream(port, chunk_.data(), static_cast<unsigned>(chunk_.size()), kSourceBuffer)) return false;
    // A stream of another format has no header: these bytes belong to it.
    static constexpr const char* kHeaders[] = {"4HRZ", "IMRZ", "4MSZ", "4MRZ", "2MSZ"};
    for (const char* header : kHeaders) {
      if (chunk_.size() == ZELVO_MEDIA_HEADER_SIZE && std::memcmp(chunk_.data(), header, 4) == 0) chunk_.clear();
    }
    return true;
  }

  // False when the player has no room now.
  bool Push(int port) {
    if (ended_) return false;
    if (chunk_.empty()) {
      chunk_.resize(64 << 10);
      chunk_.resize(std::fread(chunk_.data(), 1, chunk_.size(), file_));
    }
    if (chunk_.empty()) return ended_ = Zelvo_InputData(port, nullptr, ZELVO_END_OF_STREAM);
    if (!Zelvo_InputData(port, chunk_.data(), static_cast<unsigned>(chunk_.size()))) {
      refused_ = Zelvo_GetLastError(port) != ZELVO_BUFFER_FULL;
      return false;
    }
    chunk_.clear();
    return true;
  }
  bool IsRefused() const { return refused_; }

 private:
  std::FILE* file_;
  std::vector<unsigned char> chunk_;
  bool ended_ = false;
  bool refused_ = false;
};

// The library prints some of its troubles to standard output: they must not get between the pictures.
std::FILE* TakeStandardOutput() {
  static std::FILE* const taken = fdopen(dup(STDOUT_FILENO), "wb");
  dup2(STDERR_FILENO, STDOUT_FILENO);
  return taken;
}

std::FILE* OpenOutput(const std::string& path) {
  if (path.empty()) return nullptr;
  return path == "-" ? TakeStandardOutput() : std::fopen(path.c_str(), "wb");
}

bool Parse(int argc, char** argv, Options& options) {
  for (int i = 1; i < argc; ++i) {
    std::string argument = argv[i];
    bool last = i + 1 == argc;
    if (argument == "--stream") {
      options.stream = true;
    } else if (argument == "--pictures" && !last) {
      options.pictures = argv[++i];
    } else if (argument == "--sound" && !last) {
      options.sound = argv[++i];
    } else if (options.file.empty() && argument[0] != '-') {
      options.file = argument;
    } else {
      return false;
    }
  }
  return !options.file.empty();
}

int Fail(const std::string& why) {
  std::fprintf(stderr, "%s\n", why.c_str());
  return 1;
}

int Fail(const std::string& what, int port) {
  const unsigned error = Zelvo_GetLastError(port);
  if (error == ZELVO_NOT_SUPPORTED) return Fail(what + ": its format is not supported");
  return Fail(what + " (error " + std::to_string(error) + ")");
}

int Play(const Options& options, Playback& playback, int port) {
  Pusher pusher(options.file);
  if (!pusher.IsReadable()) return Fail("cannot read " + options.file);
  // A stream that only decodes needs no clock: it is live, with no picture waiting for the screen.
  bool live = options.stream && options.Writes();
  if (options.stream) Zelvo_SetStreamOpenMode(port, live ? ZELVO_STREAM_LIVE : ZELVO_STREAM_LIKE_FILE);
  if (options.stream ? !pusher.Open(port) : !Zelvo_OpenFile(port, options.file.c_str())) {
    return Fail("cannot open " + options.file, port);
  }
  if (live) Zelvo_SetDisplayBuf(port, 1);

  Zelvo_SetFileEndCallback(port, OnEnd, &playback);
  Zelvo_SetRunTimeInfoCallBackEx(port, ZELVO_STAGE_DECODER, OnTrouble, &playback);
  void* handle = nullptr;
  Window* window = nullptr;
  if (options.Writes()) {
    // Else a large picture is decoded at a high speed only if it is a key frame.
    Zelvo_SetDecodeFrameType(port, ZELVO_DECODE_ALL_AT_ANY_SPEED);
    if (options.sound.empty()) Zelvo_SetDecCBStream(port, ZELVO_CALLBACK_PICTURES);
    Zelvo_SetDecCallBackMend(port, OnFrame, &playback);
  } else {
    static Window shown;
    if (!shown) return Fail("no display; --pictures and --sound work without one");
    window = &shown;
    handle = shown.Handle();
    Zelvo_SetDecCallBackExMend(port, OnFrame, nullptr, 0, &playback);
  }
  const bool with_sound = !options.Writes() || !options.sound.empty();
  if (with_sound) Zelvo_PlaySound(port);
  if (!Zelvo_Play(port, handle)) return Fail("cannot play", port);
  if (!with_sound && !live) {
    while (Zelvo_Fast(port)) continue;
  }

  while (!playback.ended && !playback.write_failed) {
    while (options.stream && !playback.write_failed && pusher.Push(port)) continue;
    if (pusher.IsRefused()) return Fail("cannot play this as a stream", port);
    if (window && !window->Serve(port, playback)) break;
    if (!window) std::this_thread::sleep_for(1ms);
  }
  Zelvo_Stop(port);
  // A full disk may show only now.
  if (playback.write_failed || std::fflush(nullptr) != 0) return Fail("cannot write");
  if (!pusher.IsReadable()) return Fail("cannot read " + options.file);
  // The player passes over what it can't decode, and comes to the end all the same.
  if (playback.ended && !playback.pictures && !playback.sound_us) {
    return Fail("nothing in " + options.file + " could be decoded");
  }
  return 0;
}

}  // namespace

int main(int argc, char** argv) {
  Options options;
  if (!Parse(argc, argv, options)) return Fail("usage: zelvoplay [--stream] [--pictures OUT] [--sound OUT] FILE");
  Playback playback;
  playback.pictures_out = OpenOutput(options.pictures);
  playback.sound_out = OpenOutput(options.sound);
  if ((!options.pictures.empty() && !playback.pictures_out) || (!options.sound.empty() && !playback.sound_out)) {
    return Fail("cannot write there");
  }
  int port = 0;
  if (!Zelvo_GetPort(&port)) return Fail("no player");
  int status = Play(options, playback, port);
  Zelvo_FreePort(port);
  if (status == 0) {
    std::fprintf(stderr, "pictures %d %dx%d, sound %ld ms\n", playback.pictures.load(), playback.width.load(),
                 playback.height.load(), playback.sound_us.load() / 1000);
  }
  return status;
}
