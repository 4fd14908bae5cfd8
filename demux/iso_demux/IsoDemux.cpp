/*
 * Implements the calls of the demultiplexer on one block of the caller's memory: the Context lies
 * at its front, and the area behind it holds a file's index or a stream's buffers.
 * ISODemux_GetMemSize tells the block's size, ISODemux_Create builds the Context in it, and
 * ISODemux_Process turns to the file or the stream side by mode. ISODemux_Destroy runs the
 * destructor but frees no memory, so the block must stay until then.
 */
#include "demux/iso_demux/IsoDemux.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "common/MediaTypes.h"
#include "demux/iso_demux/Context.h"
#include "demux/iso_demux/FindMovie.h"

namespace zelvo::iso {

namespace {

// A frame, the index, and a movie fragment of some seconds. What isn't needed takes no memory.
constexpr uint32_t kStreamArea = 40 << 20;

uint32_t OpenMovie(const char* path, InputFile* file, MoviePlace* movie) {
  constexpr size_t kMaxPath = 255;
  if (!path || strnlen(path, kMaxPath + 1) > kMaxPath) return kIsoParameter;
  return file->Open(path) ? get_moov_size(*file, movie) : kIsoFileFailure;
}

// Reads the box tree, which then stays in the memory behind the context.
uint32_t read_index_info(Context& context, const MoviePlace& movie, std::span<uint8_t> area) {
  if (movie.size > area.size()) return kIsoFileFailure;  // the file has changed
  area = area.first(static_cast<size_t>(movie.size));
  if (context.file.ReadAt(movie.offset, area) != area.size()) return kIsoFileFailure;
  if (ByteReader(area).U32Be() == 1) return kIsoFileFailure;  // an index of more than 4 GiB
  // The movie refers to bytes in area, so the block must not be reused while the context lives.
  const uint32_t result = read_moov_box(area.subspan(Box::kHeader), false, &context.movie);
  LimitSamples(context.file.Size(), &context.movie);
  return result;
}

// No camera makes larger frames; what a damaged file says must not take all memory.
uint32_t FrameSize(const Movie& movie) {
  constexpr uint32_t kMost = 64 << 20;
  uint32_t largest = kIsoMaxFrame;
  for (const Kind kind : {kVideo, kAudio}) {
    if (const Track* track = movie.Of(kind)) largest = std::max(largest, track->LargestFrame());
  }
  // The head is added after the limit, so the answer lies between 8 MiB plus the head and 64 MiB
  // in all.
  return std::min(largest, kMost - SampleEntry::kMaxHead) + SampleEntry::kMaxHead;
}

uint32_t Create(const ISO_DEMUX_PARAM& param, Context& context, std::span<uint8_t> area) {
  context.mode = param.mode;
  if (param.mode == kIsoStream) {
    // The first 8 MiB take the frame that is given out, the 32 MiB behind them the index and the
    // fragments.
    context.stream.frame_area = area.first(kIsoMaxFrame);
    context.stream.index_area = area.subspan(kIsoMaxFrame);
    return kIsoOk;
  }
  MoviePlace movie;
  if (const uint32_t result = OpenMovie(param.path, &context.file, &movie)) return result;
  if (const uint32_t result = read_index_info(context, movie, area)) return result;
  context.output.frame_rate = iso_get_frame_rate(context.movie);
  return kIsoOk;
}

}  // namespace

}  // namespace zelvo::iso

using namespace zelvo::iso;

uint32_t IsoMediaCodec(uint32_t codec) {
  switch (codec) {
    case kIsoH264:
      return kCodecH264;
    case kIsoH265:
      return kCodecHevc;
    case kIsoMpeg4:
      return kCodecMpeg4;
    case kIsoAac:
      return kCodecAac;
    case kIsoG711A:
      return kCodecG711A;
    case kIsoG711U:
      return kCodecG711U;
    default:
      return kCodecNone;
  }
}

