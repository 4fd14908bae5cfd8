/*
 * Runs a frame through a codec library within one call. Create asks the library for its memory
 * size, allocates the block and makes the instance in it. DecodeOneFrame then checks the room,
 * lets the derived class place and decode the frame, packs each picture, deinterlaces it if need
 * be, and collects watermark and sequel last.
 */
#include "ZR_VDecode/SynchronousDecoder.h"

#include <algorithm>

#include "ZR_VDecode/PictureLayout.h"
#include "common/MediaTypes.h"

int32_t SynchronousDecoder::Create(const CodecLibrary& library, const _ZR_VDEC_INIT_INFO_STR_& init, uint32_t width,
                                   uint32_t* extension) {
  // The old instance lives in the block that is freed below, so it's forgotten first. Any failure
  // then leaves none, and DecodeOneFrame answers kVdecNoInstance.
  decoder_ = nullptr;
  size_ = init;
  _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
  create.width = width;
  create.height = init.height;
  create.extension = extension;
  if (!Succeeded(library.get_memory_size(&create))) return kVdecCodec;
  if (create.memory_size == 0) return kVdecParameter;
  memory_.reset();
  memory_.reset(ZR_Aligned_Calloc(create.memory_size, 64));
  if (!memory_) return kVdecMemory;
  create.memory = memory_.get();
  if (!Succeeded(library.create(&create, &decoder_))) decoder_ = nullptr;
  return decoder_ ? kVdecOk : kVdecCodec;
}

int32_t SynchronousDecoder::DecodeOneFrame(const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                                           _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
  if (!frame || !output || !pictures) return kVdecParameter;
  *output = {};
  *pictures = 0;
  if (!frame->stream || !frame->output || frame->stream_length == 0 || frame->picture_size == 0) return kVdecParameter;
  if (!decoder_) return kVdecNoInstance;
  // The two B types may yield up to three pictures, so the caller's buffer must hold three full
  // rooms for them.
  const uint32_t wanted = frame->frame_type == kFrameOneB || frame->frame_type == kFrameTwoB ? 3 : 1;
  const uint64_t room = ZR_VDEC_PictureRoom(size_.width, size_.height);
  if (frame->output_size < wanted * room) return kVdecParameter;

  output->order = Place(*frame);
  // The codec never sees a skipped frame: the call succeeds with no pictures.
  if (output->order.skipped) return kVdecOk;

  uint32_t frame_info[4] = {};
  _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU record = {};
  for (uint32_t i = 0; i < wanted; ++i) {
    record.picture[i] = PlanesInRoom(frame->output + i * room, size_.width, size_.height);
  }
  record.stream = frame->stream;
  record.stream_length = frame->stream_length;
  record.frame_info = frame_info;
  const uint32_t count = std::min(Decode(record, *frame), wanted);
  if (count == 0) return kVdecCodec;

  const Geometry as = GetGeometry(record);
  for (uint32_t i = 0; i < count; ++i) {
    // Picture i was decoded at i * room and moves to i * picture_size. Going upwards, with a
    // picture_size no larger than the room, a packed picture doesn't reach the planes of the next
    // one.
    uint8_t* const picture = frame->output + size_t{i} * frame->picture_size;
    const bool stacked = as.interlaced && as.fields == FieldLayout::kStacked;
    PackPicture({record.picture[i], as.row, as.rows, stacked ? 2u : 1u, 0, 0, as.width, as.height}, picture);
    // Works on the packed picture, so it has to follow PackPicture. A failure here leaves the
    // picture count at 0.
    if (as.interlaced && !deinterlacer_.DeinterlaceProcess(picture, as.width, as.height, as.fields)) return kVdecMemory;
  }
  output->width = as.width;
  output->height = as.height;
  output->size_changed = as.width != size_.width || as.height != size_.height;
  output->colours = colours_;
  GetWatermark(output);
  output->sequel = Sequel();
  *pictures = count;
  return kVdecOk;
}
