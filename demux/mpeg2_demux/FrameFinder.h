#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <vector>

#include "demux/mpeg2_demux/MPEG2Demux.h"
#include "demux/mpeg2_demux/UnitRoles.h"

namespace zelvo {

// Makes frames of the payloads of one video stream. The recorders begin a packet with each frame and stamp it. Other
// multiplexers cut the video wherever they like: a stamp belongs to the first frame that begins in its packet, and
// only the video itself tells where that is. The two fields of a picture are one frame.
class FrameFinder {
 public:
  struct Frame {
    std::span<const uint8_t> data;  // until the next payload is added
    uint32_t codec = 0;
    uint32_t pts = 0;       // reckoned from the frames before, if it has none
    uint64_t position = 0;  // from where reading finds both the frame and its time
    uint64_t end = 0;
  };
  struct Place {
    uint64_t position;
    uint64_t end;
  };

  // False for a stream whose stamps alone tell its frames apart.
  static bool LooksIntoVideo(const _MPEG2_DEMUX_OUTPUT_& payload);

  // place: of the packet that carries it. False for a frame that is too large; then all that is held is lost, as it is
  // with std::bad_alloc.
  bool Add(const _MPEG2_DEMUX_OUTPUT_& payload, Place place = {});
  // To be asked after each payload until it says no.
  bool Next(Frame* frame);
  // At the end of the stream: the frame that no other one finishes.
  bool Last(Frame* frame);
  // Forgets what is held: the next payload may lie anywhere in the same video.
  void Jump();
  bool IsInFrame() const { return begin_.has_value(); }

 private:
  static constexpr uint32_t kSecond = 45000;

  // Offsets count the bytes of all payloads.
  struct Stamp {
    uint64_t offset;
    uint64_t position;
    uint32_t pts;
    uint32_t dts;
  };
  struct Piece {
    uint64_t offset;
    Place place;
  };
  struct Start {
    uint64_t offset;
    uint64_t code;  // behind the zero that a long start code has in front
    uint64_t position;
    uint64_t end_before;  // of the packet with the byte in front of it
  };
  struct Unit {
    Start start;
    UnitRole role;
  };

  std::span<const uint8_t> From(uint64_t offset) const { return std::span(bytes_).subspan(offset - dropped_); }
  uint64_t End() const { return dropped_ + bytes_.size(); }
  void DropUsed();
  Start StartAt(uint64_t offset, uint64_t code) const;
  std::optional<Unit> NextUnit();
  std::optional<Unit> NextByStamp();
  bool PassJpegHeader();
  std::optional<UnitRole> TakeSvacUnit(const Start& start, std::span<const uint8_t> unit);
  bool HasStampFor(const Start& start) const { return !stamps_.empty() && stamps_.front().offset <= start.code; }
  bool BeginsStampedPacket(const Start& start) const;
  bool EndsFrame(const Unit& unit) const;
  void Begin(const Start& start);
  void TakeIntoFrame(const Unit& unit);
  void TakeStamp(const Start& start);
  Frame Finish(uint64_t offset, uint64_t end);
  uint32_t TimeOf(std::span<const uint8_t> frame);

  uint32_t codec_ = 0;
  bool looks_into_video_ = false;
  UnitRoles roles_;
  std::vector<uint8_t> bytes_;
  uint64_t dropped_ = 0;
  uint64_t first_ = 0;  // of those that count: a jump leaves the others until they are dropped
  uint64_t searched_ = 0;
  std::deque<Piece> pieces_;
  std::deque<Stamp> stamps_;  // that no frame has taken
  std::optional<uint32_t> last_pts_;
  std::optional<uint32_t> svac_number_;  // of the last slice
  bool in_jpeg_header_ = false;
  bool is_aligned_ = true;  // so far every stamped packet began with a unit

  // Of the frame that is being gathered.
  std::optional<Start> begin_;
  std::optional<Stamp> stamp_;
  bool has_picture_ = false;
  bool has_delimiter_ = false;
  std::optional<Start> headers_;  // behind its picture: the next frame's, if no more of this one follows

  // For frames without a stamp.
  std::optional<Stamp> stamp_before_;
  uint32_t frames_since_stamp_ = 0;
  uint32_t interval_ = kSecond / 25;
  bool has_key_frame_ = false;
  bool is_counting_ = false;
  std::optional<uint32_t> first_dts_;  // from that key frame on
  uint32_t delay_ = 0;                 // from there to the first picture that is shown
};

}  // namespace zelvo
