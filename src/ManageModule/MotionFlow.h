#pragma once

#include <cstdint>

// Makes the picture that lies halfway between two. The caller gives the memory, GetMemSize says how much, and Create
// makes an interpolator in it. All four answer 1 for success.

struct MotionFlowMemory {
  void* data;
  uint32_t size;
};

// Planes of a YV12 picture.
struct MotionFlowPlanes {
  uint8_t* plane[3];
};

struct MotionFlowParameters {
  uint32_t width;
  uint32_t height;
  uint32_t pictures = 2;  // that go in
  uint32_t between = 1;   // that come out
  const MotionFlowPlanes* previous;
  const MotionFlowPlanes* current;
  uint32_t reserved[2];
  const MotionFlowPlanes* output;
};

int MotionFlow_GetMemSize(MotionFlowMemory* memory, const MotionFlowParameters* parameters, int level);
int MotionFlow_Create(const MotionFlowMemory* memory, const MotionFlowParameters* parameters, int level, void** handle);
int MotionFlow_Process(void* handle, const MotionFlowParameters* parameters);
// The next pair does not follow the last one.
int MotionFlow_ResetParam(void* handle);
