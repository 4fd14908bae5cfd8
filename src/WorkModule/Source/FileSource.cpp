/*
 * Opens a recorded file, has file analysis describe it, and feeds it to the splitter through the
 * stage. OpenFile reads the first bytes, settles the description and the media header, seeks to
 * the start of the data and connects the pin. After that OutputData pushes or ReadData pulls: both
 * put the media header into the stage's ring buffer ahead of the file's bytes, while a splitter
 * that reads the file itself is given only a path or a frame number. mutex_ guards the file and
 * delivery, index_mutex_ what the analysis and its thread write.
 */
#include "src/WorkModule/Source/FileSource.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <new>
#include <string_view>
#include <utility>

#include "common/CallbackMark.h"
#include "common/StreamHeader.h"

namespace {

constexpr uint32_t kDefaultBuffer = 0x200000;
constexpr int kIndexCallback = 1;
constexpr uint32_t kSmartCoded = 4;

// The file analysis has numbers of its own.
uint32_t ResultOf(uint32_t answer) {
  constexpr uint32_t kNoMemory = 0x80000004;
  return answer == 0 ? MP_OK : answer == kNoMemory ? MP_E_NO_MEMORY : MP_E_NOT_SUPPORTED;
}

uint32_t CodecOf(const FILEANA_INFO& info) {
  // A stream counts only when both the count and the pointer say so. The codec is compared by its
  // low 16 bits.
  return info.video_count && info.video[0] ? info.video[0]->codec & 0xFFFF : uint32_t{kCodecNone};
}

// What the splitter of AVI files can pass on.
bool IsPlayableAvi(const FILEANA_INFO& info) {
  // Without sound the video codec is not looked at; the lists below apply only to files with
  // audio.
  if (!info.audio_count || !info.audio[0]) return true;
  const uint32_t audio = info.audio[0]->codec & 0xFFFF;
  const uint32_t video = CodecOf(info);
  return (audio == kCodecG711U || audio == kCodecG711A || audio == kCodecAac || audio == kCodecNone) &&
         (video == kCodecMpeg4 || video == kCodecH264);
}

}  // namespace

std::shared_ptr<ISource> CreateFileSource(ISourceStage* stage, uint32_t channel, int) {
  try {
    return std::make_shared<CFileSource>(stage, static_cast<int>(channel));
  } catch (const std::bad_alloc&) {
    return nullptr;
  }
}

CFileSource::CFileSource(ISourceStage* stage, int channel) : stage_(stage), channel_(channel) {}

uint32_t CFileSource::OpenFile(const char* path, int* channels) {
  // Checked ahead of Close, so a call with null arguments leaves an open file as it is.
  if (!path || !channels) return MP_E_PARAMETER;
  Close();
  // Opening a pipe would wait for whoever writes into it.
  std::error_code none;
  // The overload with an error code does not throw. A path that is missing or can't be examined
  // counts as not existing here and is left for ZR_OpenFile to judge.
  const std::filesystem::file_status status = std::filesystem::status(path, none);
  if (std::filesystem::exists(status) && !std::filesystem::is_regular_file(status)) return MP_E_NOT_SUPPORTED;
  uint32_t read;
  {
    // The lock ends with this block, because CheckFileInfoByFP may call the application through
    // TellIndex.
    CMPLock lock(mutex_);
    file_ = ZR_OpenFile(path, kOpenRead);
    if (!file_) return MP_E_END_OF_DATA;
    path_ = path;
    read = ZR_ReadFile(file_, static_cast<uint32_t>(header_.size()), header_.data());
  }
  // A file shorter than the media header is turned down before any analysis. Close is needed on
  // failure not just for the file: when registering the index callback fails, the handle is
  // already in analysis_ and is released there.
  if (const uint32_t result = read < header_.size() ? uint32_t{MP_E_NOT_SUPPORTED} : CheckFileInfoByFP()) {
    Close();
    return result;
  }
  SeekTo(data_start_);
  *channels = 1;
  const _PIN_PROP_ property = {system_format_};
  return stage_->ConnectPin(channel_, &property);
}

