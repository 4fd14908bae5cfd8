/*
 * Replaces the pair kernel with one that hands both blocks to a single AVX2 call and leaves the
 * other kernels alone.
 */
#include "codecs/idct/idct_lanes.h"
#include "codecs/jpeg_decoder/jpeg_kernels.h"

#if ZELVO_LANES
void JPGDEC_fill_avx2(JpegDecoderKernels& kernels) {
  kernels.idct8x8_pair = [](uint8_t* first, uint32_t first_stride, uint8_t* second, uint32_t second_stride,
                            int16_t* coef) {
    idct::write_two_blocks<idct::Output::kStore>(coef, IdctRounders, first, first_stride, second, second_stride);
  };
}
#endif
