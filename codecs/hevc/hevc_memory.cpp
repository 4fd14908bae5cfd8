/*
 * Places the decoder's whole state in buffers supplied by the caller. Layout walks through the
 * same sequence of allocations twice: first without memory, to learn the size of each buffer, then
 * with it, to construct the objects and set their pointers. Both walks must take the same steps in
 * the same order, or the measured sizes won't match what is carved. hevc_tear_down() ends the
 * lifetime of objects built here but doesn't free the buffers.
 */
#include <algorithm>
#include <memory>
#include <new>

#include "codecs/hevc/hevc_decoder.h"
#include "codecs/support/carver.h"

// One description of the buffers serves the size query and the creation. Nothing that grows with the picture is
// touched here, or needs to be: decoding writes whatever it reads.

namespace {

constexpr size_t kFullPictureBuffer = 47500000;
// The offsets' source is copied with the sample to the left, also of a plane's first.
constexpr size_t kPlaneLead = 64;

// An odd number of cache lines, so that the rows of a block don't crowd into few sets of the cache.
ptrdiff_t row_bytes(int samples, bool wide) {
  // The division rounds up to whole cache lines and | 1 makes the count odd: 30 lines become 31,
  // or 1984 bytes, while 31 stay as they are.
  return (((samples << wide) + kHevcOverread + 63) / 64 | 1) * 64;
}

class Layout {
 public:
  // Without buffers it only measures.
  Layout(const HevcLimits& limits, const HevcThreadPlan& plan, void* const* buffers, const uint32_t* sizes)
      : limits_(limits),
        plan_(plan),
        linesize_{row_bytes(limits.width8(), limits.high_bit_depth),
                  row_bytes(limits.width8() / 2, limits.high_bit_depth)},
        buffers_(buffers),
        sizes_(sizes) {}

  HEVCDEC_HANDLE* Carve() {
    NextBuffer();
    HEVCDEC_HANDLE* handle = Make<HEVCDEC_HANDLE>();
    // Away from their planes, whose pages stay untouched.
    const int pictures = limits_.max_refs + plan_.group_count + 1;
    for (int slot = 0; slot < pictures; ++slot)
      if (HEVCDEC_PICTURE* picture = Make<HEVCDEC_PICTURE>()) handle->dpb[handle->dpb_size++] = picture;
    for (int group = 0; group < plan_.group_count; ++group) {
      if (group > 0) NextBuffer();
      HEVCDEC_CONTEXT* ctx = CarveGroup(handle);
      if (handle) handle->groups[group].ctx = ctx;
    }
    for (int slot = 0; slot < pictures; ++slot) {
      // The size is tested before a picture is added, so a buffer can exceed the threshold by
      // almost one picture. With pictures of 20 MB, the third still joins at 40 MB and the fourth
      // opens a new buffer.
      if (slot == 0 || carver_.Needed() > kFullPictureBuffer) NextBuffer();
      HEVCDEC_PICTURE counted;
      CarvePicture(handle ? *handle->dpb[slot] : counted, slot);
    }
    // NextBuffer() records a size only on leaving a buffer, so the last one is recorded here.
    needed[buffer_] = static_cast<uint32_t>(carver_.Needed());
    return handle;
  }

  uint32_t needed[kCodecBufferCount] = {};

 private:
  void NextBuffer() {
    if (buffer_ >= 0) needed[buffer_] = static_cast<uint32_t>(carver_.Needed());
    ++buffer_;
    carver_ = buffers_ ? Carver(buffers_[buffer_], sizes_[buffer_]) : Carver();
  }

  // Yields null while measuring, so callers must check before they use the result.
  template <class T>
  T* Make() {
    T* place = carver_.Take<T>(1);
    return place ? new (place) T : nullptr;
  }

  // Rounds up: 1080 samples in blocks of 64 give (1079 >> 6) + 1 = 17.
  static size_t Blocks(int samples, int log2_size) { return static_cast<size_t>(((samples - 1) >> log2_size) + 1); }