uint32_t CFileSource::Close() {
  void* analysis;
  {
    // Taking the handle out under the lock makes a late FileIndex_CallBack see that its library is
    // no longer ours and return. The release must wait until the lock is gone: the callback takes
    // index_mutex_ too, and each would wait for the other. The registered file_index_ stays, so it
    // holds for the next file as well.
    std::lock_guard lock(index_mutex_);
    analysis = std::exchange(analysis_, nullptr);
    description_ = {};
    index_.reset();
    index_was_kept_ = false;
    numbers_.reset();
    index_state_ = IndexState::kNone;
  }
  // Waits for the thread that builds the index, which may be calling us.
  if (analysis) FILEOP_Release(analysis);

  CMPLock lock(mutex_);
  ZR_CloseFile(std::exchange(file_, nullptr));
  if (buffer_) buffer_->Reset();
  // Only the pointer is dropped. The next file asks the stage again, since the answer may depend
  // on the kind of file.
  buffer_ = nullptr;
  header_ = {};
  header_delivered_ = end_of_file_ = false;
  blank_ = {};
  need_read_ = true;
  sought_frame_ = 0;
  reverse_ = {};
  reference_ = {};
  starts_.reset();
  system_format_ = kFormatNone;
  is_smart_ = false;
  return MP_OK;
}

// The analysis handle has one owner at a time: this method releases it on failure or when nobody
// wants an index, otherwise it passes to analysis_ and Close releases it.
uint32_t CFileSource::CheckFileInfoByFP() {
  void* analysis = nullptr;
  if (const uint32_t result = FILEOP_Create(&analysis)) return ResultOf(result);
  FILEANA_INFO info = {};
  uint32_t result = ResultOf(FILEOP_AnalzyeFile(analysis, path_.c_str(), &info));
  if (result == MP_OK && info.system_format == kFormatAvi && !IsPlayableAvi(info)) result = MP_E_NOT_SUPPORTED;
  if (result != MP_OK) {
    FILEOP_Release(analysis);
    return result;
  }
  StreamHeader header;
  // header_ still holds the first bytes of the file. If they are no media header, one built from
  // the analysis replaces them. If they are one, not of the older kind, and it names no audio, it
  // outranks what the analysis found.
  if (!ReadStreamHeader(header_, &header)) {
    FileInfo2MediaInfo(info);
  } else if (!header.is_older && header.audio.format == kCodecNone) {
    info.audio_count = 0;
  }
  system_format_ = info.system_format;
  zelvo::InputFile recording;
  OpenRecording(path_.c_str(), system_format_, &recording);
  file_size_ = recording.Size();
  data_start_ = info.data_start;
  is_smart_ = info.video_count && info.video[0] && (info.video[0]->flags & kSmartCoded);
  CopyFileInfo(info);

  bool wants_index;
  {
    std::lock_guard lock(index_mutex_);
    wants_index = file_index_ != nullptr;
    // Stored before the callback is registered, because FileIndex_CallBack drops every notice
    // whose library differs from analysis_.
    if (wants_index) analysis_ = analysis;
  }
  if (!wants_index) {
    FILEOP_Release(analysis);
    return MP_OK;
  }
  result = ResultOf(FILEOP_RegisterCallBack(analysis, kIndexCallback, Index_CallBack, this));
  // Else the key frames have yet to be found.
  if (result != MP_OK || !TraitsOfContainer(system_format_).has_index) return result;
  {
    std::lock_guard lock(index_mutex_);
    // Such a container needs no search for key frames, so the application is told at once, on the
    // thread that is still inside OpenFile.
    index_state_ = IndexState::kComplete;
  }
  TellIndex(MP_OK);
  return MP_OK;
}

