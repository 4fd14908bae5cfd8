#include "demux/mpeg2_demux/FrameFinder.h"

#include <algorithm>
#include <new>

#include "common/BitReader.h"
#include "common/ByteReader.h"
#include "common/MediaTypes.h"
#include "common/StartCode.h"
#include "demux/payload/VideoCodecInfo.h"

namespace zelvo {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr size_t kLargestFrame = 64 << 20;
constexpr size_t kCode = 3;  // bytes of a start code, and of what a JPEG picture begins with

size_t FindJpeg(Bytes data) {
  constexpr uint8_t kBeginning[kCode] = {0xFF, 0xD8, 0xFF};
  return static_cast<size_t>(std::ranges::search(data, kBeginning).begin() - data.begin());
}

bool HasLongStartCodes(uint32_t codec) {
  return TraitsOfCodec(codec).has_units;
}

bool BeginsWithStartCode(Bytes data) {
  const auto first = std::ranges::find_if(data, [](uint8_t byte) { return byte != 0; });
  return first == data.end() || (*first == 1 && first - data.begin() >= 2);
}

}  // namespace

bool FrameFinder::LooksIntoVideo(const _MPEG2_DEMUX_OUTPUT_& payload) {
  const uint32_t codec = CodecOfStreamType(payload.stream_type);
  return !payload.maker && IsVideoCodec(codec) && codec != kCodecPrivateH264;
}

bool FrameFinder::Add(const _MPEG2_DEMUX_OUTPUT_& payload, Place place) {
  const uint32_t codec = CodecOfStreamType(payload.stream_type);
  const Bytes data(payload.data, payload.length);
  DropUsed();
  if (bytes_.size() > kLargestFrame) {
    Jump();
    return false;
  }
  try {
    if (codec != codec_ || LooksIntoVideo(payload) != looks_into_video_) {
      *this = {};
      codec_ = codec;
      looks_into_video_ = LooksIntoVideo(payload);
    }
    // Some multiplexers repeat a frame's stamp on each of its packets.
    if (payload.stamped && payload.pts != last_pts_) {
      if (!stamps_.empty() && stamps_.back().offset == End()) stamps_.pop_back();
      stamps_.push_back({End(), place.position, payload.pts, payload.dts});
      if (payload.pts < last_pts_) svac_number_.reset();  // reverse play has gone to an earlier group
      last_pts_ = payload.pts;
      is_aligned_ &= BeginsWithStartCode(data);
    }
    if (!data.empty()) pieces_.push_back({End(), place});
    bytes_.insert(bytes_.end(), data.begin(), data.end());
  } catch (const std::bad_alloc&) {
    Jump();
    throw;
  }
  return true;
}

void FrameFinder::DropUsed() {
  // The next unit needs the two bytes in front of its start code.
  const uint64_t needed = std::max(searched_, first_ + 2) - 2;
  while (pieces_.size() > 1 && pieces_[1].offset <= needed) pieces_.pop_front();
  const uint64_t next_frame = headers_ ? headers_->offset : needed;
  while (stamps_.size() > 1 && stamps_[1].offset <= next_frame) stamps_.pop_front();
  const uint64_t kept = begin_ ? begin_->offset : needed;
  bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<ptrdiff_t>(kept - dropped_));
  first_ = dropped_ = kept;
}

void FrameFinder::Jump() {
  first_ = searched_ = End();
  in_jpeg_header_ = false;
  pieces_.clear();
  stamps_.clear();
  roles_.Jump();
  last_pts_.reset();
  svac_number_.reset();
  begin_.reset();
  headers_.reset();
  stamp_before_.reset();
}

FrameFinder::Start FrameFinder::StartAt(uint64_t offset, uint64_t code) const {
  auto piece = std::ranges::upper_bound(pieces_, offset, {}, &Piece::offset);
  if (piece != pieces_.begin()) --piece;
  const bool begins_piece = piece->offset == offset && piece != pieces_.begin();
  return {offset, code, piece->place.position, (begins_piece ? piece[-1] : *piece).place.end};
}

std::optional<FrameFinder::Unit> FrameFinder::NextByStamp() {
  if (stamps_.empty() || stamps_.front().offset == End()) {
    searched_ = End();
    return std::nullopt;
  }
  return Unit{StartAt(stamps_.front().offset, stamps_.front().offset), UnitRole::kPicture};
}

