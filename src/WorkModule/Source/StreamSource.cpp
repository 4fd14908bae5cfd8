/*
 * Takes a stream that the application pushes and passes it on to the splitter through the stage's
 * ring buffer. OpenStream checks the header and connects the pin, InputData appends chunks, and
 * OutputData sends the header once and then delivers what has gathered. The two sides meet in
 * flags under one mutex: at_end_ and refused_ tell the reading side what happened while pushing,
 * useless_ and told_low_ decide when the application is asked for more. OpenStream has to come
 * before data is pushed or delivered.
 */
#include "src/WorkModule/Source/StreamSource.h"

#include <array>
#include <new>
#include <utility>

#include "common/ByteReader.h"
#include "common/CallbackMark.h"
#include "src/WorkModule/Source/BufferDelivery.h"
#include "src/WorkModule/Source/WaitingData.h"

std::shared_ptr<ISource> CreateStreamSource(ISourceStage* stage, uint32_t channel, int) {
  try {
    return std::make_shared<CStreamSource>(stage, static_cast<int>(channel));
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

CStreamSource::CStreamSource(ISourceStage* stage, int channel) : stage_(stage), channel_(channel) {}

void CStreamSource::ReportUnknownHeader() {
  constexpr MP_RUNTIME_INFO kUnknownHeader = {0, 1, 0, 0, 2};
  MP_RunTimeInfoCB function;
  void* user;
  {
    // The callback is copied and the lock released before the call, so that the application may
    // call back into this source.
    CMPLock lock(mutex_);
    function = run_time_info_;
    user = run_time_info_user_;
  }
  if (!function) return;
  CallbackMark mark(CallbackKind::kOther, stage_->GetPlayHandle());
  function(stage_->GetPlayHandle(), &kUnknownHeader, user, channel_);
}

uint32_t CStreamSource::OpenStream(const _MP_STREAM_DATA_* record, int* channels) {
  if (!record || !record->data || !channels || record->kind != 0 || record->length < _VEK_MEDIAINFO_::kSize) {
    return MP_E_PARAMETER;
  }
  StreamHeader header;
  const bool known = ReadStreamHeader({record->data, record->length}, &header);
  // A header that is known but implausible is reported and still opened; an unknown one is
  // reported and refused.
  if (!known || !header.is_plausible) ReportUnknownHeader();
  // Its splitter would take what is pushed for a path.
  if (!known || !TraitsOfContainer(header.system_format).can_be_pushed) return MP_E_NOT_SUPPORTED;

  *channels = 1;
  CMPLock lock(mutex_);
  if (!buffer_) buffer_ = stage_->GetCycleBuf(static_cast<uint32_t>(channel_));
  if (!buffer_) return MP_E_NO_MEMORY;
  buffer_->Reset();
  // Has to be set before the first bytes go in, so that it holds for the header as well.
  buffer_->NeedAddDataLen(header.system_format == kFormatRtp);
  // The fields below change only once the buffer has taken the header; on failure they keep their
  // earlier values.
  if (const uint32_t result = buffer_->InputData(record->data, record->length)) return result;
  header_ = header;
  video_ = {};
  video_.format = header.video_codec;
  audio_ = header.audio;
  is_open_ = true;
  header_sent_ = at_end_ = refused_ = told_low_ = false;
  const _PIN_PROP_ property = {header.system_format};
  return stage_->ConnectPin(channel_, &property);
}

uint32_t CStreamSource::Close() {
  CMPLock lock(mutex_);
  if (buffer_) buffer_->Reset();
  // The buffer belongs to the stage, so only the pointer is dropped. OpenStream asks for it again.
  buffer_ = nullptr;
  is_open_ = header_sent_ = false;
  header_ = {};
  video_ = {};
  audio_ = {};
  // The low buffer callback has to be registered again after closing, while the one for run time
  // information stays.
  low_buffer_ = {};
  return MP_OK;
}

uint32_t CStreamSource::InputData(const _MP_STREAM_DATA_* data, int) {
  constexpr uint32_t kEndOfStream = 0xFFFFFFFF;
  if (!data) return MP_E_PARAMETER;
  CMPLock lock(mutex_);
  // Null data with this length marks the end of the stream. It is accepted even before the stream
  // is open, hence its place ahead of the other checks.
  if (!data->data && data->length == kEndOfStream) {
    at_end_ = true;
    return MP_OK;
  }
  if (!buffer_) return MP_E_ORDER;
  if (!data->data || data->length == 0) return MP_E_PARAMETER;
  if (!is_open_) return MP_E_ORDER;
  const uint32_t result = buffer_->InputData(data->data, data->length);
  // OutputData needs to know this: if the splitter is waiting for more at the same time, neither
  // side could go on.
  if (result == MP_E_NO_ROOM) refused_ = true;
  // The stream goes on: a unit that isn't whole yet must wait for its rest again.
  if (result == MP_OK) at_end_ = false;
  return result;
}

void CStreamSource::SendMediaHeader(const StreamHeader& header) {
  // Room for the longest case. Without RTP the first four bytes aren't used for a length, and
  // Position gives the size that is really sent.
  std::array<uint8_t, 4 + _VEK_MEDIAINFO_::kSize> framed;
  zelvo::ByteWriter out(framed);
  // RTP data has its length in front, and so has the header.
  if (header.system_format == kFormatRtp) out.U32Le(_VEK_MEDIAINFO_::kSize);
  out.Bytes(header.bytes);
  uint32_t left = 0;
  stage_->DoOutput(channel_, framed.data(), static_cast<uint32_t>(out.Position()), &left);
}

void CStreamSource::TellLowBuffer(CCycleBuf& buffer) {
  LowBufferCallback low;
  uint32_t waiting;
  {
    CMPLock lock(mutex_);
    uint8_t* data;
    buffer.GetData(&data, &waiting);
    low = low_buffer_;
    // Bytes that the splitter couldn't use count as none. With a threshold of 1000 and useless_ at
    // 5000, the application is told at 5000 waiting bytes but not at 6000.
    if (!low.function || told_low_ || (waiting > low.threshold && waiting != useless_)) return;
    // Set before the lock is released, so that the callback comes once until ResetSourceBufFlag or
    // OpenStream clears it.
    told_low_ = true;
  }
  CallbackMark mark(CallbackKind::kOther, stage_->GetPlayHandle());
  low.function(stage_->GetPlayHandle(), waiting, low.user);
}

uint32_t CStreamSource::OutputData(int) {
  std::unique_lock lock(mutex_);
  CCycleBuf* const buffer = buffer_;
  if (!buffer || !is_open_) return MP_E_ORDER;
  // Marked as sent while the lock is still held, so that a second call can't send the header
  // again.
  const bool send_header = !std::exchange(header_sent_, true);
  const StreamHeader header = header_;
  lock.unlock();
  if (send_header) SendMediaHeader(header);
  TellLowBuffer(*buffer);
  lock.lock();

  // Looked at after the callback, in which the application may have pushed data or declared the
  // end.
  if (at_end_) {
    const Delivery last = DeliverLast(lock, *stage_, channel_, *buffer);
    // Nothing was used and nothing is left, yet there is an error. At the end this means that the
    // data is used up, as does a rest that would need more bytes to be whole.
    const bool refused = last.used + last.left == 0 && last.result != MP_OK;
    return last.WantsMore() || refused ? uint32_t{MP_E_DATA_USED_UP} : last.result;
  }
  // Taken and cleared before delivery, so that a refusal during it counts for the next call.
  const bool was_refused = std::exchange(refused_, false);
  const Delivery done = Deliver(lock, *stage_, channel_, *buffer);
  // TellLowBuffer compares this with the waiting bytes on the next call; new data makes the two
  // differ.
  useless_ = done.WantsMore() ? done.left : 0;
  // A chunk found no room, and the splitter used nothing because it wants more. Without room being
  // made, both would wait for each other.
  if (was_refused && !done.emptied && done.used == 0 && done.WantsMore()) MakeRoom(*buffer);
  return done.result;
}

uint32_t CStreamSource::ReadData(_MP_DATA_* data, int channel) {
  CMPLock lock(mutex_);
  return PullData(buffer_, data, channel, [] { return uint32_t{MP_OK}; });
}

uint32_t CStreamSource::GetMediaInfo(_MP_MEDIA_INFO_* info) {
  if (!info) return MP_E_PARAMETER;
  CMPLock lock(mutex_);
  info->system_format = header_.system_format;
  if (header_.is_older || video_.format != 0) {
    info->video_count = 1;
    // Points into this object, so the description changes with the next OpenStream or Close. For a
    // track that is absent, the count in info is left as it came.
    info->video[0] = &video_;
  }
  if (header_.is_older || audio_.format != 0) {
    info->audio_count = 1;
    info->audio[0] = &audio_;
  }
  return MP_OK;
}

uint32_t CStreamSource::SetBufferValue(_MP_BUFFER_ kind, uint32_t value) {
  if (kind != MP_BUFFER_SOURCE) return MP_E_NOT_SUPPORTED;
  if (value < kMinSourceBuffer || value > kMaxSourceBuffer) return MP_E_PARAMETER;
  CMPLock lock(mutex_);
  return buffer_ ? buffer_->UpdateBufLen(value) : uint32_t{MP_OK};
}

uint32_t CStreamSource::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) {
  CMPLock lock(mutex_);
  if (!buffer_) return MP_E_ORDER;
  if (!value) return MP_E_PARAMETER;
  if (kind == MP_BUFFER_SOURCE) {
    *value = buffer_->GetCapacity();
    return MP_OK;
  }
  if (kind != MP_BUFFER_SOURCE_WAITING) return MP_E_NOT_SUPPORTED;
  uint8_t* data;
  uint32_t length;
  // A unit that is still incomplete counts as 0: with 1500 bytes of a 2000-byte program stream
  // packet, the application is told that nothing waits.
  buffer_->GetData(&data, &length);
  *value = IsDataWaiting(header_.system_format, {data, length}) ? length : 0;
  return MP_OK;
}

uint32_t CStreamSource::ClearBuffer(int) {
  CMPLock lock(mutex_);
  // The stream stays open and its header counts as sent, so pushing can go on without another
  // OpenStream.
  if (buffer_) buffer_->Reset();
  at_end_ = refused_ = false;  // that was said of what is dropped
  return MP_OK;
}

uint32_t CStreamSource::ResetSourceBufFlag(int) {
  CMPLock lock(mutex_);
  told_low_ = false;
  return MP_OK;
}

uint32_t CStreamSource::RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user) {
  CMPLock lock(mutex_);
  // told_low_ is left alone: if the earlier callback has been called, the new one stays silent
  // until the flag is reset.
  low_buffer_ = {function, user, threshold};
  return MP_OK;
}

uint32_t CStreamSource::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) {
  CMPLock lock(mutex_);
  // OpenStream may report its header through this, so it has to be registered before that to be
  // heard.
  run_time_info_ = function;
  run_time_info_user_ = user;
  return MP_OK;
}
