/*
 * Turns blocks of 8 x 8 samples into quantised coefficients and a mask of those that aren't 0,
 * with portable code and with x86 vector code. Both transforms take two passes and split eight
 * values into sums and differences of mirrored pairs. The portable one applies its factors in full
 * in each pass, rows first. The vector one starts with the columns, leaves a common scale out of
 * each row and makes up for it in the second pass. ChooseJpegKernels puts a set together from
 * processor features, and GetJpegKernels keeps one set for the whole process.
 */
#include "image/jpeg_kernels.h"

#include <cstdlib>
#include <initializer_list>

#include "common/CpuFeatures.h"

#if defined(__x86_64__)
#include <tmmintrin.h>
#endif

namespace {

// One pass over eight values. The odd half works with cosines of k x pi/16, the even half with those of
// pi/8 times the root of 2, all times 8192.
struct Pass {
  // Coefficients 1, 3, 5 and 7, in that order.
  int odd[4];
  int turned[2];  // 2 and 6, times the root of 2
  int flat[2];    // 0 and 4, times 1/8192 and the root of 2

  // A step of 1 walks along a row, 8 down a column. The results are still scaled up, and each
  // group has its own scale, so the caller has to shift each group differently.
  template <typename T>
  Pass(const T* in, int step) {
    auto at = [&](int i) { return static_cast<int>(in[i * step]); };
    // Even cosines are the same for values i and 7 - i, odd ones differ in sign only. So the even
    // coefficients need just these sums and the odd ones just the differences, four factors each
    // instead of eight.
    int sum0 = at(0) + at(7), sum1 = at(1) + at(6), sum2 = at(2) + at(5), sum3 = at(3) + at(4);
    int d0 = at(0) - at(7), d1 = at(1) - at(6), d2 = at(2) - at(5), d3 = at(3) - at(4);
    constexpr int c1 = 8034, c3 = 6811, c5 = 4551, c7 = 1598;
    odd[0] = d0 * c1 + d1 * c3 + d2 * c5 + d3 * c7;
    odd[1] = d0 * c3 - d1 * c7 - d2 * c1 - d3 * c5;
    odd[2] = d0 * c5 - d1 * c1 + d2 * c7 + d3 * c3;
    odd[3] = d0 * c7 - d1 * c5 + d2 * c3 - d3 * c1;
    int e0 = sum0 - sum3, e1 = sum1 - sum2;
    turned[0] = e0 * 10703 + e1 * 4433;
    turned[1] = e0 * 4433 - e1 * 10703;
    flat[0] = sum0 + sum3 + sum1 + sum2;
    flat[1] = sum0 + sum3 - sum1 - sum2;
  }
};

// Halves go up, for negative values too: with 4 bits, 24 becomes 2 and -24 becomes -1.
constexpr int Round(int64_t value, int bits) {
  return static_cast<int>((value + (int64_t{1} << (bits - 1))) >> bits);
}
constexpr int64_t kHalfRoot = 46341;  // cos(pi/4) times 65536

}  // namespace

// Transforms the rows into a wider buffer, then its columns back into the block. The fraction kept
// in between makes the row results too precise for rounding twice to matter much; the second pass
// shifts it out again.
void JPGENC_fdct_islow_ti(int16_t* block) {
  // Rows keep 4 bits of fraction.
  int rows[64];
  for (int y = 0; y < 8; ++y) {
    Pass pass(block + 8 * y, 1);
    int* out = rows + 8 * y;
    // Of the shift, 13 takes away the scale of the cosines and 1 is the half that belongs to each
    // pass; 4 bits less are shifted to keep the fraction.
    for (int i = 0; i < 4; ++i) out[2 * i + 1] = Round(pass.odd[i], 13 + 1 - 4);
    for (int i : {0, 1}) out[4 * i] = Round(pass.flat[i] * kHalfRoot, 16 + 1 - 4);
    for (int i : {0, 1}) out[4 * i + 2] = Round(pass.turned[i] * kHalfRoot, 13 + 16 + 1 - 4);
  }
  for (int x = 0; x < 8; ++x) {
    Pass pass(rows + x, 8);
    int16_t* out = block + x;
    for (int i = 0; i < 4; ++i) out[8 * (2 * i + 1)] = static_cast<int16_t>(Round(pass.odd[i], 13 + 1 + 4));
    // The product needs 64 bits. With all samples at -128, each row gives -5793 here, their sum is
    // -46344, and times 46341 that is -2147627304, just below the range of an int. The shift by 21
    // makes it -1024.
    for (int i : {0, 1}) out[8 * 4 * i] = static_cast<int16_t>(Round(pass.flat[i] * kHalfRoot, 16 + 1 + 4));
    for (int i : {0, 1}) {
      out[8 * (4 * i + 2)] = static_cast<int16_t>(Round(pass.turned[i] * kHalfRoot, 13 + 16 + 1 + 4));
    }
  }
}

