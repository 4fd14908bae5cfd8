#pragma once

#include <cstdint>

// Resizes pictures of 32 bits a pixel, bilinear and from the top left corner. The last two pixels of a row repeat
// the one before them; nothing happens for less than three.

void POSTPROC_ZoomImageRGB32(const uint8_t* source, int source_width, int source_height, uint32_t* destination,
                             int width, int height);
void Shrink_Stretch(uint32_t* destination, int width, int height, const uint8_t* source, int source_width,
                    int source_height);
// Only when the application has set VEK_MMX_ENABLED_FLAG.
void ZoomImage(const uint8_t* source, int source_width, int source_height, uint32_t* destination, int width,
               int height);
// Pictures as pointers to their rows, with no pixels repeated.
void _Thum_BlitStretch(uint32_t* const* destination, int width, int height, const uint8_t* const* source,
                       int source_width, int source_height);