  HEVCDEC_CONTEXT* CarveGroup(HEVCDEC_HANDLE* handle) {
    const int log2_ctb = std::max(limits_.log2_ctb_size, kHevcMinLog2Ctb);
    const size_t ctb_rows = Blocks(limits_.height, log2_ctb);
    HEVCDEC_CONTEXT counted;
    HEVCDEC_CONTEXT* made = Make<HEVCDEC_CONTEXT>();
    // While measuring, the assignments below go to a local context, so both walks run the same
    // code.
    HEVCDEC_CONTEXT& ctx = made ? *made : counted;
    ctx.handle = handle;
    ctx.limits = limits_;
    std::ranges::copy(linesize_, ctx.linesize);
    ctx.above = carver_.Take<HEVCDEC_MV_FIELD>(Blocks(limits_.width8(), 2));
    ctx.left = carver_.Take<HEVCDEC_MV_FIELD>(Blocks(limits_.height8(), 2));
    ctx.above_left = carver_.Take<HEVCDEC_MV_FIELD>(Blocks(limits_.height8(), 2));
    ctx.ctbs = carver_.Take<HevcCtb>(Blocks(limits_.width, log2_ctb) * ctb_rows);
    ctx.motion_field_width = static_cast<int>(Blocks(limits_.width, 4));
    ctx.sao_source = carver_.Take<HevcSaoSource>(2);
    for (int c = 0; c < 3; ++c)
      for (uint8_t*& line : ctx.sao_lines[c]) line = TakeRows(c, 1);
    if (plan_.thread_mode & kHevcJobPools) {
      ctx.substream_offset = carver_.Take<size_t>(ctb_rows + 1);
      int32_t* entries = carver_.Take<int32_t>(ctb_rows);
      if (auto* pool = carver_.Take<HEVCDEC_JOB_POOL>(1)) ctx.job_pool = new (pool) HEVCDEC_JOB_POOL(entries);
    }
    for (int instance = 0; instance < plan_.instance_count; ++instance) {
      // The first instance shares the buffer of its group; each further one gets its own.
      if (instance > 0) NextBuffer();
      ctx.locals[instance] = ctx.local = Make<HEVCDEC_LOCAL_CONTEXT>();
      if (made) ctx.local->ctx = made;
    }
    return made;
  }

  uint8_t* TakeRows(int c, int rows) {
    // The returned pointer lies past the lead, so the bytes just before the first row belong to
    // the allocation.
    uint8_t* start = carver_.Take<uint8_t>(kPlaneLead + static_cast<size_t>(linesize_[c > 0] * rows));
    return start ? start + kPlaneLead : nullptr;
  }

  void CarvePicture(HEVCDEC_PICTURE& picture, int slot) {
    picture.slot = static_cast<int8_t>(slot);
    picture.motion_field = carver_.Take<HevcColMotion>(Blocks(limits_.width, 4) * Blocks(limits_.height, 4));
    for (int c = 0; c < 3; ++c) picture.data[c] = TakeRows(c, limits_.height8() >> (c > 0));
  }

  const HevcLimits& limits_;
  const HevcThreadPlan& plan_;
  const ptrdiff_t linesize_[2];
  void* const* buffers_;
  const uint32_t* sizes_;
  int buffer_ = -1;
  Carver carver_;
};

}  // namespace

void hevc_measure(const HevcLimits& limits, const HevcThreadPlan& plan, uint32_t* sizes) {
  Layout layout(limits, plan, nullptr, nullptr);
  layout.Carve();
  std::ranges::copy(layout.needed, sizes);
}

HEVCDEC_HANDLE* hevc_lay_out(const HevcLimits& limits, const HevcThreadPlan& plan, void* const* buffers,
                             const uint32_t* sizes) {
  uint32_t needed[kCodecBufferCount];
  hevc_measure(limits, plan, needed);
  // Checked before anything is constructed, so a failure leaves the buffers untouched. Buffers
  // that aren't needed may be null.
  for (int i = 0; i < kCodecBufferCount; ++i)
    if (needed[i] && (!buffers[i] || sizes[i] < needed[i])) return nullptr;
  HEVCDEC_HANDLE* handle = Layout(limits, plan, buffers, sizes).Carve();
  handle->limits = limits;
  handle->plan = plan;
  return handle;
}

void hevc_tear_down(HEVCDEC_HANDLE* handle) {
  for (const HEVCDEC_THREAD_GROUP& group : handle->groups)
    if (group.ctx && group.ctx->job_pool) std::destroy_at(group.ctx->job_pool);
  // The handle holds the list of pictures and groups, so it has to be destroyed last.
  for (int slot = 0; slot < handle->dpb_size; ++slot) std::destroy_at(handle->dpb[slot]);
  std::destroy_at(handle);
}
