#pragma once

#include <Zelvoctl.h>

#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/WaitFor.h"
#include "tests/writers/ByteString.h"

// A decoded picture. The hashes are quicker than the checksum.
struct Picture {
  uint32_t checksum;
  size_t planes;
  size_t bitmap;
  uint32_t time;
};

// A picture that came on screen.
struct Shown {
  size_t planes;
  uint32_t time;
  std::chrono::steady_clock::time_point at;
  uint32_t checksum;
};

size_t HashOf(const void* data, size_t length);

// One port as an application uses it, and what its callbacks were given.
class Player {
 public:
  Player();
  ~Player();
  Player(const Player&) = delete;
  Player& operator=(const Player&) = delete;

  int Port() const { return port_; }

  // The callbacks: what is decoded (1 pictures, 2 sound, 3 both), and nothing is shown; or what is shown.
  void Collect(unsigned streams, bool with_bitmaps = true);
  void Watch();
  // Pushes all of it, in chunks of random size, and ends the stream.
  void Push(const writers::ByteString& stream, unsigned seed);

  bool WaitForEnd(int ends = 1) {
    return WaitFor([&] { return ends_ >= ends; });
  }
  int Ends() const { return ends_; }
  std::vector<Picture> Pictures() const;
  std::vector<uint32_t> Checksums() const;
  writers::ByteString Sound() const;
  std::vector<Shown> TakeShown();

  // Opens a file and waits for its index.
  bool OpenIndexed(const char* path);
  // The picture on screen, by its bitmap; 0 when there is none.
  size_t Snapshot() const;

 private:
  void WatchEnd();
  static void OnFrame(int port, char* buffer, int size, FRAME_INFO* frame, void* user, int);

  int port_ = -1;
  bool with_bitmaps_ = true;
  mutable std::mutex mutex_;
  std::vector<Picture> pictures_;
  writers::ByteString sound_;
  std::vector<Shown> shown_;
  std::atomic<int> ends_ = 0;
  std::atomic<bool> indexed_ = false;
};