// The segments in front of a JPEG picture's data may hold thumbnails. False while they aren't all there.
bool FrameFinder::PassJpegHeader() {
  constexpr uint32_t kScan = 0xFFDA;
  while (in_jpeg_header_) {
    ByteReader in(From(searched_));
    const uint32_t marker = in.U16Be();
    const uint32_t length = in.U16Be();
    if (in.Ok() && (marker == kScan || marker < 0xFF00 || length < 2)) break;
    in.Skip(length - 2);
    if (!in.Ok()) return false;
    searched_ += in.Position();
  }
  in_jpeg_header_ = false;
  return true;
}

std::optional<FrameFinder::Unit> FrameFinder::NextUnit() {
  if (!looks_into_video_) return NextByStamp();
  if (!PassJpegHeader()) return std::nullopt;
  const Bytes rest = From(searched_);
  const size_t at = codec_ == kCodecMjpeg ? FindJpeg(rest) : FindStartCode(rest);
  if (at == rest.size()) {
    searched_ = End() - std::min(rest.size(), kCode - 1);
    return std::nullopt;
  }
  const uint64_t code = searched_ += at;
  const bool is_long = HasLongStartCodes(codec_) && code > first_ && From(code - 1)[0] == 0;
  const Start start = StartAt(code - is_long, code);
  std::optional<UnitRole> role;
  if (codec_ == kCodecSvac) {
    role = TakeSvacUnit(start, rest.subspan(at + kCode));
  } else if (codec_ == kCodecMjpeg) {
    // A JPEG picture may hold a thumbnail: the first of them under a stamp counts.
    const bool follows_jpeg = code >= first_ + 2 && From(code - 2)[0] == 0xFF && From(code - 1)[0] == 0xD9;
    role = HasStampFor(start) || follows_jpeg ? UnitRole::kPicture : UnitRole::kNone;
    in_jpeg_header_ = role == UnitRole::kPicture;
    searched_ += kCode - 1;
    return Unit{start, *role};
  } else {
    role = roles_.Take(codec_, rest.subspan(at));
  }
  if (!role) return std::nullopt;
  searched_ += kCode;
  return Unit{start, *role};
}

// No slice says that it is its picture's first. So the first unit under a stamp counts, but for the slices that finish
// the picture before: those have its number, which after a jump may be any.
std::optional<UnitRole> FrameFinder::TakeSvacUnit(const Start& start, Bytes unit) {
  BitReader bits(unit);
  const uint32_t header = bits.Read(8), type = header >> 2 & 15;
  std::optional<uint32_t> number;
  if (type >= 1 && type <= 4) {
    bits.Skip(header & 1 ? 8 : 0);  // the length of a signature
    bits.ReadUe();
    number = bits.Read(8);
  }
  if (!bits.Ok() && unit.size() < 16) return std::nullopt;
  const bool goes_on = number && number == svac_number_.value_or(*number) && !BeginsStampedPacket(start);
  if (number) svac_number_ = number;
  return HasStampFor(start) && !goes_on ? UnitRole::kPicture : UnitRole::kNone;
}

bool FrameFinder::BeginsStampedPacket(const Start& start) const {
  if (!is_aligned_) return false;
  const auto stamp = std::ranges::lower_bound(stamps_, start.offset, {}, &Stamp::offset);
  return stamp != stamps_.end() && stamp->offset <= start.code;
}

// As early as it can be told: a live stream waits for it.
bool FrameFinder::EndsFrame(const Unit& unit) const {
  if (!begin_ || !has_picture_) return false;
  switch (unit.role) {
    case UnitRole::kDelimiter:
      return !roles_.AwaitsSecondField();
    case UnitRole::kHeader:
      return !roles_.AwaitsSecondField() && BeginsStampedPacket(unit.start);
    case UnitRole::kPicture:
      // The slices of H.264 may come in any order.
      return codec_ != kCodecH264 || !has_delimiter_ || headers_ || HasStampFor(unit.start);
    case UnitRole::kRest:
      // Or the first one was lost on the way to the multiplexer.
      return !has_delimiter_ && BeginsStampedPacket(unit.start);
    default:
      return false;
  }
}