void CFileSource::CopyFileInfo(const FILEANA_INFO& info) {
  std::lock_guard lock(index_mutex_);
  Description& is = description_;
  is.kind = info.filled;
  is.video_count = info.video_count;
  is.audio_count = info.audio_count;
  is.private_count = info.private_count;
  is.width = info.width;
  is.height = info.height;
  if (const FILEANA_VIDEO_INFO* video = info.video[0]) {
    // The two null pointers are the absolute times, set below only if the analysis has them. For
    // an AVI file last_frame arrives as a count: 100 becomes 99, and 0 stays 0.
    is.video = {video->codec,    video->first_frame, video->last_frame, video->start_time,
                video->end_time, video->flags,       nullptr,           nullptr};
    // Of an AVI file the analysis tells how many frames there are, and counts from 0.
    if (info.system_format == kFormatAvi && is.video.last_frame > 0) --is.video.last_frame;
    if (video->absolute_start) {
      is.start = *video->absolute_start;
      // Points at the copy inside description_, so it does not depend on the memory of the
      // analysis.
      is.video.absolute_start = &is.start;
    }
    if (video->absolute_end) {
      is.end = *video->absolute_end;
      is.video.absolute_end = &is.end;
    }
  }
  if (const FILEANA_AUDIO_INFO* audio = info.audio[0]) {
    is.audio = {static_cast<uint16_t>(audio->codec), static_cast<uint8_t>(audio->channels),
                static_cast<uint8_t>(audio->bits_per_sample), audio->sample_rate, audio->bit_rate};
  }
}

// The splitters want a media header in front of every file. It keeps none of the file's bytes: they search it for start
// codes like all that follows.
void CFileSource::FileInfo2MediaInfo(const FILEANA_INFO& info) {
  _VEK_MEDIAINFO_ header = {};
  std::memcpy(header.magic, "IMRZ", sizeof(header.magic));
  header.system_format = static_cast<uint16_t>(info.system_format);
  if (info.video_count && info.video[0]) header.video_codec = static_cast<uint16_t>(info.video[0]->codec);
  if (info.audio_count && info.audio[0]) {
    const FILEANA_AUDIO_INFO& audio = *info.audio[0];
    header.audio_codec = static_cast<uint16_t>(audio.codec);
    header.audio_channels = static_cast<uint8_t>(audio.channels);
    header.bits_per_sample = static_cast<uint8_t>(audio.bits_per_sample);
    header.sample_rate = audio.sample_rate;
    header.audio_bit_rate = audio.bit_rate;
  }
  // Overwrites the bytes OpenFile read into header_. The file's data are read afresh, from
  // data_start_ on.
  WriteMediaHeader(header, header_);
}

void CFileSource::Index_CallBack(void* library, const char* text, void* user) {
  static_cast<CFileSource*>(user)->FileIndex_CallBack(library, text);
}

void CFileSource::FileIndex_CallBack(void* library, const char* text) {
  const std::string_view notice = text ? text : "";
  // Notices are told apart by their exact text. Any unknown one, null included, sets the state
  // back to kNone. Only the complete index is reported as MP_OK; a revised one also gives
  // MP_E_END_OF_DATA.
  const bool complete = notice == "Index createdone!!";
  {
    std::lock_guard lock(index_mutex_);
    if (library != analysis_) return;  // closed meanwhile
    index_state_ = complete                     ? IndexState::kComplete
                   : notice == "Index revise!!" ? IndexState::kRevised
                                                : IndexState::kNone;
  }
  // Copied here already, so that the first seek needn't wait for it.
  Index index;
  if (complete && GetFileIndexByFP(&index) == MP_OK) {
    uint32_t first[2] = {}, last[2] = {};
    // Of the four numbers only last[0] is used, as the count for numbering the pictures.
    FILEOP_GetFrameNum(library, &first[0], &first[1], &last[0], &last[1]);
    NumberPictures(index, last[0]);
  }
  TellIndex(complete ? MP_OK : MP_E_END_OF_DATA);
}

