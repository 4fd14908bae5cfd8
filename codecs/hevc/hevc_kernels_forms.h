#pragma once

#include <type_traits>

#include "codecs/hevc/hevc_kernels.h"

// What the files of the kernels share among themselves. They are compiled for several instruction sets, so all code
// here is inlined.

#define HEVC_INLINE [[gnu::always_inline]] inline
#define HEVC_INLINE_LAMBDA __attribute__((always_inline))

template <int DEPTH>
using HevcSample = std::conditional_t<DEPTH == 8, uint8_t, uint16_t>;
template <int DEPTH>
inline constexpr int kHevcSampleBytes = sizeof(HevcSample<DEPTH>);
template <int DEPTH>
inline constexpr int kHevcWhite = (1 << DEPTH) - 1;

template <int DEPTH>
HEVC_INLINE HevcSample<DEPTH>* hevc_samples(uint8_t* bytes) {
  return reinterpret_cast<HevcSample<DEPTH>*>(bytes);
}
template <int DEPTH>
HEVC_INLINE const HevcSample<DEPTH>* hevc_samples(const uint8_t* bytes) {
  return reinterpret_cast<const HevcSample<DEPTH>*>(bytes);
}

HEVC_INLINE int hevc_clip3(int low, int high, int value) {
  return value < low ? low : value > high ? high : value;
}
template <int DEPTH>
HEVC_INLINE HevcSample<DEPTH> hevc_clip_sample(int value) {
  return static_cast<HevcSample<DEPTH>>(hevc_clip3(0, kHevcWhite<DEPTH>, value));
}
HEVC_INLINE int16_t hevc_saturate(int value) {
  return static_cast<int16_t>(hevc_clip3(INT16_MIN, INT16_MAX, value));
}

// Each family's part of the table, in portable form.
template <int DEPTH>
void hevc_fill_transform(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_mc(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_deblock(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_sao(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_intra(HEVCDEC_pred_table& table);

// The same in vector forms, for 8 and 10 bits. Those of AVX2 leave out the slots where they would gain nothing.
template <int DEPTH>
void hevc_fill_transform_sse4(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_mc_sse4(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_deblock_sse4(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_sao_sse4(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_transform_avx2(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_mc_avx2(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_deblock_avx2(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_sao_avx2(HEVCDEC_dsp_table& table);
template <int DEPTH>
void hevc_fill_intra_sse4(HEVCDEC_pred_table& table);