bool FrameFinder::Next(Frame* frame) {
  while (const std::optional<Unit> unit = NextUnit()) {
    const bool ends = EndsFrame(*unit);
    if (ends) {
      const Start start = headers_.value_or(unit->start);
      *frame = Finish(start.offset, start.end_before);
      Begin(start);
    } else if (!begin_) {
      if (unit->role == UnitRole::kNone || unit->role == UnitRole::kRest || unit->role == UnitRole::kSecondField) {
        continue;
      }
      Begin(unit->start);
    }
    TakeIntoFrame(*unit);
    if (ends) return true;
  }
  return false;
}

bool FrameFinder::Last(Frame* frame) {
  // Also without a picture so far: the last unit may be too short to have been looked at.
  const bool is_held = begin_.has_value();
  if (is_held) *frame = Finish(End(), pieces_.back().place.end);
  Jump();
  return is_held;
}

void FrameFinder::Begin(const Start& start) {
  begin_ = start;
  has_picture_ = has_delimiter_ = false;
  headers_.reset();
  stamp_.reset();
  TakeStamp(start);
}

void FrameFinder::TakeIntoFrame(const Unit& unit) {
  if (unit.role == UnitRole::kNone) return;
  if (unit.role == UnitRole::kHeader || unit.role == UnitRole::kDelimiter) {
    if (has_picture_ && !headers_) headers_ = unit.start;
    has_delimiter_ |= unit.role == UnitRole::kDelimiter;
    return;
  }
  // In MPEG-2 and MPEG-4 a stamp goes with the picture, not with the headers in front of it.
  const bool by_picture = !HasLongStartCodes(codec_) && !stamp_;
  if (!has_picture_ && looks_into_video_ && (by_picture || BeginsStampedPacket(unit.start))) TakeStamp(unit.start);
  has_picture_ = true;
  headers_.reset();
}

// The latest in front of the frame. One that was left over has lost its frame, or was a second field's.
void FrameFinder::TakeStamp(const Start& start) {
  if (!HasStampFor(start)) return;
  do {
    stamp_ = stamps_.front();
    stamps_.pop_front();
  } while (!stamps_.empty() && stamps_.front().offset <= start.offset);
}

FrameFinder::Frame FrameFinder::Finish(uint64_t offset, uint64_t end) {
  const Bytes data = From(begin_->offset).first(offset - begin_->offset);
  const uint32_t pts = TimeOf(data);
  return {data, codec_, pts, std::min(begin_->position, stamp_before_ ? stamp_before_->position : UINT64_MAX), end};
}

// Stamps need only come every 0.7 s. The frames between can only be counted, in the order of decoding. Once that
// happens all are, so that no time comes twice: the decoders deal the times out to their pictures in rising order.
uint32_t FrameFinder::TimeOf(Bytes frame) {
  if (!has_key_frame_) {
    const VIDEO_CODEC_INFO info = ReadVideoInfo(codec_, frame);
    has_key_frame_ = info.frame_type == kFrameI;
    if (info.frame_rate >= 1 && info.frame_rate <= kSecond)
      interval_ = static_cast<uint32_t>(kSecond / info.frame_rate);
  }
  ++frames_since_stamp_;
  if (!stamp_) {
    if (!stamp_before_) return stamps_.empty() ? last_pts_.value_or(kMpeg2NoTime) : stamps_.front().dts - interval_;
    is_counting_ = first_dts_.has_value();
    return stamp_before_->dts + frames_since_stamp_ * interval_ + delay_;
  }
  const uint32_t interval = stamp_before_ ? (stamp_->dts - stamp_before_->dts) / frames_since_stamp_ : 0;
  if (interval != 0 && interval <= kSecond) interval_ = interval;
  stamp_before_ = stamp_;
  frames_since_stamp_ = 0;
  if (!has_key_frame_ || stamp_->pts - stamp_->dts > kSecond) return stamp_->pts;
  delay_ = first_dts_ ? std::min(delay_, stamp_->pts - *first_dts_) : stamp_->pts - stamp_->dts;
  if (!first_dts_) first_dts_ = stamp_->dts;
  return is_counting_ ? stamp_->dts + delay_ : stamp_->pts;
}

}  // namespace zelvo
