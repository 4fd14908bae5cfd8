/*
 * Provides the portable inner loops of intra prediction and puts them into the kernel table for 8,
 * 9 and 10 bits. hevc_intra_pred calls them in the order gather, smooth, then one predictor; they
 * share the reference layout in which index -1 is the corner.
 */
#include "codecs/hevc/hevc_intra_pred.h"

#include <algorithm>

namespace {

template <int DEPTH, int N>
struct Portable {
  using Sample = HevcSample<DEPTH>;

  static constexpr auto gather = hevc_gather_references<DEPTH, N>;

  // The last reference has no neighbour behind it and is copied. The corner is left to the caller.
  static void smooth(Sample* to, const Sample* side) {
    for (int i = 0; i < 2 * N - 1; ++i) to[i] = static_cast<Sample>((side[i - 1] + 2 * side[i] + side[i + 1] + 2) >> 2);
    to[2 * N - 1] = side[2 * N - 1];
  }

  static void pred_planar(Sample* dst, ptrdiff_t stride, const Sample* top, const Sample* left) {
    for (int y = 0; y < N; ++y) {
      for (int x = 0; x < N; ++x) {
        const int sum = (N - 1 - x) * left[y] + (x + 1) * top[N] + (N - 1 - y) * top[x] + (y + 1) * left[N];
        dst[y * stride + x] = static_cast<Sample>((sum + N) / (2 * N));
      }
    }
  }

  static int pred_dc(Sample* dst, ptrdiff_t stride, const Sample* top, const Sample* left) {
    // Starting at N, half the divisor 2N, rounds to nearest.
    int sum = N;
    for (int i = 0; i < N; ++i) sum += top[i] + left[i];
    const auto dc = static_cast<Sample>(sum / (2 * N));
    for (int y = 0; y < N; ++y) std::fill_n(dst + y * stride, N, dc);
    return dc;
  }

  static void pred_angular(Sample* dst, ptrdiff_t stride, const Sample* main, int angle, bool vertical) {
    const ptrdiff_t away = vertical ? stride : 1, along = vertical ? 1 : stride;
    for (int line = 0; line < N; ++line) {
      const int position = (line + 1) * angle, fraction = position & 31;
      const Sample* from = main + (position >> 5);
      for (int i = 0; i < N; ++i) {
        // Without a fraction from[i + 1] is not read; at angle 32 it would lie past the last
        // reference.
        dst[line * away + i * along] =
            fraction ? static_cast<Sample>(((32 - fraction) * from[i] + fraction * from[i + 1] + 16) >> 5) : from[i];
      }
    }
  }
};

}  // namespace

template <int DEPTH>
void hevc_fill_intra(HEVCDEC_pred_table& table) {
  hevc_fill_intra_with<DEPTH, Portable>(table);
}
template void hevc_fill_intra<8>(HEVCDEC_pred_table&);
template void hevc_fill_intra<9>(HEVCDEC_pred_table&);
template void hevc_fill_intra<10>(HEVCDEC_pred_table&);
