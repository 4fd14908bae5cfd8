#pragma once

#include <cstdint>

// Makes one progressive YV12 picture of the two fields of an interlaced one. The deinterlacer lives in a block of
// the caller's and remembers the picture before. Every function answers 1 when it did its work.

struct ZRDEI_PARAM {
  uint32_t width;   // at least 704 and a multiple of 16
  uint32_t height;  // of both fields, at least 480
  uint8_t* memory;
  uint32_t memory_size;  // written by ZRDEI_GetMemSize
};

// The first field is the upper one. A field is a block of lines of its own or every other line of a frame, which the
// output may replace.
struct ZRDEI_PROC_PARAM {
  const uint8_t* first[3];  // luma, then the chroma planes in the same order throughout
  const uint8_t* second[3];
  uint8_t* output[3];
  uint32_t luma_stride;  // from one line of a field to its next, at most twice the width
  uint32_t chroma_stride;
  uint32_t output_luma_stride;
  uint32_t output_chroma_stride;
  uint32_t mode;   // 0 follows motion, 1 interpolates
  uint32_t level;  // 2 to 6: the higher, the less mode 0 reacts to motion
};

uint32_t ZRDEI_GetMemSize(ZRDEI_PARAM* param);
uint32_t ZRDEI_Create(ZRDEI_PARAM* param, void** deinterlacer);
uint32_t ZRDEI_DeInterlaceProcess(void* deinterlacer, ZRDEI_PROC_PARAM* picture);
uint32_t ZRDEI_GetVersion();

// An earlier rule for the second field's lines, which trusts moving parts less. Writes rows lines, the first of them
// two below output; first_field begins with its second line.
void ZRDEI_deinterlace_3d_orign(int width, int stride, int output_stride, int rows, int level, const uint8_t* previous,
                                int previous_stride, const uint8_t* second_field, const uint8_t* first_field,
                                uint8_t* output);
