#include <algorithm>
#include <cstring>
#include <span>
#include <thread>

#include "ZelvoFile.h"
#include "common/BitReader.h"
#include "common/ByteReader.h"
#include "common/StartCode.h"
#include "common/StreamHeader.h"
#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/MPManager.h"
#include "src/ManageModule/Renderer.h"
#include "src/ManageModule/SdpParser.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"

namespace {

constexpr uint32_t kSessionPrefix = 12;  // in front of a pushed session text
constexpr int kOwnFormatLatency = 300;
constexpr uint8_t kVideoStream = 0xE0;
// Time stamps as the frames of these containers carry them.
constexpr uint32_t kMpegStampsPerMs = 45;
constexpr uint32_t kRtpStampsPerMs = 90;

bool IsEndMark(const _MP_STREAM_DATA_& data) {
  return !data.data && data.length == UINT32_MAX;
}

// False when nothing that can be pushed was recognised.
bool CheckHeadFromBuf(const uint8_t* data, uint32_t length, _VEK_MEDIAINFO_* header) {
  MULTIMEDIA_INFO found = {};
  if (Stream_Inspect(data, length, &found) != 0) return false;
  MakeMediaInfo(found, header);
  return header->system_format != kFormatNone;
}

// The first video packet with a time stamp, empty when there is none.
std::span<const uint8_t> SearchPtsInPes(std::span<const uint8_t> data) {
  for (size_t i = 0; (i = zelvo::FindStartCode(data, i)) + 7 < data.size(); ++i) {
    const uint8_t id = data[i + 3];
    if (id == kVideoStream && (data[i + 7] & 0x80)) return data.subspan(i);
    if (id == 0xBD || id == 0xBF) i += 6 + zelvo::ByteReader(data.subspan(i + 4, 2)).U16Be();
  }
  return {};
}

// The upper 32 bits of a video packet's time of display, also beside a time of decoding; -1 when it has none that
// holds.
int64_t PtsOfPes(std::span<const uint8_t> pes) {
  if (pes.size() < 14 || (pes[6] & 0xC0) != 0x80 || (pes[9] & 0xE1) != 0x21 || !(pes[11] & 1) || !(pes[13] & 1)) {
    return -1;
  }
  zelvo::BitReader bits(pes.subspan(9, 5));
  bits.Skip(4);
  int64_t stamp = bits.Read(3);
  for (const unsigned count : {15u, 14u}) {
    bits.Skip(1);  // marker
    stamp = stamp << count | bits.Read(count);
  }
  return stamp;
}

// The time stamp of an RTP packet that ends a picture, -1 for any other.
int64_t TimeOfRtp(std::span<const uint8_t> packet, uint32_t video_type) {
  if (packet.size() < 13) return -1;
  if (packet[1] != 0x9A && packet[1] != 0xA0 && packet[1] != (0x80 | video_type)) return -1;
  return zelvo::ByteReader(packet.subspan(4, 4)).U32Be();
}

}  // namespace

uint32_t CMPManager::InputData(const _MP_STREAM_DATA_* data, int channel) {
  if (!renderer_) return MP_E_NOT_READY;
  if (!data || (!IsEndMark(*data) && (!data->data || data->length == 0))) return MP_E_PARAMETER;
  FinishStop();
  if (!state_.header_known) {
    if (state_.is_file) return MP_E_ORDER;
    const uint32_t result = DetectFormat(*data);
    if (result != MP_OK || !state_.header_known || !IsEndMark(*data)) return result;
  }
  const uint32_t to = static_cast<uint32_t>(channel);
  if (IsEndMark(*data)) {
    state_.end_of_input = true;
    source_->InputData(data, to);
    if (AwaitsFirstPicture()) wakeup_.Notify();
    return MP_OK;
  }
  const _VEK_MEDIAINFO_& header = state_.media_header;
  if (state_.session_pending && header.version >= 0x102 && header.system_format == kFormatRtp &&
      header.session_text == 0x81) {
    return InputSession(*data);
  }
  state_.end_of_input = false;
  if (IsLive()) PaceLiveStream(data->data, data->length);
  if (at_end_ && IsFileLike()) GoOnBehindEnd();
  const uint32_t result = source_->InputData(data, to);
  const bool is_full = result == MP_E_NO_ROOM;
  const int64_t now = ZR_GetTickCount();
  if (!is_full) state_.last_input = now;
  state_.origin.Pushed({.data = {data->data, data->length},
                        .by = std::this_thread::get_id(),
                        .is_refused = is_full,
                        .is_playing = state_.status == MP_STATUS_PLAY,
                        .is_backwards = IsReverse()},
                       now);
  if (StandsStill() && !state_.origin.IsRecording() && (is_full || source_->IsHalfFull())) {
    state_.is_flooded = true;
    state_.last_look = 0;  // what waits is outdated
    decoder_->WakeVideo();
    wakeup_.Notify();
  }
  // The reading thread rests once everything was played, and while a pause waits for the first data.
  if (at_end_ || AwaitsFirstPicture()) wakeup_.Notify();
  return result;
}

// The text that describes the session comes before the first packet.
uint32_t CMPManager::InputSession(const _MP_STREAM_DATA_& data) {
  if (data.length <= kSessionPrefix) return MP_E_PARAMETER;
  const auto session = std::make_unique<_RTP_SESSION_IF_>();
  if (!ParseSessionText(data.data + kSessionPrefix, data.length - kSessionPrefix, session.get())) return MP_E_PARAMETER;
  state_.session_pending = false;
  SetSession(*session);
  return MP_OK;
}

