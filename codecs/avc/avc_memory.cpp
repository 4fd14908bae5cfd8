/*
 * Measures, lays out, clears and takes down the memory of one decoder inside buffers that the
 * caller owns. take_context and take_picture serve two passes: over a Carver without a buffer they
 * only add up sizes, over a real one they yield places. Both passes must therefore ask for the
 * same things in the same order. The layout pass cuts out every part first and constructs the
 * records in place afterwards. Tear-down runs destructors and leaves the buffers to the caller.
 */
#include "codecs/avc/avc_memory.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>

#include "codecs/support/carver.h"

namespace {

// Spare bytes before and behind the lines of samples that intra prediction reads: it looks at the corner samples too.
constexpr size_t kLineSpare = 64;

// Places for one thread's decoder. They are raw memory until set_up_context constructs or fills
// them.
struct ContextParts {
  AVCDEC_CONTEXT* ctx;
  AVCDEC_FRAME* frame;
  AVCDEC_MB_RECORD* records[2];
  uint8_t* lines[4];
  AVCDEC_MV* mvds[4];
  uint8_t* wm_chroma;
  uint8_t* wm_intra;
};

struct PictureParts {
  uint8_t* luma;
  uint8_t* chroma;
  AVCDEC_COL_REFS* col_ref;
  uint8_t* col_part;
  AVCDEC_MV* col_mv;
};

// Sizes derived from the picture's dimensions, in macroblocks, bytes or elements. For 1920x1088
// mb_width is 120 and mb_height 68, which makes wm_chroma 4 * 120 * 68 = 32640 and wm_intra 119 *
// 67 = 7973.
struct Geometry {
  explicit Geometry(const AvcSize& size)
      : mb_width(static_cast<size_t>(size.width) / 16),
        mb_height(static_cast<size_t>(size.height) / 16),
        line(static_cast<size_t>(size.width) + 2 * kAvcSideBorder),
        luma(line * (static_cast<size_t>(size.height) + 2 * kAvcLumaBorder)),
        wm_chroma(4 * mb_width * mb_height),
        wm_intra((mb_width - 1) * (mb_height - 1)) {}

