#pragma once

#include <cstdint>

// Decides when the pictures and the sound that wait are due, and what is left out. It is told the time, in ms: a
// simulated day of a camera takes it milliseconds.
//
// A recording goes by its own times, from the picture with which the clock started. So does a stream that is played
// like a file, but it waits for its data.
//
// A live picture is due when it has been here for as long as its reserve says. Its time stamp serves to even out the
// way that it has come, and no more: a camera's clock may drift, leap or begin again. Live sound goes by the pictures,
// and in the same way by itself where there are none.
class DisplayClock {
 public:
  struct Mode {
    bool live = false;
    bool reverse = false;
    double speed = 1;  // of a recording
    int reserve = 0;   // ms, of a live stream
  };
  struct Picture {
    uint32_t time;         // ms
    int64_t arrived;       // when the player was given it; for live pictures
    uint32_t waiting;      // pictures, with this one
    bool is_last = false;  // no other is on its way; for live pictures
  };
  struct Turn {
    int64_t wait = 0;  // ms until the picture is due; 0: it is due
    uint32_t left_out = 0;
    bool show = false;  // the next one, after those
  };

  // The next picture starts the clock again.
  void Restart() { restart_ = true; }
  // The next picture follows one that a seek has just shown.
  void GoOnFrom(uint32_t time, int64_t now);
  // No picture waits. is_dry: for want of data.
  void Idle(int64_t now, bool is_dry);
  Turn JudgePicture(const Picture& picture, const Mode& mode, int64_t now);

  // Where another clock decides over the pictures: it shows this one now, or holds it back, and its sound with it.
  void Follow(uint32_t time, int64_t now);
  bool IsHeldBack(uint32_t time, const Mode& mode, int64_t now) const;

  struct Sound {
    uint32_t time;    // ms, by the pictures' clock
    int64_t arrived;  // for live sound
    int64_t stock;    // ms that the device has left to play
    bool is_alone;    // no picture starts the clock
    bool is_in_way;   // it has no room, and keeps the pictures behind it from being read
  };
  struct SoundTurn {
    enum Act { kWait, kPlay, kCut } act;
    uint32_t ms = 0;  // by which to cut it
  };
  SoundTurn JudgeSound(const Sound& sound, const Mode& mode, int64_t now);
  // stock: what the device had before and has now.
  void Played(int64_t stock_before, int64_t stock, int64_t now);

 private:
  // How much later than their time stamps the pictures of the last half second came. In 32 bits, whose wrap is no jump.
  class Ways {
   public:
    bool IsEmpty() const { return !has_some_; }
    void Add(uint32_t way, int64_t arrived);
    uint32_t Shortest() const;
    int32_t Spread() const;

   private:
    struct Part {
      uint32_t shortest = 0;
      uint32_t longest = 0;
    };
    Part before_;
    Part now_;
    int64_t begun_ = 0;
    bool has_some_ = false;
  };

  void Start(uint32_t time, int64_t now);
  int64_t DueAt(uint32_t time, const Mode& mode) const;
  void FollowCamera(uint32_t time, int64_t arrived, int64_t now);
  Turn JudgeLive(const Picture& picture, const Mode& mode, int64_t now);
  static uint32_t LeftOut(double speed, uint32_t waiting);

  bool restart_ = true;
  int64_t start_ = 0;  // the clock showed start_time_
  uint32_t start_time_ = 0;
  uint32_t last_time_ = 0;  // of the picture shown last
  bool reverse_ = false;
  int64_t idle_since_ = 0;  // 0: there are pictures
  bool was_dry_ = false;

  Ways ways_;
  int32_t work_ = 0;  // ms that the first live frame took to come here; as time passes, less is left for the others
  int64_t first_arrival_ = 0;
  int64_t went_on_ = 0;  // when live view began or went on behind a pause

  int64_t sound_end_ = 0;      // until then the device has something to play; 0: nothing was played since the start
  int64_t longest_sound_ = 0;  // of the frames played, in ms
};
