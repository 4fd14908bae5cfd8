#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "codecs/avc/avc_lanes.h"
#include "codecs/avc/avc_types.h"

// Boundary strengths: how strongly each 4-sample piece of a macroblock's edges is deblocked, 0 to 4. Bytes 4e to 4e + 3
// are vertical edge e from top to bottom, edge 0 the left border; bytes 16 + 4e on the horizontal edges from left to
// right, edge 0 the upper border.

namespace {

constexpr int kMvList = 40;  // cells from one list's vectors to the next one's
constexpr int kHorizontalLimit = 3;

bool apart(AVCDEC_MV a, AVCDEC_MV b, int vertical_limit) {
  return std::abs(a.x - b.x) > kHorizontalLimit || std::abs(a.y - b.y) > vertical_limit;
}

// Whether motion differs between block (x, y) and the one to its left or above it: other pictures, another number of
// them, or distant vectors.
template <int LISTS>
bool motion_differs(const AvcStrengthCells& cells, int x, int y, bool above) {
  const int q = kCacheFirst + 8 * y + x;
  const int p = q - (above ? 8 : 1);
  const auto own = [&](int list) { return cells.ref[list].own[y][x]; };
  const auto other = [&](int list) { return (above ? cells.ref[list].above : cells.ref[list].left)[y][x]; };
  const auto same = [&](int q_list, int p_list) {
    return own(q_list) == other(p_list) &&
           (own(q_list) == 0 ||
            !apart(cells.mv[q_list * kMvList + q], cells.mv[p_list * kMvList + p], cells.vertical_limit));
  };
  if constexpr (LISTS == 1) return !same(0, 0);
  return !(same(0, 0) && same(1, 1)) && !(same(0, 1) && same(1, 0));
}

template <int LISTS>
void inter_strength_c(const AvcStrengthCells& cells, uint8_t* strength) {
  const AvcBlockValues& nz = cells.nz;
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) {
      strength[4 * x + y] = nz.own[y][x] | nz.left[y][x] ? 2 : motion_differs<LISTS>(cells, x, y, false);
      strength[16 + 4 * y + x] = nz.own[y][x] | nz.above[y][x] ? 2 : motion_differs<LISTS>(cells, x, y, true);
    }
  }
}

#if AVC_LANES
using avc::load;

// Read in words, as they were written: the processor needn't wait for the stores.
inline __m128i block(const uint8_t (&rows)[4][4]) {
  return _mm_unpacklo_epi64(_mm_unpacklo_epi32(load<4>(rows[0]), load<4>(rows[1])),
                            _mm_unpacklo_epi32(load<4>(rows[2]), load<4>(rows[3])));
}

struct Bytes {
  __m128i own, left, above;
  explicit Bytes(const AvcBlockValues& values)
      : own(block(values.own)), left(block(values.left)), above(block(values.above)) {}
};

// Turns rows into columns in a 4x4 block of bytes.
inline __m128i transpose(__m128i rows) {
  const __m128i pairs = _mm_unpacklo_epi8(rows, _mm_srli_si128(rows, 8));
  return _mm_unpacklo_epi8(pairs, _mm_srli_si128(pairs, 8));
}

// 0xFF for each cell whose vector is close to the one in the cell `distance` before it.
template <int DISTANCE>
inline __m128i close(const AVCDEC_MV* q, const AVCDEC_MV* p, __m128i limits) {
  __m128i rows[4];
  for (int y = 0; y < 4; ++y) {
    const __m128i difference =
        _mm_subs_epi16(load<16>(q + kCacheFirst + 8 * y), load<16>(p + kCacheFirst - DISTANCE + 8 * y));
    // From -limit to limit is from 0 to twice the limit here, and nothing else is.
    const __m128i beyond = _mm_subs_epu16(_mm_add_epi16(difference, limits), _mm_add_epi16(limits, limits));
    rows[y] = _mm_cmpeq_epi32(beyond, _mm_setzero_si128());
  }
  return _mm_packs_epi16(_mm_packs_epi32(rows[0], rows[1]), _mm_packs_epi32(rows[2], rows[3]));
}

inline __m128i both(__m128i a, __m128i b) {
  return _mm_and_si128(a, b);
}
inline __m128i either(__m128i a, __m128i b) {
  return _mm_or_si128(a, b);
}
inline __m128i same(__m128i a, __m128i b) {
  return _mm_cmpeq_epi8(a, b);
}