  size_t mb_width;
  size_t mb_height;
  size_t line;
  size_t luma;
  size_t wm_chroma;
  size_t wm_intra;
  size_t MvdStride() const { return 4 * mb_width + 1; }
};

ContextParts take_context(Carver& carver, const Geometry& g) {
  ContextParts parts;
  parts.ctx = carver.Take<AVCDEC_CONTEXT>(1);
  parts.frame = carver.Take<AVCDEC_FRAME>(1);
  // One spare record at each end, so that indexes -1 and mb_width are valid once the pointers are
  // moved up by one.
  for (auto*& records : parts.records) records = carver.Take<AVCDEC_MB_RECORD>(g.mb_width + 2);
  for (auto*& line : parts.lines) line = carver.Take<uint8_t>(16 * g.mb_width + 2 * kLineSpare);
  // Four rows of cells and one more, because the pointers handed out begin at cell 1. At 1920
  // samples wide that is 4 * 481 + 1 = 1925.
  for (auto*& mvds : parts.mvds) mvds = carver.Take<AVCDEC_MV>(4 * g.MvdStride() + 1);
  parts.wm_chroma = carver.Take<uint8_t>(g.wm_chroma);
  parts.wm_intra = carver.Take<uint8_t>(g.wm_intra);
  return parts;
}

PictureParts take_picture(Carver& carver, const Geometry& g) {
  const size_t mbs = g.mb_width * g.mb_height;
  PictureParts parts;
  parts.luma = carver.Take<uint8_t>(g.luma);
  // Cb and Cr are interleaved, so a chroma line is as long as a luma line and there are half as
  // many.
  parts.chroma = carver.Take<uint8_t>(g.luma / 2);
  parts.col_ref = carver.Take<AVCDEC_COL_REFS>(mbs);
  parts.col_part = carver.Take<uint8_t>(mbs);
  parts.col_mv = carver.Take<AVCDEC_MV>(16 * mbs);
  return parts;
}

void set_up_context(AVCDEC_HANDLE* handle, int index, const AvcSize& size, const Geometry& g,
                    const ContextParts& parts) {
  AVCDEC_CONTEXT* ctx = new (parts.ctx) AVCDEC_CONTEXT();
  AVCDEC_FRAME* frame = new (parts.frame) AVCDEC_FRAME();
  handle->ctxs[index] = ctx;
  ctx->handle = handle;
  ctx->frame = frame;
  ctx->thread_index = index;
  ctx->ctx_threads = size.threads;
  ctx->width = size.width;
  ctx->height = size.height;
  ctx->mb_width = static_cast<int32_t>(g.mb_width);
  ctx->mb_height = static_cast<int32_t>(g.mb_height);
  ctx->max_refs = size.max_refs;
  ctx->line_stride = static_cast<int32_t>(g.line);
  ctx->mvd_stride = static_cast<int32_t>(g.MvdStride());
  ctx->slice_type = kAvcI;

  // The spare entries at both ends are filled too, so a look past the picture's edge finds default
  // values and not what the buffer held before.
  for (auto* records : parts.records) std::fill_n(records, g.mb_width + 2, AVCDEC_MB_RECORD{});
  for (auto* mvds : parts.mvds) std::fill_n(mvds, 4 * g.MvdStride() + 1, AVCDEC_MV{});
  ctx->row_records = parts.records[0] + 1;
  ctx->top_records = parts.records[1] + 1;
  // 128 is the middle of the 8-bit range, the value intra DC prediction uses when it has no
  // neighbours.
  for (uint8_t* line : parts.lines) std::memset(line, 128, 16 * g.mb_width + 2 * kLineSpare);
  ctx->intra_top_luma = parts.lines[0] + kLineSpare;
  ctx->intra_next_luma = parts.lines[1] + kLineSpare;
  ctx->intra_top_chroma = parts.lines[2] + kLineSpare;
  ctx->intra_next_chroma = parts.lines[3] + kLineSpare;
  // The four arrays go in pairs: list 0 gets 0 and 1, list 1 gets 2 and 3.
  for (int list = 0; list < 2; ++list) {
    ctx->mvd_row[list] = parts.mvds[2 * list] + 1;
    ctx->mvd_row_above[list] = parts.mvds[2 * list + 1] + 1;
  }

  frame->wm_chroma_buf = parts.wm_chroma;
  frame->wm_chroma_size = static_cast<int32_t>(g.wm_chroma);
  frame->wm_intra_buf = parts.wm_intra;
  frame->wm_intra_size = static_cast<int32_t>(g.wm_intra);
  std::fill(std::begin(frame->refs.long_refs), std::end(frame->refs.long_refs), int8_t{-1});
  // A frame_num is never negative, so -1 equals none that a stream can bring.
  frame->poc.prev_frame_num = -1;
  frame->poc.prev_ref_frame_num = -1;
}

}  // namespace

void avc_measure(const AvcSize& size, uint32_t* buffer_sizes) {
  const Geometry g(size);
  const int pictures = size.threads + size.max_refs;
  std::fill_n(buffer_sizes, kCodecBufferCount, 0u);

  Carver decoder;
  decoder.Take<AVCDEC_HANDLE>(1);
  for (int i = 0; i < size.threads; ++i) take_context(decoder, g);
  // A single thread gets no worker records. avc_lay_out makes the same choice, and the two must
  // stay alike.
  if (size.threads > 1) decoder.Take<AVCDEC_WORKER>(static_cast<size_t>(size.threads));
  buffer_sizes[0] = static_cast<uint32_t>(decoder.Needed());

  // Two pictures share a buffer. With 4 threads and 3 references there are 7 pictures, in buffers
  // 1 to 4, and the last one holds a single picture.
  for (int i = 0; i < pictures; i += 2) {
    Carver pool;
    // The records of all pictures lie at the front of the first pool buffer, with one more than
    // there are pictures.
    if (i == 0) pool.Take<AVCDEC_PICTURE>(static_cast<size_t>(pictures) + 1);
    for (int k = i; k < i + 2 && k < pictures; ++k) take_picture(pool, g);
    buffer_sizes[1 + i / 2] = static_cast<uint32_t>(pool.Needed());
  }
}

