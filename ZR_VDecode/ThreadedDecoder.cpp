/*
 * Feeds frames to a codec that answers through a callback. DecodeOneFrame fills the next slot of a
 * ring with the frame and the crop and colours of that moment, and submits its record.
 * DecodeCallBack finds the slot again by the record's address, has the derived class write the
 * picture out, and passes the result to the user's callback. Create and Destroy replace the
 * instance but keep its buffers. The picture count of DecodeOneFrame stays 0, because pictures
 * come only through the callback.
 */
#include "ZR_VDecode/ThreadedDecoder.h"

#include <algorithm>

int32_t ThreadedDecoder::DecodeOneFrame(const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                                        _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
  if (!frame || !output || !pictures) return kVdecParameter;
  *output = {};
  *pictures = 0;
  if (!frame->stream || !frame->output || frame->stream_length == 0 || frame->picture_size == 0) return kVdecParameter;
  if (!decoder_) return kVdecNoInstance;
  if (frame->output_size < bytes_per_sample_ * ZR_VDEC_PictureRoom(size_.width, size_.height)) return kVdecParameter;

  // The slot is taken over without a check, so a frame still on its way must never be ten
  // submissions old.
  Submission& submission = submissions_[next_];
  submission.record = {};
  // The width is rounded up before it's multiplied: 1928 samples of two bytes need 2 * 1936 = 3872
  // bytes a row, while rounding 3856 bytes would add nothing.
  submission.record.picture[0] =
      PlanesInRoom(frame->output, bytes_per_sample_ * ((size_.width + 15) & ~15u), size_.height);
  submission.record.stream = frame->stream;
  submission.record.stream_length = frame->stream_length;
  submission.record.frame_info = submission.frame_info;
  submission.frame_info[0] = submission.frame_info[1] = 0;
  submission.picture = frame->output;
  submission.crop = crop_;
  submission.colours = colours_;
  Place(submission);
  submission.kind = KindOf({frame->stream, frame->stream_length});
  // Has to be cleared before the library call, since the callback may come before that call
  // returns.
  submission.answered = false;
  const int32_t result = library_.decode(decoder_, &submission.record);
  // A codec without threads answers the callback first, and then reports damage as its result too.
  if (result != int32_t{kCodecOk} && !submission.answered) return kVdecNotTaken;
  // A frame that wasn't taken leaves next_ alone, so its slot serves the next attempt.
  next_ = (next_ + 1) % submissions_.size();
  return kVdecOk;
}

int32_t ThreadedDecoder::OperateDecodeThreads(_ZR_VDEC_THREADS_OPERATE_ENU_ operation) {
  if (!decoder_) return kVdecNoInstance;
  switch (operation) {
    case kVdecFlush:
      library_.wait_all(decoder_);
      return kVdecOk;
    case kVdecDestroy:
      Destroy();
      return kVdecOk;
    default:
      return kVdecNotSupported;
  }
}

// The memory stays for the next instance: every seek to an open group makes one, and fresh pages cost more than the
// decoding.
void ThreadedDecoder::Destroy() {
  // Without an instance nothing happens, so it can be called repeatedly.
  if (decoder_) library_.wait_and_destroy(decoder_);
  decoder_ = nullptr;
}

int32_t ThreadedDecoder::Create(_VIDEO_DECODER_CREATE_PARAM_STRU& create, const _ZR_VDEC_INIT_INFO_STR_& init,
                                uint32_t threads, ZR_VDEC_CALLBACK callback, void* user) {
  // The old instance still uses the buffers that may be released below, so it has to go first.
  Destroy();
  uint32_t sizes[kCodecBufferCount] = {};
  void* buffers[kCodecBufferCount] = {};
  create.buffer_sizes = sizes;
  create.buffers = buffers;
  create.threads = threads;
  if (library_.get_memory_size(&create) != int32_t{kCodecOk}) return kVdecCodec;
  for (int i = 0; i < kCodecBufferCount; ++i) {
    GrowingBuffer& buffer = buffers_[i];
    // A buffer is kept only if it's large enough and less than about twice the need: one of 100
    // bytes serves a need of 51, but is released for 50.
    if (buffer.Capacity() < sizes[i] || buffer.Capacity() / 2 >= sizes[i]) buffer.Release();
    if (!buffer.Reserve(sizes[i])) return kVdecMemory;
    buffers[i] = buffer.Data();
  }
  if (library_.create(&create, &decoder_) != int32_t{kCodecOk} || !decoder_) {
    decoder_ = nullptr;
    return kVdecMemory;  // it has accepted the parameters above: threads are what it lacks
  }
  size_ = init;
  callback_ = callback;
  user_ = user;
  next_ = 0;
  // Comes last, so that an answer finds callback_, user_ and next_ already set.
  library_.set_callback(decoder_, DecodeCallBack, this);
  return kVdecOk;
}

void ThreadedDecoder::DecodeCallBack(int32_t result, _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU* record, void*, int32_t slot,
                                     void* user) {
  if (!user) return;
  auto* self = static_cast<ThreadedDecoder*>(user);
  // The record is a member of its submission, so its address alone identifies the slot; an unknown
  // record is ignored.
  const auto found = std::find_if(self->submissions_.begin(), self->submissions_.end(),
                                  [=](const Submission& submission) { return &submission.record == record; });
  if (found == self->submissions_.end()) return;
  _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ info = {};
  VdecOutput output = kVdecNothing;
  if (result == int32_t{kCodecOk}) {
    info.order = {record->attribute, found->kind == Kind::kRestart};
    info.colours = found->colours;
    output = self->WriteFrame(*found, slot, &info);
  } else if (result == 0) {
    // Zero is neither success nor an error: the output stays kVdecNothing, and the frame counts as
    // skipped only if KindOf had found a picture in it.
    info.order.skipped = found->kind != Kind::kNoPicture;
  } else {
    self->Failed(static_cast<uint32_t>(result));
    output = static_cast<uint32_t>(result) == kCodecDamagedData ? kVdecDamaged : kVdecStreamError;
  }
  found->answered = true;
  if (self->callback_) self->callback_(output, &info, self->user_);
}

void ThreadedDecoder::Pack(const Submission& frame, uint32_t row, uint32_t rows, uint32_t fields,
                           _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info) const {
  CodedPicture coded = {frame.record.picture[0], row, rows, fields, 0, 0, row, rows};
  const Crop& crop = frame.crop;
  // A crop that would leave nothing is ignored, separately for each direction. With 1088 rows and
  // a bottom crop of 8 the height becomes 1080.
  if (crop.left + crop.right < row) {
    coded.left = crop.left;
    coded.width = row - crop.left - crop.right;
  }
  if (crop.top + crop.bottom < rows) {
    coded.top = crop.top;
    coded.height = rows - crop.top - crop.bottom;
  }
  PackPicture(coded, frame.picture);
  info->width = coded.width;
  info->height = coded.height;
  info->size_changed = coded.width != size_.width || coded.height != size_.height;
}
