/*
 * Parks the session that the application describes in request_, and adopts it in TakeSettings, so
 * that request_mutex_ guards only the handover and session_ is read without it. Adoption destroys
 * the front end. CreateFrontEnd equips the next one with the session's payload types, parameter
 * sets and media header. If a stream bears the two-video mark, the front end also learns the
 * SSRCs, and StreamIndexOf turns a frame's SSRC back into a place in the session.
 */
#include "src/WorkModule/Splitter/RTPSplitter.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <new>
#include <utility>

#include "common/BitReader.h"
#include "common/ByteReader.h"

namespace {

constexpr uint32_t kTwoVideoStreams = 0x82;  // as camera mark

std::span<const uint8_t> ConfigOf(const _RTP_SESSION_STREAM_& stream) {
  // The length comes with the session and may exceed the array, so it is capped at the array's
  // size.
  return {stream.config, std::min<size_t>(stream.config_length, sizeof(stream.config))};
}

// By its AudioSpecificConfig, which the encoder wrote.
bool IsStereoAac(const _RTP_SESSION_STREAM_& stream) {
  constexpr uint32_t kRateFollows = 15;
  zelvo::BitReader bits(ConfigOf(stream));
  bits.Skip(5);  // object type
  // A rate index of 15 is followed by the rate itself in 24 bits. The bytes 12 10 (hex) read as
  // object type 2, rate index 4 and channel configuration 2, which is stereo.
  if (bits.Read(4) == kRateFollows) bits.Skip(24);
  return bits.Read(4) == 2;
}

IDMX_SESSION DescribeSession(const _RTP_SESSION_IF_& session, const _VEK_MEDIAINFO_& header) {
  // A header may name a codec whose name in the text is unknown.
  const auto find = [&](uint32_t kind, uint32_t codec) {
    const _RTP_SESSION_STREAM_* const stream = FindDynamicStream(session, kind);
    // A stream whose codec contradicts the header counts as absent, so its payload type isn't
    // passed on.
    return stream && (stream->codec == codec || stream->codec == kCodecNone) ? stream : nullptr;
  };
  IDMX_SESSION described;
  if (const auto* video = find(1, header.video_codec)) {
    described.video_payload_type = video->payload_type;
    described.parameter_sets = ConfigOf(*video);
  }
  if (const auto* audio = find(0, header.audio_codec)) described.audio_payload_type = audio->payload_type;
  return described;
}

}  // namespace

uint32_t CRTPSplitter::SetRTPSessionInfo(const _RTP_SESSION_IF_* session, int flag,
                                         const _ZELVOSDK_VEK_MEDIAINFO_EX_* header) {
  if (!session || !header) return MP_E_PARAMETER;
  std::unique_ptr<Session> request;
  // With flag 0 the request stays null but is still marked as made, so that the next TakeSettings
  // removes the session in use.
  if (flag) {
    request.reset(new (std::nothrow) Session{*session, *header});
    if (!request) return MP_E_NO_MEMORY;
  }
  std::lock_guard lock(request_mutex_);
  request_ = std::move(request);
  requested_ = true;
  return MP_OK;
}

void CRTPSplitter::TakeSettings() {
  std::lock_guard lock(request_mutex_);
  // A null request_ alone can't tell "remove the session" from "nothing new"; requested_ does.
  if (!std::exchange(requested_, false)) return;
  session_ = std::move(request_);
  // The front end was set up for the former session and can't be carried over.
  DestroyFrontEnd();
}

uint32_t CRTPSplitter::StreamCount() const {
  // The count is capped at the array's size, as the loops below index the streams with it.
  return std::min<uint32_t>(session_->info.stream_count, std::size(session_->info.stream));
}

bool CRTPSplitter::HasMarkedSession() const {
  return session_ && std::any_of(session_->info.stream, session_->info.stream + StreamCount(),
                                 [](const auto& stream) { return stream.camera_mark == kTwoVideoStreams; });
}

void* CRTPSplitter::CreateFrontEnd() {
  IDMX_PARAM param = {};
  param.system_format = format_;
  if (HasMarkedSession()) {
    // One video track for each stream of the session, with its SSRC at the same index.
    param.video_tracks = StreamCount();
    param.audio_tracks = 1;
    param.private_tracks = 1;
    for (uint32_t i = 0; i < param.video_tracks; ++i) param.ssrc[i] = session_->info.stream[i].ssrc;
  }
  void* const front_end = IDMX_CreateHandle(&param);
  if (!front_end || !session_) return front_end;
  IDMX_SetSession(front_end, DescribeSession(session_->info, session_->header));

  // The source's own header may have gone to the front end before this one. Of the sound it names the codec only.
  _VEK_MEDIAINFO_ media = session_->header;
  // Runs only while the sample rate is missing: values in the header win, and the first AAC stream
  // with a clock rate ends the search.
  for (uint32_t i = 0; i < StreamCount() && media.sample_rate == 0; ++i) {
    const _RTP_SESSION_STREAM_& stream = session_->info.stream[i];
    if (stream.codec != kCodecAac) continue;
    media.sample_rate = stream.clock_rate;
    media.audio_channels = IsStereoAac(stream) ? 2 : 1;
    media.bits_per_sample = 16;
  }
  std::array<uint8_t, sizeof(uint32_t) + _VEK_MEDIAINFO_::kSize> header;
  // The front end gets the header as a block of its own, with its size in front as four
  // little-endian bytes.
  zelvo::ByteWriter(header).U32Le(_VEK_MEDIAINFO_::kSize);
  WriteMediaHeader(media, std::span(header).last<_VEK_MEDIAINFO_::kSize>());
  IDMX_INPUT input = {header.data(), uint32_t{header.size()}, 0};
  IDMX_InputData(front_end, &input);
  return front_end;
}

uint32_t CRTPSplitter::StreamIndexOf(const _IDMX_FRMAE_INFO& frame) const {
  // An SSRC that the session doesn't list counts as the first stream.
  uint32_t index = 0;
  if (!HasMarkedSession()) return index;
  for (uint32_t i = 0; i < StreamCount(); ++i) {
    if (session_->info.stream[i].ssrc == frame.video.stream_id) index = i;
  }
  return index;
}

uint32_t CRTPSplitter::ResetModual() {
  {
    std::lock_guard lock(request_mutex_);
    // A request not yet adopted goes too, or the next data would bring back a session from before
    // the reset.
    request_.reset();
    requested_ = false;
  }
  session_.reset();
  return CStandardSplitter::ResetModual();
}