AVCDEC_HANDLE* avc_lay_out(const AvcSize& size, void* const* buffers, const uint32_t* buffer_sizes) {
  const Geometry g(size);
  const int pictures = size.threads + size.max_refs;

  // Everything is cut out before anything is built, so that a buffer too small leaves nothing to take down.
  Carver decoder(buffers[0], buffer_sizes[0]);
  auto* handle_part = decoder.Take<AVCDEC_HANDLE>(1);
  ContextParts contexts[kAvcMaxThreads];
  for (int i = 0; i < size.threads; ++i) contexts[i] = take_context(decoder, g);
  AVCDEC_WORKER* workers = size.threads > 1 ? decoder.Take<AVCDEC_WORKER>(static_cast<size_t>(size.threads)) : nullptr;
  // One question after the last cut covers all of them; no place may be written to before it.
  if (!decoder.Fits()) return nullptr;

  AVCDEC_PICTURE* records = nullptr;
  PictureParts parts[kAvcMaxPictures];
  for (int i = 0; i < pictures; i += 2) {
    Carver pool(buffers[1 + i / 2], buffer_sizes[1 + i / 2]);
    if (i == 0) records = pool.Take<AVCDEC_PICTURE>(static_cast<size_t>(pictures) + 1);
    for (int k = i; k < i + 2 && k < pictures; ++k) parts[k] = take_picture(pool, g);
    if (!pool.Fits()) return nullptr;
  }

  AVCDEC_HANDLE* handle = new (handle_part) AVCDEC_HANDLE();
  handle->thread_count = size.threads;
  handle->pic_count = pictures;
  handle->pictures = records;
  handle->watermark_ctx.store(-1);
  handle->accepting = true;
  for (int i = 0; i < size.threads; ++i) set_up_context(handle, i, size, g, contexts[i]);
  for (int i = 0; i <= pictures; ++i) {
    AVCDEC_PICTURE* picture = new (&records[i]) AVCDEC_PICTURE();
    // The extra record gets no planes here. Both its fields count as complete from the start, so a
    // wait on its progress has nothing to wait for.
    if (i == pictures) {
      picture->progress[0].store(kAvcComplete);
      picture->progress[1].store(kAvcComplete);
    } else {
      picture->luma = parts[i].luma;
      picture->chroma = parts[i].chroma;
      picture->col_ref = parts[i].col_ref;
      picture->col_part = parts[i].col_part;
      picture->col_mv = parts[i].col_mv;
    }
  }
  if (workers) {
    for (int i = 0; i < size.threads; ++i) new (&workers[i]) AVCDEC_WORKER();
    handle->workers = workers;
  }
  return handle;
}

// Works the sizes out again from the context, so they match what take_picture cut out, borders
// included.
void avc_clear_picture(const AVCDEC_CONTEXT& ctx, AVCDEC_PICTURE* picture) {
  const Geometry g({ctx.width, ctx.height, ctx.max_refs, ctx.ctx_threads});
  const size_t mbs = g.mb_width * g.mb_height;
  std::memset(picture->luma, 0, g.luma);
  std::memset(picture->chroma, 0, g.luma / 2);
  std::memset(picture->col_ref, 0, mbs * sizeof(AVCDEC_COL_REFS));
  std::memset(picture->col_part, 0, mbs);
  std::memset(picture->col_mv, 0, 16 * mbs * sizeof(AVCDEC_MV));
  picture->cleared = true;
}

// The order matters: each frame is reached through its context and each context through the
// handle, so the handle goes last. The picture count is raised by one for the extra record.
void avc_tear_down(AVCDEC_HANDLE* handle) {
  if (handle->workers) std::destroy_n(handle->workers, handle->thread_count);
  std::destroy_n(handle->pictures, handle->pic_count + 1);
  for (int i = 0; i < handle->thread_count; ++i) {
    std::destroy_at(handle->ctxs[i]->frame);
    std::destroy_at(handle->ctxs[i]);
  }
  std::destroy_at(handle);
}