template <int LISTS, int DISTANCE>
inline __m128i same_motion(const AvcStrengthCells& cells, const Bytes* ref, __m128i limits) {
  const auto other = [](const Bytes& b) { return DISTANCE == 1 ? b.left : b.above; };
  if constexpr (LISTS == 1) {
    return both(same(ref[0].own, other(ref[0])), close<DISTANCE>(cells.mv, cells.mv, limits));
  } else {
    const __m128i unused[2] = {same(ref[0].own, _mm_setzero_si128()), same(ref[1].own, _mm_setzero_si128())};
    const AVCDEC_MV* const list[2] = {cells.mv, cells.mv + kMvList};
    const auto match = [&](int p0, int p1) {
      const __m128i pictures = both(same(ref[0].own, other(ref[p0])), same(ref[1].own, other(ref[p1])));
      if (_mm_movemask_epi8(pictures) == 0) return pictures;
      return both(pictures, both(either(unused[0], close<DISTANCE>(list[0], list[p0], limits)),
                                 either(unused[1], close<DISTANCE>(list[1], list[p1], limits))));
    };
    return either(match(0, 1), match(1, 0));
  }
}

template <int LISTS>
void inter_strength_lanes(const AvcStrengthCells& cells, uint8_t* strength) {
  const __m128i limits = _mm_set1_epi32(cells.vertical_limit << 16 | kHorizontalLimit);
  const Bytes nz(cells.nz);
  const Bytes refs[2] = {Bytes(cells.ref[0]), Bytes(cells.ref[LISTS - 1])};
  const auto strengths = [](__m128i same, __m128i counts) {
    const __m128i motion = _mm_andnot_si128(same, _mm_set1_epi8(1));
    const __m128i coded = _mm_andnot_si128(_mm_cmpeq_epi8(counts, _mm_setzero_si128()), _mm_set1_epi8(2));
    return _mm_max_epu8(motion, coded);
  };
  const __m128i vertical = strengths(same_motion<LISTS, 1>(cells, refs, limits), either(nz.own, nz.left));
  const __m128i horizontal = strengths(same_motion<LISTS, 8>(cells, refs, limits), either(nz.own, nz.above));
  avc::store<16>(strength, transpose(vertical));
  avc::store<16>(strength + 16, horizontal);
}
#endif

void set_edge(uint8_t* strength, int value) {
  std::memset(strength, value, 4);
}

// An edge towards another slice stays as it is where the slice asks for that.
bool edge_filtered(const AVCDEC_CONTEXT* ctx, const AVCDEC_MB_RECORD& mb, const AVCDEC_MB_RECORD& neighbour) {
  return ctx->deblock_idc != 2 || mb.mb_slice == neighbour.mb_slice;
}

int top_intra_strength(const AVCDEC_CONTEXT* ctx) {
  return ctx->field_pic ? 3 : 4;
}

// Four bytes of a row in a word, the first in the lowest place.
uint32_t row_of(const void* bytes) {
  uint32_t row;
  std::memcpy(&row, bytes, sizeof row);
  return row;
}

void set_row(uint8_t (&row)[4], uint32_t values) {
  std::memcpy(row, &values, sizeof row);
}

// Fills values from the macroblock's own rows, the column to its left and the row above it.
void set_values(AvcBlockValues& values, const uint32_t (&own)[4], const uint8_t (&left)[4], uint32_t above) {
  for (int y = 0; y < 4; ++y) {
    set_row(values.own[y], own[y]);
    set_row(values.left[y], own[y] << 8 | left[y]);
    set_row(values.above[y], y == 0 ? above : own[y - 1]);
  }
}

// Two quadrants side by side as a row of blocks.
constexpr uint32_t row_of_quadrants(unsigned left, unsigned right) {
  return left * 0x101u + right * 0x1010000u;
}

// Whether the blocks of a macroblock have coefficients: by the count of each one, or, with the 8x8 transform, by the
// quadrant.
unsigned quadrant_coded(const AVCDEC_MB_RECORD& mb, int quadrant) {
  return mb.cbp_flags >> quadrant & 1;
}

void find_coefficients(const AVCDEC_CONTEXT* ctx, const AVCDEC_MB_RECORD& mb, const AVCDEC_MB_RECORD& left,
                       const AVCDEC_MB_RECORD& above, bool strange_left, AvcBlockValues& nz) {
  const uint8_t* counts = ctx->nz_cache + kCacheFirst;
  uint32_t own[4];
  uint8_t beside[4];
  for (int y = 0; y < 4; ++y) {
    own[y] = mb.mb_flags & kMbTransform8x8
                 ? row_of_quadrants(quadrant_coded(mb, y & 2), quadrant_coded(mb, (y & 2) + 1))
                 : row_of(counts + 8 * y);
    beside[y] = left.mb_flags & kMbTransform8x8 ? static_cast<uint8_t>(quadrant_coded(left, (y & 2) + 1))
                : strange_left                  ? ctx->left_border.nz[y]
                                                : counts[8 * y - 1];
  }
  set_values(nz, own, beside,
             above.mb_flags & kMbTransform8x8 ? row_of_quadrants(quadrant_coded(above, 2), quadrant_coded(above, 3))
                                              : row_of(above.nz_bottom));
}

}  // namespace