uint32_t ISODemux_GetMemSize(ISO_DEMUX_PARAM* param) {
  if (!param) return kIsoParameter;
  if (param->mode > kIsoStream) return kIsoNotSupported;
  uint64_t area = kStreamArea;
  if (param->mode == kIsoFile) {
    zelvo::InputFile file;
    MoviePlace movie;
    if (const uint32_t result = OpenMovie(param->path, &file, &movie)) return result;
    area = param->moov_size = movie.size;
  }
  param->memory_size = sizeof(Context) + area;
  return kIsoOk;
}

uint32_t ISODemux_Create(ISO_DEMUX_PARAM* param, void** handle) {
  if (!param || !handle || !param->memory) return kIsoParameter;
  if (param->mode > kIsoStream) return kIsoNotSupported;
  // In file mode the size of the index isn't known here; read_index_info compares it with the area
  // once the file is open.
  if (param->memory_size < sizeof(Context) + (param->mode == kIsoStream ? kStreamArea : 0)) return kIsoParameter;
  constexpr auto kDestroy = [](Context* context) { context->~Context(); };
  const std::span<uint8_t> block(static_cast<uint8_t*>(param->memory), param->memory_size);
  // Owns the context until it is handed out, so a failure in Create runs its destructor; the
  // memory stays the caller's.
  std::unique_ptr<Context, decltype(kDestroy)> context(new (param->memory) Context);
  if (const uint32_t result = Create(*param, *context, block.subspan(sizeof(Context)))) return result;
  param->frame_size = FrameSize(context->movie);
  *handle = context.release();
  return kIsoOk;
}

uint32_t ISODemux_Process(ISO_DEMUX_PROCESS_PARAM* param, void* handle) {
  if (!param || !handle) return kIsoParameter;
  auto& context = *static_cast<Context*>(handle);
  // Null unless the call succeeds, so an old output isn't taken for a new one.
  param->output = nullptr;
  // A stream that is located by time may come without data, so null is accepted in that case
  // alone.
  const bool needs_data = context.mode == kIsoFile || param->locate != kIsoByTime;
  if (!param->data && needs_data) return kIsoParameter;
  const uint32_t result =
      context.mode == kIsoFile ? get_frame_from_file(context, *param) : get_frame_from_stream(context, param);
  if (result != kIsoOk) return result;
  context.output.has_b_frames = context.movie.has_compositions ? 1 : 0;
  param->output = &context.output;
  return kIsoOk;
}

uint32_t ISODemux_Destroy(void* handle) {
  if (!handle) return kIsoParameter;
  static_cast<Context*>(handle)->~Context();
  return kIsoOk;
}

uint32_t ISODemux_Restart(void* handle) {
  if (!handle) return kIsoParameter;
  auto& context = *static_cast<Context*>(handle);
  context.stream.phase = Stream::Phase::kFindStart;
  context.stream.chosen = false;
  // Ticks above zero mean that video has played; read_traf_box then takes the time from the
  // fragments instead of counting on.
  context.stream.has_jumped = context.stream.ticks[kVideo] > 0;
  // A place in the file, such as 5000, then wraps to a huge number when data_offset is subtracted,
  // and read_traf_box falls back to places from the start of the fragment.
  context.stream.offset = uint64_t{1} << 62;  // no fragment is taken to lie where its file has it
  if (Track* const video = context.movie.Of(kVideo)) video->entry.superseded = false;
  return kIsoOk;
}

uint32_t ISODemux_End(void* handle) {
  if (!handle) return kIsoParameter;
  end_fragment(*static_cast<Context*>(handle));
  return kIsoOk;
}

bool ISODemux_HasUnknownVideo(void* handle) {
  // While no movie has been read there is no video track, and the answer is false.
  Track* const video = static_cast<Context*>(handle)->movie.Of(kVideo);
  return video && !IsKnown(*video);
}
