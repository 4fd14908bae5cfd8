/*
 * Builds a small interpolator inside memory that the caller provides and blends two YV12 pictures
 * into a third, plane by plane, accepting just the dimensions stored at creation.
 */
#include "src/ManageModule/MotionFlow.h"

#include <cstddef>
#include <new>

namespace {

// The average of both pictures. It follows no motion, so there is nothing to remember from pair to pair.
struct Interpolator {
  uint32_t width;
  uint32_t height;
};

constexpr uint32_t kMemory = 64;
static_assert(sizeof(Interpolator) <= kMemory);

// out must not overlap a or b, which __restrict promises.
void Average(const uint8_t* __restrict a, const uint8_t* __restrict b, uint8_t* __restrict out, size_t size) {
  // The operands widen to int, so nothing overflows, and the added 1 rounds halves up: 10 and 13
  // give 24 >> 1 = 12.
  for (size_t i = 0; i < size; ++i) out[i] = static_cast<uint8_t>((a[i] + b[i] + 1) >> 1);
}

}  // namespace

int MotionFlow_GetMemSize(MotionFlowMemory* memory, const MotionFlowParameters* parameters, int) {
  if (!memory || !parameters || parameters->width == 0 || parameters->height == 0) return 0;
  memory->size = kMemory;
  return 1;
}

int MotionFlow_Create(const MotionFlowMemory* memory, const MotionFlowParameters* parameters, int, void** handle) {
  if (!memory || !memory->data || memory->size < kMemory || !parameters || !handle) return 0;
  *handle = new (memory->data) Interpolator{parameters->width, parameters->height};
  return 1;
}

int MotionFlow_Process(void* handle, const MotionFlowParameters* parameters) {
  const auto* const flow = static_cast<const Interpolator*>(handle);
  if (!flow || !parameters || parameters->width != flow->width || parameters->height != flow->height) return 0;
  // Planes carry no padding: 1920 x 1080 means 2073600 luma bytes and 518400 for either chroma
  // plane.
  const size_t luma = size_t{flow->width} * flow->height;
  for (int i = 0; i < 3; ++i) {
    Average(parameters->previous->plane[i], parameters->current->plane[i], parameters->output->plane[i],
            i == 0 ? luma : luma / 4);
  }
  return 1;
}

int MotionFlow_ResetParam(void* handle) {
  return handle ? 1 : 0;
}