namespace {

// The stride is the distance between sample rows in the picture; the coefficients are packed,
// eight to a row.
void fdct8x8_c(const uint8_t* samples, int16_t* coefficients, uint32_t stride) {
  for (int y = 0; y < 8; ++y, samples += stride) {
    for (int x = 0; x < 8; ++x) coefficients[8 * y + x] = static_cast<int16_t>(samples[x] - 128);
  }
  JPGENC_fdct_islow_ti(coefficients);
}

// Divides by multiplying with a 16-bit reciprocal, on magnitudes so that both signs round alike.
// For a step of 16 the divisor is 4097 and the bias 8: 24 gives 32 x 4097 >> 16 = 2, 23 gives 1,
// and -24 gives -2.
void quant_c(const int16_t* coefficients, const uint16_t* divisors, const uint16_t* biases, int16_t* out) {
  for (int i = 0; i < 64; ++i) {
    int value = coefficients[i];
    uint32_t magnitude = (static_cast<uint32_t>(std::abs(value)) + biases[i]) * divisors[i] >> 16;
    out[i] = static_cast<int16_t>(value < 0 ? -static_cast<int>(magnitude) : static_cast<int>(magnitude));
  }
}

uint64_t get_mask_c(const int16_t* block) {
  uint64_t mask = 0;
  for (int i = 0; i < 64; ++i) mask |= uint64_t{block[i] != 0} << i;
  return mask;
}

#if defined(__x86_64__)

// Works at any address, so the factor tables and blocks may lie anywhere as far as this is
// concerned.
__m128i Load(const void* from) {
  return _mm_loadu_si128(static_cast<const __m128i*>(from));
}
void Store(void* to, __m128i value) {
  _mm_storeu_si128(static_cast<__m128i*>(to), value);
}

// What each row of the second pass multiplies with: 16384 x root of 2 x cos(k x pi/16) x the scale that the first
// pass left out. Sums give the even coefficients, differences the odd ones, four factors each.
struct RowFactors {
  // Entries 2i and 2i + 1 belong to one output and to two neighbouring inputs, the layout that
  // _mm_madd_epi16 multiplies and adds up in pairs.
  alignas(16) int16_t sums01[8];
  alignas(16) int16_t sums23[8];
  alignas(16) int16_t differences01[8];
  alignas(16) int16_t differences23[8];
};

// The largest factor is 16384 x 1.38704 x 1.38704 = 31521, which still fits 16 bits; a scale of
// 32768 instead of 16384 would not.
constexpr RowFactors MakeRowFactors(double scale) {
  // cos(k x pi/16) times the root of 2, k from 0 to 7
  constexpr double kCos[8] = {1.4142135623730951, 1.3870398453221475, 1.3065629648763766, 1.1758756024193588, 1.0,
                              0.7856949583871021, 0.5411961001461970, 0.2758993792829430};
  // The factor of input x for coefficient u. Angles count in steps of pi/16, and 32 of them make a
  // full turn.
  auto factor = [&](int x, int u) {
    int angle = (2 * x + 1) * u % 32;
    double cosine = 0;
    if (u == 0) {
      cosine = 1;  // the constant coefficient is worth the root of 2 less
    } else {
      // Brings the angle into the table's range by symmetry. For x = 2 and u = 5 the angle is 25,
      // folded to 7, so kCos[7]; for x = 1 and u = 4 it is 12, which gives -kCos[4].
      int folded = angle > 16 ? 32 - angle : angle;
      cosine = folded == 8 ? 0 : folded < 8 ? kCos[folded] : -kCos[16 - folded];
    }
    double value = 16384 * scale * cosine;
    return static_cast<int16_t>(value < 0 ? value - 0.5 : value + 0.5);
  };
  RowFactors row{};
  for (int i = 0; i < 4; ++i) {
    for (int x : {0, 1}) {
      row.sums01[2 * i + x] = factor(x, 2 * i);
      row.sums23[2 * i + x] = factor(x + 2, 2 * i);
      row.differences01[2 * i + x] = factor(x, 2 * i + 1);
      row.differences23[2 * i + x] = factor(x + 2, 2 * i + 1);
    }
  }
  return row;
}

// The digits name the two rows that share a scale. Each scale is the root of 2 times the cosine
// that the first pass left out of those rows.
constexpr RowFactors kRow04 = MakeRowFactors(1.0);
constexpr RowFactors kRow17 = MakeRowFactors(1.3870398453221475);
constexpr RowFactors kRow26 = MakeRowFactors(1.3065629648763766);
constexpr RowFactors kRow35 = MakeRowFactors(1.1758756024193588);

// Transforms one row of the first pass's result and removes the remaining scale: 16 bits after the
// multiplication, 4 at the end.
void TransformRow(__m128i row, const RowFactors& factors, __m128i rounder, int16_t* out) {
  // The row in reverse, so that lane i meets lane 7 - i. Only the low four lanes of the sums and
  // differences are used afterwards.
  const __m128i mirrored =
      _mm_shuffle_epi32(_mm_shufflehi_epi16(_mm_shufflelo_epi16(row, _MM_SHUFFLE(0, 1, 2, 3)), _MM_SHUFFLE(0, 1, 2, 3)),
                        _MM_SHUFFLE(1, 0, 3, 2));
  const __m128i sums = _mm_adds_epi16(row, mirrored);
  const __m128i differences = _mm_subs_epi16(row, mirrored);
  // Repeats inputs 0 and 1 in all lanes, likewise 2 and 3, so that four outputs are calculated
  // side by side from the same four inputs.
  auto combine = [](__m128i values, const int16_t* factors01, const int16_t* factors23) {
    const __m128i pairs01 = _mm_shuffle_epi32(values, _MM_SHUFFLE(0, 0, 0, 0));
    const __m128i pairs23 = _mm_shuffle_epi32(values, _MM_SHUFFLE(1, 1, 1, 1));
    return _mm_srai_epi32(
        _mm_add_epi32(_mm_madd_epi16(pairs01, Load(factors01)), _mm_madd_epi16(pairs23, Load(factors23))), 16);
  };
  const __m128i even = combine(sums, factors.sums01, factors.sums23);
  const __m128i odd = combine(differences, factors.differences01, factors.differences23);
  // Packed holds coefficients 0, 2, 4, 6, 1, 3, 5, 7; interleaving its halves puts them in natural
  // order.
  const __m128i packed = _mm_packs_epi32(even, odd);
  const __m128i ordered = _mm_unpacklo_epi16(packed, _mm_srli_si128(packed, 8));
  Store(out, _mm_srai_epi16(_mm_add_epi16(ordered, rounder), 4));
}

// Does all eight columns at once, then row after row. With all samples at 255, each is 127 after
// the level shift, row0 holds 8128 in each lane, its sums are 16256, and TransformRow makes 16256
// of them again and (16256 + 6) >> 4 = 1016, which is 8 x 127.
void fdct8x8_sse2(const uint8_t* samples, int16_t* coefficients, uint32_t stride) {
  const __m128i level = _mm_set1_epi16(128);
  const __m128i tan1 = _mm_set1_epi16(13036);   // tan(pi/16)
  const __m128i tan2 = _mm_set1_epi16(27146);   // tan(pi/8)
  // tan(3pi/16) x 65536 is 43790, too large for a signed 16-bit factor, so 65536 is taken off here
  // and times_tan3 adds the value itself back.
  const __m128i tan3 = _mm_set1_epi16(-21746);  // tan(3pi/16) - 1
  const __m128i root = _mm_set1_epi16(23170);   // half of cos(pi/4)
  const __m128i one = _mm_set1_epi16(1);

  __m128i s[8];
  for (int y = 0; y < 8; ++y) {
    // Reads exactly eight bytes, so nothing to the right of the block is touched.
    const __m128i row = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(samples + size_t{stride} * y));
    s[y] = _mm_sub_epi16(_mm_unpacklo_epi8(row, _mm_setzero_si128()), level);
  }
  const __m128i sum0 = _mm_add_epi16(s[0], s[7]), sum1 = _mm_add_epi16(s[1], s[6]);
  const __m128i sum2 = _mm_add_epi16(s[2], s[5]), sum3 = _mm_add_epi16(s[3], s[4]);
  // Three bits of fraction. Row0 then stays within 8192 either way, and the sum of two such values
  // in TransformRow still fits 16 bits.
  const __m128i flat0 = _mm_slli_epi16(_mm_add_epi16(sum0, sum3), 3);
  const __m128i flat1 = _mm_slli_epi16(_mm_add_epi16(sum1, sum2), 3);
  const __m128i turned0 = _mm_slli_epi16(_mm_sub_epi16(sum0, sum3), 3);
  const __m128i turned1 = _mm_slli_epi16(_mm_sub_epi16(sum1, sum2), 3);

