#pragma once

#include <cstdint>

#include "src/ManageModule/CameraClock.h"

// Decides when the pictures and the sound that wait are due, and what is left out. It is told the time, in ms: a
// simulated day of a camera takes it milliseconds.
//
// A recording goes by its own times, from the picture with which the clock started. So does a stream that is played
// like a file, but it waits for its data.
//
// A live picture is due when it has been here for as long as its reserve says. Its time stamp serves to even out the
// way that it has come, and no more: a camera's clock may drift, leap or begin again. Pictures that come late make way
// for newer ones. Where some do so again and again, the view stays as much later as it takes to be even.
//
// What lay in store, of a recording that is pushed, is played evenly and whole; of a relay whole, but faster.
//
// Live sound goes by the pictures, and in the same way by itself where there are none.
class DisplayClock {
 public:
  struct Mode {
    bool live = false;
    bool reverse = false;
    double speed = 1;        // of a recording
    int reserve = 0;         // ms, of a live stream
    bool on_demand = false;  // it is pushed when there is room for it, as a recording is
  };
  struct Picture {
    uint32_t time;         // ms
    int64_t arrived;       // when the player was given it; for live pictures
    uint32_t waiting;      // pictures, with this one
    bool is_last = false;  // no other is on its way; for live pictures
    int64_t newest = 0;    // when the player was given something last; for live pictures
    bool by_keys = false;  // key frames come alone, as a recorder plays fast; for live pictures
  };
  struct Turn {
    int64_t wait = 0;  // ms until the picture is due; 0: it is due
    uint32_t left_out = 0;
    bool show = false;  // the next one, after those
  };

  // The next picture starts the clock again. is_same: it is the one that waited before, and nothing newer has come.
  void Restart(bool is_same = false) {
    restart_ = true;
    takes_up_ = is_same;
  }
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
  void Start(uint32_t time, int64_t now);
  int64_t DueAt(uint32_t time, const Mode& mode) const;
  void FollowCamera(const Picture& picture, const Mode& mode, int64_t now);
  Turn JudgeLive(const Picture& picture, const Mode& mode, int64_t now);
  static uint32_t LeftOut(double speed, uint32_t waiting);

  bool restart_ = true;
  bool takes_up_ = false;
  int64_t start_ = 0;  // the clock showed start_time_
  uint32_t start_time_ = 0;
  uint32_t last_time_ = 0;  // of the picture shown last
  bool reverse_ = false;
  int64_t idle_since_ = 0;  // 0: there are pictures
  bool was_dry_ = false;

  CameraClock camera_;
  int32_t work_ = 0;      // ms that the first live frame took to come here; as time passes, less is left for the others
  int64_t began_ = 0;     // when that one was looked at; 0 behind a pause
  int64_t went_on_ = 0;   // when live view began or went on behind a pause
  int64_t taken_up_ = 0;  // what waited until then counts as if it had come then

  int64_t sound_end_ = 0;        // until then the device has something to play; 0: nothing was played since the start
  int64_t longest_sound_ = 0;    // of the frames played, in ms
  bool sound_is_ahead_ = false;  // it kept live pictures from being read
};