void CFileSource::TellIndex(uint32_t result) {
  MP_FileIndexCB function;
  void* user;
  {
    // Function and user are copied together so that they belong to each other, and the call is
    // made without the lock: the application may call back into methods such as GetMediaInfo,
    // which take this non-recursive mutex.
    std::lock_guard lock(index_mutex_);
    function = file_index_;
    user = file_index_user_;
  }
  if (!function) return;
  CallbackMark mark(CallbackKind::kOther, stage_->GetPlayHandle());
  function(stage_->GetPlayHandle(), static_cast<int>(result), user);
}

uint32_t CFileSource::RegisterFileIndexCB(MP_FileIndexCB function, void* user) {
  std::lock_guard lock(index_mutex_);
  // A callback can't be replaced directly; null must be registered first. CheckFileInfoByFP looks
  // for it once, so one registered after OpenFile does not start an index for that file.
  if (function && file_index_) return MP_E_ORDER;
  file_index_ = function;
  file_index_user_ = user;
  return MP_OK;
}

uint32_t CFileSource::GetMediaInfo(_MP_MEDIA_INFO_* info) {
  if (!info) return MP_E_PARAMETER;
  std::lock_guard lock(index_mutex_);
  const Description& is = description_;
  info->kind = is.kind;
  info->system_format = system_format_;
  info->video_count = is.video_count;
  info->private_count = is.private_count;
  // The pointers handed out lead into description_, which Close resets; the lock covers only the
  // filling of info.
  info->video[0] = is.video_count ? &CurrentVideo() : nullptr;
  info->audio_count = is.audio_count;
  info->audio[0] = is.audio_count ? &is.audio : nullptr;
  return MP_OK;
}

uint32_t CFileSource::GetVideoResolution(uint32_t* width, uint32_t* height) {
  std::lock_guard lock(index_mutex_);
  if (width) *width = description_.width;
  if (height) *height = description_.height;
  return MP_OK;
}

// The ring buffer belongs to the stage, which asks back what kind of file it is for.
CCycleBuf* CFileSource::Buffer() {
  // A null answer is not remembered as final: the next call asks the stage again.
  if (!buffer_) buffer_ = stage_->GetCycleBuf(static_cast<uint32_t>(channel_));
  return buffer_;
}

// Reads on into the free part of the buffer.
uint32_t CFileSource::Fill(CCycleBuf& buffer) {
  uint8_t* area = nullptr;
  uint32_t size = 0;
  buffer.GetWriteBufandSize(&area, &size);
  // A full buffer is not the end of the file. Reading 0 bytes into it would look like one below.
  if (size == 0) return MP_OK;
  const uint32_t read = ZR_ReadFile(file_, size, area);
  // Counted as written before the test for blank room, so the last piece is in the buffer even
  // when it ends the data.
  buffer.SetWritedSize(read);
  return read == 0 || blank_.Begins({area, read}) ? MP_E_END_OF_DATA : MP_OK;
}

// frame: counted from 1, 0 for the next one; and then 0 when it is no key frame.
uint32_t CFileSource::AskSplitter(uint32_t* frame) {
  // The path travels as if it were a block of data, its length without the terminating null.
  return stage_->DoOutput(channel_, reinterpret_cast<uint8_t*>(path_.data()), static_cast<uint32_t>(path_.size()),
                          frame);
}

// Reads on when the splitter wants more than it had, and offers it what is there.
Delivery CFileSource::ReadOn(std::unique_lock<CMPMutex>& lock, CCycleBuf& buffer) {
  // Once set, end_of_file_ stops further reading here, and the rest of the buffer goes out through
  // DeliverLast.
  if (need_read_ && !end_of_file_) end_of_file_ = Fill(buffer) == MP_E_END_OF_DATA;
  const Delivery done =
      end_of_file_ ? DeliverLast(lock, *stage_, channel_, buffer) : Deliver(lock, *stage_, channel_, buffer);
  // The result belongs to data that are gone, so it must not overwrite need_read_ as it now
  // stands.
  if (done.emptied) return done;  // and positioned anew
  need_read_ = done.WantsMore();
  // The splitter wants more, took nothing, and the buffer is full: the next Fill would read
  // nothing and the same call would repeat forever.
  if (need_read_ && done.used == 0 && buffer.GetAvailableBufSize() == 0) MakeRoom(buffer);
  return done;
}

