#include "codecs/svac/svac_motion.h"

#include <cstdlib>

namespace {

struct Scaled {
  int x, y;
};

int apart(Scaled a, Scaled b) {
  return std::abs(a.x - b.x) + std::abs(a.y - b.y);
}

[[gnu::always_inline]] inline SvacVector median_of(Scaled l, Scaled u, Scaled k) {
  const int lu = apart(l, u), uk = apart(u, k), kl = apart(k, l);
  const int median = std::max(std::min(lu, uk), std::min(std::max(lu, uk), kl));
  // An index, as branches would often be guessed wrong.
  const Scaled by_sides[] = {u, l, k, k}, chosen = by_sides[2 * (median == lu) + (median == uk)];
  return {static_cast<int16_t>(chosen.x), static_cast<int16_t>(chosen.y)};
}

// The block may lie wholly in the border, but no further out, where nothing would change. Its fractions are those of
// the vector as coded.
template <int SIZE>
[[gnu::always_inline]] inline bool SVACDEC_mc(const SVACDEC_simd_funcs& kernels, const SvacPart& part,
                                              const SvacPlace& place, int block) {
  const auto [mv, ref] = place.mb->motion[block];
  const SvacReference& reference = part.references[ref];
  const SvacView& from = reference.view;
  const ptrdiff_t stride = from.stride;
  const int left = 8 * (block & 1), top = 8 * (block >> 1);
  const int x = std::clamp(16 * place.x + left + (mv.x >> 2), -30, from.width + 29 - SIZE);
  const int y = std::clamp(16 * place.y + top + (mv.y >> 2), -18, from.height + 17 - SIZE);
  if (!reference.prepare((y + SIZE + 4) & ~1)) return false;

  const uint8_t *luma = from.luma + y * stride + x, *chroma = from.chroma + (y >> 1) * stride + (x & ~1);
  // The upper rows were read for the macroblocks above.
  if (block == 0) svac_prefetch_ahead(luma + 3 * stride, chroma + stride, stride, place.x);
  const SVACDEC_simd_funcs::Luma* by_phase = SIZE == 16 ? kernels.put_qpel_pixels_tab16 : kernels.put_qpel_pixels_tab8;
  by_phase[(mv.x & 3) + 4 * (mv.y & 3)](place.luma + top * stride + left, luma, stride);
  (SIZE == 16 ? kernels.inter_pred_put_chroma8x8 : kernels.inter_pred_put_chroma4x4)(
      chroma, place.chroma + top / 2 * stride + left, stride, mv);
  return true;
}

}  // namespace

SvacVector SVACDEC_fw_mv_pred_median(const SvacSlice& slice, int ref, SVACDEC_MV_ENTRY left, SVACDEC_MV_ENTRY above,
                                     SVACDEC_MV_ENTRY corner) {
  const SvacReference* references = slice.part->references;
  // Fields of the other parity, the even ones of the list, lie half a row off.
  const int parity_offset = !slice.field_picture ? 0 : slice.second_field ? -2 : 2;
  const auto offset = [&](int index) { return index & 1 ? 0 : parity_offset; };
  const auto scaled = [&](SVACDEC_MV_ENTRY from) -> Scaled {
    if (from.ref < 0) return {};
    const auto factor = static_cast<uint32_t>(references[ref].distance * references[from.ref].reciprocal);
    const auto scale = [&](int value, bool negative) {
      return static_cast<int32_t>(static_cast<uint32_t>(value) * factor + 256 - negative) >> 9;
    };
    return {scale(from.mv.x, from.mv.x < 0), scale(from.mv.y + offset(from.ref), from.mv.y < 0) - offset(ref)};
  };
  // Mostly all refer to the frame before, at a distance whose reciprocal is exact.
  if (!slice.field_picture && std::max({ref, left.ref, above.ref, corner.ref}) == 0 &&
      references[0].distance * references[0].reciprocal == 512) {
    return median_of({left.mv.x, left.mv.y}, {above.mv.x, above.mv.y}, {corner.mv.x, corner.mv.y});
  }
  return median_of(scaled(left), scaled(above), scaled(corner));
}

bool SVACDEC_inter_npred(const SVACDEC_simd_funcs& kernels, const SvacPart& part, const SvacPlace& place) {
  if (place.mb->kind == kSvacInter16x16 || place.mb->kind == kSvacSkipped)
    return SVACDEC_mc<16>(kernels, part, place, 0);
  for (int block = 0; block < 4; ++block) {
    if (!SVACDEC_mc<8>(kernels, part, place, block)) return false;
  }
  return true;
}