  const __m128i d0 = _mm_slli_epi16(_mm_sub_epi16(s[0], s[7]), 3);
  const __m128i d3 = _mm_slli_epi16(_mm_sub_epi16(s[3], s[4]), 3);
  // Twice as large as the others, since root is only half of what it stands for.
  const __m128i d1 = _mm_slli_epi16(_mm_sub_epi16(s[1], s[6]), 4);
  const __m128i d2 = _mm_slli_epi16(_mm_sub_epi16(s[2], s[5]), 4);
  // _mm_mulhi_epi16 rounds down; setting the lowest bit raises even results by 1 and offsets part
  // of that loss.
  const __m128i p = _mm_or_si128(_mm_mulhi_epi16(_mm_add_epi16(d1, d2), root), one);
  const __m128i q = _mm_mulhi_epi16(_mm_sub_epi16(d1, d2), root);
  const __m128i near0 = _mm_add_epi16(d0, p), far0 = _mm_sub_epi16(d0, p);
  const __m128i near3 = _mm_add_epi16(d3, q), far3 = _mm_sub_epi16(d3, q);
  auto times_tan3 = [&](__m128i value) { return _mm_add_epi16(_mm_mulhi_epi16(value, tan3), value); };

  // Rows 1 and 7 lack the factor cos(pi/16), 2 and 6 cos(pi/8), 3 and 5 cos(3pi/16). With it taken
  // out, only tangents are left to multiply with. The tables passed to TransformRow below have to
  // match these pairs.
  const __m128i row0 = _mm_add_epi16(flat0, flat1);
  const __m128i row4 = _mm_sub_epi16(flat0, flat1);
  const __m128i row2 = _mm_or_si128(_mm_add_epi16(turned0, _mm_mulhi_epi16(turned1, tan2)), one);
  const __m128i row6 = _mm_or_si128(_mm_sub_epi16(_mm_mulhi_epi16(turned0, tan2), turned1), one);
  const __m128i row1 = _mm_add_epi16(near0, _mm_mulhi_epi16(near3, tan1));
  const __m128i row7 = _mm_sub_epi16(_mm_mulhi_epi16(near0, tan1), near3);
  const __m128i row3 = _mm_sub_epi16(far0, times_tan3(far3));
  const __m128i row5 = _mm_add_epi16(times_tan3(far0), far3);