uint32_t CFileSource::OutputData(int) {
  std::unique_lock lock(mutex_);
  if (!file_) return MP_E_PARAMETER;
  CCycleBuf* const buffer = Buffer();
  if (!buffer) return MP_E_NO_MEMORY;
  if (IsReadBySplitter()) {
    // The path is not among what mutex_ guards, so the stage can work without the lock.
    lock.unlock();
    uint32_t next = 0;
    return AskSplitter(&next);
  }
  // The exchange yields the old value, so whichever of OutputData and ReadData comes first puts
  // the header in, and the other skips it.
  if (!std::exchange(header_delivered_, true)) {
    if (const uint32_t result = buffer->InputData(header_.data(), static_cast<uint32_t>(header_.size()))) return result;
  }
  const Delivery done = ReadOn(lock, *buffer);
  // The end is reported only when the file is read out and the splitter still wants more; until
  // then its own result is passed on.
  return done.WantsMore() && end_of_file_ ? uint32_t{MP_E_END_OF_DATA} : done.result;
}

uint32_t CFileSource::ReadData(_MP_DATA_* data, int channel) {
  CMPLock lock(mutex_);
  if (IsReadBySplitter()) {
    if (!data) return MP_E_PARAMETER;
    // Gives the address of the member itself, not a copy: four bytes with the frame number, in
    // place of file data.
    data->data = reinterpret_cast<uint8_t*>(&sought_frame_);
    data->length = sizeof(sought_frame_);
    return MP_OK;
  }
  CCycleBuf* const buffer = file_ ? Buffer() : nullptr;
  // It goes first, also when a search comes before the first push: behind file data it would lie in the middle of them.
  if (buffer && !std::exchange(header_delivered_, true)) {
    if (const uint32_t result = buffer->InputData(header_.data(), static_cast<uint32_t>(header_.size()))) return result;
  }
  return PullData(buffer, data, channel, [&] {
    // Room comes first, since Fill answers MP_OK for a full buffer without having read anything.
    if (buffer->GetAvailableBufSize() == 0) MakeRoom(*buffer);
    return Fill(*buffer);
  });
}

uint32_t CFileSource::ClearBuffer(int channel) {
  if (channel != 0) return MP_OK;
  CMPLock lock(mutex_);
  // Only buffered bytes are dropped; the file's position is not touched, and reading goes on from
  // there.
  if (buffer_) buffer_->Reset();
  need_read_ = true;
  // What was left of a group played in reverse went with the buffer, so its remaining byte count
  // must not be waited for.
  reverse_.group_done = true;
  reverse_.group_left = 0;
  return MP_OK;
}

uint32_t CFileSource::SetBufferValue(_MP_BUFFER_ kind, uint32_t value) {
  if (kind != MP_BUFFER_SOURCE) return MP_E_NOT_SUPPORTED;
  // A size out of range is no error; it becomes 0x200000 bytes, which is 2 MiB.
  if (value < kMinSourceBuffer || value > kMaxSourceBuffer) value = kDefaultBuffer;
  CMPLock lock(mutex_);
  return buffer_ ? buffer_->UpdateBufLen(value) : uint32_t{MP_OK};
}

uint32_t CFileSource::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) {
  if (kind != MP_BUFFER_SOURCE) return MP_E_NOT_SUPPORTED;
  CMPLock lock(mutex_);
  // There is no capacity to report until the ring buffer has been fetched from the stage.
  if (!buffer_) return MP_E_ORDER;
  *value = buffer_->GetCapacity();
  return MP_OK;
}