void CMPManager::SetSession(const _RTP_SESSION_IF_& session) {
  if (const auto* video = FindDynamicStream(session, 1)) state_.video_payload_type = video->payload_type;
  splitter_->SetRTPSessionInfo(&session, 1, &state_.media_header);
}

bool CMPManager::IsDetecting() const {
  return !state_.is_file && !state_.header_known && sniffed_;
}

// Gathers the data of a stream without a usable header until its format shows, and then plays it.
uint32_t CMPManager::DetectFormat(const _MP_STREAM_DATA_& data) {
  if (!sniffed_) return MP_E_NOT_READY;
  const bool is_end = IsEndMark(data);
  _MP_STREAM_DATA_ rest = {1, is_end ? 0 : data.length, data.data};
  // A media header that comes late says more than the data behind it.
  const std::span bytes(rest.data, rest.length);
  StreamHeader late;
  _VEK_MEDIAINFO_ fields;
  if (rest.length == _VEK_MEDIAINFO_::kSize && ReadStreamHeader(bytes, &late) && ReadMediaHeader(bytes, &fields) &&
      TryOpenStream(fields) == MP_OK) {
    sniffed_.reset();
    return Play();
  }
  bool has_dropped = false;
  // A chunk may fill the buffer more than once.
  do {
    const uint32_t taken = std::min(rest.length, kSniffedSize - sniffed_length_);
    std::copy_n(rest.data, taken, sniffed_.get() + sniffed_length_);
    sniffed_length_ += taken;
    rest = {1, rest.length - taken, rest.data + taken};
    const bool is_last_look = is_end || sniffed_length_ == kSniffedSize;
    // Tiny chunks must not have everything gathered inspected again and again.
    if (!is_last_look && sniffed_length_ - inspected_length_ < inspected_length_ / 32) break;
    inspected_length_ = sniffed_length_;

    _VEK_MEDIAINFO_ header;
    if (CheckHeadFromBuf(sniffed_.get(), sniffed_length_, &header)) {
      if (!TraitsOfContainer(header.system_format).can_be_pushed) {
        sniffed_.reset();
        return MP_E_NOT_SUPPORTED;
      }
      if (TryOpenStream(header) == MP_OK) {
        const std::unique_ptr<uint8_t[]> gathered = std::move(sniffed_);
        Play();
        return InputBeginning({1, sniffed_length_, gathered.get()}, rest);
      }
    }
    has_dropped |= is_last_look && sniffed_length_ > 0;
    if (is_last_look) sniffed_length_ = inspected_length_ = 0;
  } while (rest.length > 0);
  if (has_dropped) decoder_->TellUnknownVideo(kChannelVideo);
  if (is_end) JudgePlayEnd(MP_E_DATA_USED_UP, end_left_);  // nothing will ever play
  return MP_OK;
}

// What told the format is the start of the stream: the first key frame, or the index of an MP4 stream. It has to
// fit, for the application won't push it again.
uint32_t CMPManager::InputBeginning(const _MP_STREAM_DATA_& gathered, const _MP_STREAM_DATA_& rest) {
  const uint64_t whole = uint64_t{gathered.length} + rest.length + _VEK_MEDIAINFO_::kSize;
  uint32_t room = 0;
  source_->GetBufferValue(MP_BUFFER_SOURCE, &room, kChannelVideo);
  if (whole > room) {
    const uint64_t wanted = std::min<uint64_t>(whole + 2 * kSniffedSize, UINT32_MAX);
    if (const uint32_t result = source_->SetBufferValue(MP_BUFFER_SOURCE, static_cast<uint32_t>(wanted), 0)) {
      return result;
    }
  }
  const uint32_t result = source_->InputData(&gathered, kChannelVideo);
  return result == MP_OK && rest.length > 0 ? source_->InputData(&rest, kChannelVideo) : result;
}

// Measures how evenly the time stamps of a live stream arrive.
void CMPManager::PaceLiveStream(const uint8_t* data, uint32_t length) {
  switch (SystemFormat()) {
    case kFormatProgramStream:
    case kFormatTransportStream:
      return SourceDataInterval(PtsOfPes(SearchPtsInPes({data, length})), kMpegStampsPerMs);
    case kFormatRtp:
      return SourceDataInterval(TimeOfRtp({data, length}, state_.video_payload_type), kRtpStampsPerMs);
    case kFormatOwn:
      return state_.reserve.Fix(kOwnFormatLatency);
  }
}

// In the container's own 32 bits, whose wrap is no jump.
void CMPManager::SourceDataInterval(int64_t stamp, uint32_t stamps_per_ms) {
  if (stamp >= 0) state_.reserve.Arrived(static_cast<uint32_t>(stamp), stamps_per_ms, ZR_GetTickCount());
}

uint32_t CMPManager::CompareMediaHeader(const uint8_t* header, uint32_t length, uint32_t* same) {
  if (!source_ || IsDetecting()) return MP_E_NOT_READY;
  if (!same || !header || length != _VEK_MEDIAINFO_::kSize) return MP_E_PARAMETER;
  _MP_MEDIA_INFO_ info = {};
  if (const uint32_t result = source_->GetMediaInfo(&info)) return result;
  StreamHeader other;
  ReadStreamHeader({header, length}, &other);
  const _MP_AUDIO_DESC_* const audio = info.audio[0];
  const uint32_t video_codec = info.video[0] ? info.video[0]->format : 0;
  *same = other.system_format == info.system_format && other.video_codec == video_codec &&
          (audio ? other.audio.format == audio->format && other.audio.channels == audio->channels &&
                       other.audio.bits_per_sample == audio->bits_per_sample &&
                       other.audio.sample_rate == audio->sample_rate && other.audio.bit_rate == audio->bit_rate
                 : other.audio.format == 0);
  return MP_OK;
}
