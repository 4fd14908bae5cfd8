#pragma once

#include <cstdint>

// Operations on whole YV12 pictures: a luma plane, then two chroma planes of half its width and height,
// without padding.

struct YUV_FRAME {
  uint8_t* y;
  uint8_t* u;
  uint8_t* v;
};

// Levels from 0 to 1, 0.5 changes nothing. 0 and an untouched picture for others.
uint32_t POSTPROC_AdustOneImageYV12(float brightness, float contrast, float hue, float saturation, int32_t samples,
                                    YUV_FRAME* planes);
// The same with everything in one record.
struct ADJ_PARAM {
  int32_t samples;
  YUV_FRAME planes;
  float brightness;
  float contrast;
  float hue;
  float saturation;
};
uint32_t ADJ_Process(ADJ_PARAM* param);

// Doubles the height by linear interpolation. 0 and nothing written for a width that isn't a multiple of 16,
// as with the next one.
int POSTPROC_VerInterpolateYV12(const uint8_t* source, uint8_t* destination, int width, int output_height);
// Doubles the height with a smoother filter, planes and strides given one by one.
void ZoomYUV_VertDouble(const uint8_t* const* source, uint8_t* const* destination, int width, int lines,
                        int source_stride, int destination_stride);
// Halves width and height.
int POSTPROC_QuarterDownSizeYV12(const uint8_t* source, uint8_t* destination, int width, int height);
// Makes one sample of columns x rows, at most kMostReduced each. Answers the new picture's size, which
// is even, and leaves out what fills no block.
constexpr uint32_t kMostReduced = 128;
struct PictureSize {
  uint32_t width;
  uint32_t height;
};
PictureSize POSTPROC_ReduceYV12(const uint8_t* source, uint8_t* destination, PictureSize size, uint32_t columns,
                                uint32_t rows);
void POSTPROC_SharpenYV12(uint8_t* picture, int width, int height, int level);
// Expands video-range samples to the full range.
int POSTPROC_YCScaleYV12(uint8_t* picture, int width, int height);