void avc_fill_strength(AvcKernels& table, unsigned features) {
  table.inter_strength[0] = inter_strength_c<1>;
  table.inter_strength[1] = inter_strength_c<2>;
#if AVC_LANES
  if (features & kAvcSse2) {
    table.inter_strength[0] = inter_strength_lanes<1>;
    table.inter_strength[1] = inter_strength_lanes<2>;
  }
#else
  static_cast<void>(features);
#endif
}

void AVCDEC_init_get_bs_func(AVCDEC_CONTEXT* ctx) {
  ctx->strength_func = AVCDEC_simd_funcs.inter_strength[ctx->num_lists == 2];
}

void AVCDEC_get_strength_intra(AVCDEC_CONTEXT* ctx, AVCDEC_MB_RECORD* mb, uint8_t* strength, int mb_x, int mb_y) {
  std::memset(strength, 3, 32);
  if (mb->mb_flags & kMbTransform8x8) {
    for (int edge : {1, 3, 5, 7}) set_edge(strength + 4 * edge, 0);
  }
  const AVCDEC_MB_RECORD& above = ctx->top_records[mb_x];
  set_edge(strength, mb_x > 0 && edge_filtered(ctx, *mb, mb[-1]) ? 4 : 0);
  set_edge(strength + 16, mb_y > 0 && edge_filtered(ctx, *mb, above) ? top_intra_strength(ctx) : 0);
}

void AVCDEC_get_strength_inter(AVCDEC_CONTEXT* ctx, AVCDEC_MB_RECORD* mb, uint8_t* strength, int mb_x, int mb_y) {
  const AVCDEC_MB_RECORD& left = mb[-1];
  const AVCDEC_MB_RECORD& above = ctx->top_records[mb_x];
  AvcStrengthFn kernel = ctx->strength_func;
  int lists = ctx->num_lists;

  // Prediction must not see neighbours of other slices, deblocking must.
  const bool strange_left = mb_x > 0 && !(ctx->mb_avail & kAvcLeft);
  const bool strange_above = mb_y > 0 && !(ctx->mb_avail & kAvcTop);
  if (strange_left || strange_above) {
    lists = 2;
    kernel = AVCDEC_simd_funcs.inter_strength[1];
  }
  for (int list = 0; list < lists; ++list) {
    AVCDEC_MV* mv = ctx->mv_cache[list] + kCacheFirst;
    if (strange_left) {
      for (int y = 0; y < 4; ++y) mv[8 * y - 1] = ctx->left_border.mv[list][y];
    }
    if (strange_above) std::memcpy(mv - 8, above.mv_bottom[list], sizeof above.mv_bottom[list]);
  }

  AvcStrengthCells cells;
  cells.mv = ctx->mv_cache[0];
  cells.vertical_limit = ctx->field_pic ? 1 : 3;

  find_coefficients(ctx, *mb, left, above, strange_left, cells.nz);
  for (int list = 0; list < lists; ++list) {
    // Indices mean what the lists of their own slice say.
    const uint8_t* own_id = ctx->slice_ref_ids[mb->mb_slice].id[list] + 1;
    const uint8_t* left_id = ctx->slice_ref_ids[left.mb_slice].id[list] + 1;
    const uint8_t* above_id = ctx->slice_ref_ids[above.mb_slice].id[list] + 1;
    const int8_t* index = ctx->ref_cache[list] + kCacheFirst;
    const uint32_t upper = row_of_quadrants(own_id[index[0]], own_id[index[2]]);
    const uint32_t lower = row_of_quadrants(own_id[index[16]], own_id[index[18]]);
    uint8_t beside[4] = {};
    uint32_t over = 0;
    if (mb_x > 0) {
      for (int y = 0; y < 4; ++y) beside[y] = left_id[strange_left ? ctx->left_border.ref[list][y] : index[8 * y - 1]];
    }
    if (mb_y > 0) over = row_of_quadrants(above_id[above.ref_bottom[list][0]], above_id[above.ref_bottom[list][2]]);
    set_values(cells.ref[list], {upper, upper, lower, lower}, beside, over);
  }

  kernel(cells, strength);

  if (mb->mb_flags & kMbTransform8x8) {
    for (int edge : {1, 3, 5, 7}) set_edge(strength + 4 * edge, 0);
  }
  if (mb_x == 0 || !edge_filtered(ctx, *mb, left)) {
    set_edge(strength, 0);
  } else if (left.mb_flags & kMbIntra) {
    set_edge(strength, 4);
  }
  if (mb_y == 0 || !edge_filtered(ctx, *mb, above)) {
    set_edge(strength + 16, 0);
  } else if (above.mb_flags & kMbIntra) {
    set_edge(strength + 16, top_intra_strength(ctx));
  }
}
