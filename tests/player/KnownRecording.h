#pragma once

#include <string>
#include <vector>

#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/writers/TemporaryFile.h"

// A file that was played once to know its pictures, and is open with its index, paused.
class KnownRecording {
 public:
  static constexpr int kPictures = 50;
  static constexpr int kLast = kPictures - 1;

  // A steady clock shows every picture, also on a busy machine; the other one leaves out late ones.
  enum class Clock { kSteady = 0, kByTime = 1 };

  explicit KnownRecording(const std::string& name, Clock clock = Clock::kByTime);
  // Of any length.
  KnownRecording(const std::string& name, const writers::ByteString& file, Clock clock);

  int Port() const { return player_.Port(); }
  Player& GetPlayer() { return player_; }
  const std::string& Name() const { return name_; }

  const std::vector<uint32_t>& Checksums() const { return checksums_; }

  // The picture on screen, -1 when there is none, or one that isn't in the file.
  int OnScreen() const;
  // Those that came on screen since the last call.
  std::vector<int> TakeShown();
  unsigned NumberOf(int picture) const;
  uint32_t TimeOf(int picture) const { return pictures_.at(static_cast<size_t>(picture)).time; }

 private:
  int Find(size_t Picture::*hash, size_t value) const;

  std::string name_;
  writers::TemporaryFile file_;
  std::vector<Picture> pictures_;
  std::vector<uint32_t> checksums_;
  Player player_;
};

// Every container whose files can be sought. "open": B pictures look past key frames, which bring no parameter sets;
// "deep": more of them in a row than the decoder holds back.
inline const std::vector<std::string> kSeekable = {
    "plain.mp4", "reordered.mp4", "plain.avi", "plain.ts", "reordered.ts", "plain.own", "reordered.own",
    "plain.ps",  "reordered.ps",  "open.mp4",  "open.ts",  "open.own",     "open.ps",   "deep.mp4",
    "uneven.ts", "uneven.mpg",    "days.ts",   "days.mpg", "joined.ts"};
