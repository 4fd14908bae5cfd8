#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

// Tells by their time stamps when the pictures of a live source would have come if nothing had held them up. Times are
// in ms.
//
// A camera's clock may drift, leap or begin again, and a recorder may send at up to ten times the speed, or key frames
// alone at any, up to 40 a second: that is followed. But none sends what it has yet to see. What comes all at once,
// ahead of its time, lay in store: of a recording that is pushed, or of a relay. It counts as if it had come evenly. A
// relay is caught up with, the faster the later it is.
class CameraClock {
 public:
  // The next picture is on time, whatever its stamp says. What is usual of the source stays so.
  void Restart() { has_begun_ = false; }
  bool HasBegun() const { return has_begun_; }
  // step: since the picture before, by their stamps. on_demand: they are pushed when there is room for them, as those
  // of a recording are. is_behind: newer ones have kept coming since. Returns the step without the gap of a recording.
  // by_keys: key frames come alone, as a recorder plays fast.
  int64_t Add(int64_t step, int64_t arrived, bool on_demand, bool is_behind, bool by_keys);

  // When the last picture would have come if it were as quick as the quickest of the last second, or as late as they
  // are again and again.
  int64_t Soonest() const { return static_cast<int64_t>(due_ - stored_ + delays_.Least(kSecond)); }
  int64_t Latest() const { return static_cast<int64_t>(due_ - stored_ + delays_.Usual()); }
  // By how much that was ahead of its time.
  int64_t Stored() const { return static_cast<int64_t>(stored_); }
  // It is played later by that.
  void Postpone(int64_t ms) {
    due_ += static_cast<double>(ms);
    stored_ += static_cast<double>(ms);
  }

 private:
  // By how much pictures came late, in the last half seconds that had some.
  class Delays {
   public:
    void Add(double ms, int64_t arrived);
    double Least(size_t parts) const;
    double Usual() const;

   private:
    struct Part {
      double least = 0;
      double most = 0;
    };
    std::array<Part, 64> parts_ = {};  // the newest first
    int64_t begun_ = 0;
  };
  static constexpr size_t kSecond = 2;
  static constexpr size_t kLately = 10;  // in longer a clock that runs slow makes a difference

  Delays delays_;
  bool has_begun_ = false;
  double due_ = 0;      // when the last picture would have come, but for its delay
  double stored_ = 0;   // by which it came earlier than a camera could have sent it
  int64_t credit_ = 0;  // that pictures may be ahead, as those of a recorder that sends fast
  int64_t last_step_ = 0;
  int64_t last_arrival_ = 0;
  double interval_ = 0;  // ms between the last key frames that came alone, about
};