  // 8 is half of the 16 that the last shift divides by. Lanes with 6 round up later, from a
  // remainder of 10 on, and the lane with 10 earlier, from 6 on.
  const __m128i round0 = _mm_setr_epi16(6, 8, 8, 8, 6, 8, 8, 8);
  const __m128i round1 = _mm_set1_epi16(8);
  const __m128i round2 = _mm_setr_epi16(10, 8, 8, 8, 8, 8, 8, 8);
  TransformRow(row0, kRow04, round0, coefficients);
  TransformRow(row1, kRow17, round2, coefficients + 8);
  TransformRow(row2, kRow26, round1, coefficients + 16);
  TransformRow(row3, kRow35, round1, coefficients + 24);
  TransformRow(row4, kRow04, round0, coefficients + 32);
  TransformRow(row5, kRow35, round1, coefficients + 40);
  TransformRow(row6, kRow26, round1, coefficients + 48);
  TransformRow(row7, kRow17, round1, coefficients + 56);
}

// Calculates what quant_c does, eight values at a time. -32768 has no positive counterpart in 16
// bits, but its pattern read as unsigned is 32768, which is how the multiplication reads it.
void quant_sse2(const int16_t* coefficients, const uint16_t* divisors, const uint16_t* biases, int16_t* out) {
  for (int i = 0; i < 64; i += 8) {
    const __m128i value = Load(coefficients + i);
    const __m128i sign = _mm_srai_epi16(value, 15);
    const __m128i magnitude = _mm_max_epi16(value, _mm_sub_epi16(_mm_setzero_si128(), value));
    const __m128i quotient = _mm_mulhi_epu16(_mm_add_epi16(magnitude, Load(biases + i)), Load(divisors + i));
    // With a sign of -1 this flips all bits and adds 1, which negates: 2 becomes -3, then -2. With
    // 0 it changes nothing.
    Store(out + i, _mm_sub_epi16(_mm_xor_si128(quotient, sign), sign));
  }
}

