#pragma once

#include <cstdint>

// Deinterlacing of single planes whose fields lie apart.

// Weaves two fields of height / 2 lines and smooths the lines of one: of the second, or of the first with
// smooth_first. Nothing for an odd height or less than 4.
void POSTPROC_DeInterlaceYV12(const uint8_t* first, const uint8_t* second, uint8_t* destination, int width, int height,
                              int source_stride, int destination_stride, int smooth_first);
void Deinterlace(const uint8_t* first, const uint8_t* second, uint8_t* destination, int width, int height,
                 int source_stride, int destination_stride, int smooth_first);

// Computes lines 1 to rows of a plane from the picture before, the current one and the lines of the other field
// around them. A level above 2 makes it react less to motion.
void POSTPROC_DeInterlace_3D(int width, int stride, int rows, int level, const uint8_t* previous,
                             const uint8_t* current, const uint8_t* other_field, uint8_t* destination);