// Only this function is compiled for SSSE3, so it may run only where the processor has it; the
// rest of the code keeps to the basic instruction set.
__attribute__((target("ssse3"))) void quant_ssse3(const int16_t* coefficients, const uint16_t* divisors,
                                                  const uint16_t* biases, int16_t* out) {
  for (int i = 0; i < 64; i += 8) {
    const __m128i value = Load(coefficients + i);
    const __m128i sign = _mm_srai_epi16(value, 15);
    const __m128i quotient =
        _mm_mulhi_epu16(_mm_adds_epu16(_mm_abs_epi16(value), Load(biases + i)), Load(divisors + i));
    Store(out + i, _mm_sub_epi16(_mm_xor_si128(quotient, sign), sign));
  }
}

uint64_t get_mask_sse2(const int16_t* block) {
  uint64_t mask = 0;
  for (int i = 0; i < 64; i += 16) {
    // Packing saturates, so a value other than 0 stays so: 256 becomes 127, where dropping the
    // high byte would give 0.
    const __m128i values = _mm_packs_epi16(Load(block + i), Load(block + i + 8));
    const int zeros = _mm_movemask_epi8(_mm_cmpeq_epi8(values, _mm_setzero_si128()));
    // The comparison marks the zeros, hence the inversion; the mask keeps the 16 bits of this step
    // from spilling over the others.
    mask |= static_cast<uint64_t>(~zeros & 0xFFFF) << i;
  }
  return mask;
}

#endif

}  // namespace

// Without a known feature the portable functions stay in place.
JpegKernels ChooseJpegKernels([[maybe_unused]] unsigned features) {
  JpegKernels kernels{fdct8x8_c, quant_c, get_mask_c};
#if defined(__x86_64__)
  if (features & kCpuSse2) kernels = {fdct8x8_sse2, quant_sse2, get_mask_sse2};
  // Has to come after the line for SSE2, which replaces all three functions and would undo this
  // choice.
  if (features & kCpuSsse3) kernels.quant = quant_ssse3;
#endif
  return kernels;
}

// The choice is made on the first call and kept; the language makes that safe for several threads
// at once.
const JpegKernels& GetJpegKernels() {
  static const JpegKernels kernels = ChooseJpegKernels(CpuFeatures());
  return kernels;
}
