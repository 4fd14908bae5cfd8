#include <algorithm>
#include <bitset>
#include <cstdlib>
#include <cstring>

#include "codecs/avc/avc_types.h"
#include "codecs/support/lanes.h"

// Boundary strengths: how strongly each 4-sample piece of a macroblock's edges is deblocked, 0 to 4. Bytes 4e to 4e + 3
// are vertical edge e from top to bottom, edge 0 the left border; bytes 16 + 4e on the horizontal edges from left to
// right, edge 0 the upper border.

namespace {

constexpr int kMvList = 40;  // cells from one list's vectors to the next one's
constexpr int kHorizontalLimit = 3;

bool apart(AVCDEC_MV a, AVCDEC_MV b, int vertical_limit) {
  return std::abs(a.x - b.x) > kHorizontalLimit || std::abs(a.y - b.y) > vertical_limit;
}

// Whether motion differs between two cells: other pictures, another number of them, or distant vectors.
template <int LISTS>
bool motion_differs(const AvcMotionCells& cells, int q, int p) {
  const auto same = [&](int q_list, int p_list) {
    const uint8_t ref = cells.ref[q_list][q];
    return ref == cells.ref[p_list][p] &&
           ((LISTS == 2 && ref == 0) ||
            !apart(cells.mv[q_list * kMvList + q], cells.mv[p_list * kMvList + p], cells.vertical_limit));
  };
  if constexpr (LISTS == 1) return !same(0, 0);
  return !(same(0, 0) && same(1, 1)) && !(same(0, 1) && same(1, 0));
}

template <int LISTS>
void motion_strength_c(const AvcMotionCells& cells, uint8_t* strength) {
  for (int y = 0; y < 4; ++y) {
    for (int x = 0; x < 4; ++x) {
      const int cell = kCacheFirst + 8 * y + x;
      strength[4 * x + y] = motion_differs<LISTS>(cells, cell, cell - 1);
      strength[16 + 4 * y + x] = motion_differs<LISTS>(cells, cell, cell - 8);
    }
  }
}

// Raises the strengths of one edge where a block on either side has coefficients. Along the edge blocks lie `along`
// cells apart, and `across` cells back is the other side.
void raise_edge(uint8_t* strength, const uint8_t* counts, int along, int across) {
  for (int i = 0; i < 4; ++i) {
    if (counts[i * along] | counts[i * along - across]) strength[i] = std::max(strength[i], uint8_t{2});
  }
}

void AVCDEC_veredge_strng_nnz_c(uint8_t* strength, const uint8_t* counts) {
  raise_edge(strength, counts, 8, 1);
}

void AVCDEC_horedge_strng_nnz_c(uint8_t* strength, const uint8_t* counts) {
  raise_edge(strength, counts, 1, 8);
}

void AVCDEC_nonedge_strng_nnz_c(uint8_t* strength, const uint8_t* counts) {
  for (int edge = 1; edge < 4; ++edge) {
    raise_edge(strength + 4 * (edge - 1), counts + edge, 8, 1);
    raise_edge(strength + 16 + 4 * (edge - 1), counts + 8 * edge, 1, 8);
  }
}

#if ZELVO_LANES
using lanes::load;
using lanes::store;

// Four rows of four cells, 8 apart.
inline __m128i block(const uint8_t* first) {
  const __m128 upper = _mm_castsi128_ps(load<16>(first)), lower = _mm_castsi128_ps(load<16>(first + 12));
  return _mm_castps_si128(_mm_shuffle_ps(upper, lower, _MM_SHUFFLE(3, 1, 2, 0)));
}

// Turns rows into columns in a 4x4 block of bytes.
inline __m128i transpose(__m128i rows) {
  const __m128i pairs = _mm_unpacklo_epi8(rows, _mm_srli_si128(rows, 8));
  return _mm_unpacklo_epi8(pairs, _mm_srli_si128(pairs, 8));
}

// 0xFF for each cell of list q whose vector is close to the one in the cell `distance` before it in list p.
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

template <int LISTS, int DISTANCE>
inline __m128i same_motion(const AvcMotionCells& cells, __m128i limits) {
  const AVCDEC_MV* const mv = cells.mv;
  const auto own = [&](int list) { return block(cells.ref[list] + kCacheFirst); };
  const auto other = [&](int list) { return block(cells.ref[list] + kCacheFirst - DISTANCE); };
  if constexpr (LISTS == 1) {
    return both(_mm_cmpeq_epi8(own(0), other(0)), close<DISTANCE>(mv, mv, limits));
  } else {
    const __m128i q[2] = {own(0), own(1)};
    const auto match = [&](int p0, int p1) {
      const __m128i pictures = both(_mm_cmpeq_epi8(q[0], other(p0)), _mm_cmpeq_epi8(q[1], other(p1)));
      if (_mm_movemask_epi8(pictures) == 0) return pictures;
      const auto near = [&](int list, int p) {
        const __m128i unused = _mm_cmpeq_epi8(q[list], _mm_setzero_si128());
        return either(unused, close<DISTANCE>(mv + list * kMvList, mv + p * kMvList, limits));
      };
      return both(pictures, both(near(0, p0), near(1, p1)));
    };
    return either(match(0, 1), match(1, 0));
  }
}

template <int LISTS>
void motion_strength(const AvcMotionCells& cells, uint8_t* strength) {
  const __m128i limits = _mm_set1_epi32(cells.vertical_limit << 16 | kHorizontalLimit);
  const __m128i one = _mm_set1_epi8(1);
  store<16>(strength, transpose(_mm_andnot_si128(same_motion<LISTS, 1>(cells, limits), one)));
  store<16>(strength + 16, _mm_andnot_si128(same_motion<LISTS, 8>(cells, limits), one));
}

// 2 where the count isn't 0.
inline __m128i coded(__m128i counts) {
  return _mm_andnot_si128(_mm_cmpeq_epi8(counts, _mm_setzero_si128()), _mm_set1_epi8(2));
}

template <int BYTES>
inline void raise(uint8_t* strength, __m128i to) {
  store<BYTES>(strength, _mm_max_epu8(load<BYTES>(strength), to));
}

void veredge_strng_nnz(uint8_t* strength, const uint8_t* counts) {
  const __m128i columns = transpose(block(counts - 1));
  raise<4>(strength, coded(either(columns, _mm_srli_si128(columns, 4))));
}

void horedge_strng_nnz(uint8_t* strength, const uint8_t* counts) {
  raise<4>(strength, coded(either(load<4>(counts), load<4>(counts - 8))));
}

void nonedge_strng_nnz(uint8_t* strength, const uint8_t* counts) {
  const __m128i rows = block(counts), columns = transpose(rows);
  const auto inner = [](__m128i lines) { return coded(either(_mm_srli_si128(lines, 4), lines)); };
  const __m128i vertical = inner(columns), horizontal = inner(rows);
  raise<8>(strength, vertical);
  raise<4>(strength + 8, _mm_srli_si128(vertical, 8));
  raise<8>(strength + 16, horizontal);
  raise<4>(strength + 24, _mm_srli_si128(horizontal, 8));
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

uint8_t quadrant_coded(const AVCDEC_MB_RECORD& mb, int quadrant) {
  return mb.cbp_flags >> quadrant & 1;
}

// The neighbours of an inter macroblock, in whose cells stands what prediction may see of them.
struct Neighbours {
  const AVCDEC_MB_RECORD& left;
  const AVCDEC_MB_RECORD& above;
  bool strange_left;  // of another slice: prediction must not see it, deblocking must
  bool strange_above;
};

// Most macroblocks of a quiet scene: no coefficients and one motion, which is also that of both neighbours.
bool moves_with_neighbours(const AVCDEC_CONTEXT* ctx, const AVCDEC_MB_RECORD& mb, const Neighbours& n) {
  if ((ctx->mb_avail & (kAvcLeft | kAvcTop)) != (kAvcLeft | kAvcTop)) return false;
  // Without either of these flags: kMb16x16.
  if ((mb.mb_flags | n.left.mb_flags | n.above.mb_flags) & (kMbShape | kMbIntra)) return false;
  if ((mb.cbp_flags | n.left.cbp_flags | n.above.cbp_flags) & kCbpLuma) return false;
  for (int list = 0; list < ctx->num_lists; ++list) {
    const int8_t* ref = ctx->ref_cache[list] + kCacheFirst;
    const AVCDEC_MV* mv = ctx->mv_cache[list] + kCacheFirst;
    if (ref[-1] != ref[0] || ref[-8] != ref[0] || !(mv[-1] == mv[0]) || !(mv[-8] == mv[0])) return false;
  }
  return true;
}

void show_motion(AVCDEC_CONTEXT* ctx, const Neighbours& n) {
  for (int list = 0; list < 2; ++list) {
    AVCDEC_MV* mv = ctx->mv_cache[list] + kCacheFirst;
    if (n.strange_left) {
      for (int y = 0; y < 4; ++y) mv[8 * y - 1] = ctx->left_border.mv[list][y];
    }
    if (n.strange_above) std::memcpy(mv - 8, n.above.mv_bottom[list], sizeof n.above.mv_bottom[list]);
  }
}

// A row of cells: its left neighbour and the macroblock's own, two for each quadrant.
void set_row(uint8_t* own, unsigned left, unsigned quadrant0, unsigned quadrant1) {
  const uint64_t row = uint64_t{left} << 24 | uint64_t{quadrant0 * 0x101 + quadrant1 * 0x1010000} << 32;
  std::memcpy(own - 4, &row, sizeof row);
}

// Indices mean what the lists of their own slice say.
void name_references(const AVCDEC_CONTEXT* ctx, const Neighbours& n, int list, uint8_t (&ref)[40]) {
  const auto identities = [&](const AVCDEC_MB_RECORD& mb) { return ctx->slice_ref_ids[mb.mb_slice].id[list] + 1; };
  const uint8_t* own = identities(*ctx->cur_mb);
  const uint8_t* left = identities(n.left);
  const int8_t* index = ctx->ref_cache[list] + kCacheFirst;
  uint8_t* cells = ref + kCacheFirst;
  for (int y = 0; y < 4; ++y) {
    const int left_index = n.strange_left ? ctx->left_border.ref[list][y] : index[8 * y - 1];
    set_row(cells + 8 * y, ctx->mb_x > 0 ? left[left_index] : 0, own[index[8 * y]], own[index[8 * y + 2]]);
  }
  unsigned above[2] = {};
  if (ctx->mb_y > 0) {
    const uint8_t* ids = identities(n.above);
    for (int x = 0; x < 2; ++x) above[x] = ids[n.above.ref_bottom[list][2 * x]];
  }
  set_row(cells - 8, 0, above[0], above[1]);
}

// Brings the neighbours' counts into their cells, which nobody reads after deblocking. With the 8x8 transform a block
// has coefficients when its quadrant has.
void show_counts(const AVCDEC_CONTEXT* ctx, const Neighbours& n, uint8_t* counts) {
  if (n.left.mb_flags & kMbTransform8x8) {
    for (int y = 0; y < 4; ++y) counts[8 * y - 1] = quadrant_coded(n.left, (y & 2) + 1);
  } else if (n.strange_left) {
    for (int y = 0; y < 4; ++y) counts[8 * y - 1] = ctx->left_border.nz[y];
  }
  if (n.above.mb_flags & kMbTransform8x8) {
    for (int x = 0; x < 4; ++x) counts[x - 8] = quadrant_coded(n.above, 2 + x / 2);
  } else if (n.strange_above) {
    std::memcpy(counts - 8, n.above.nz_bottom, 4);
  }
}

void add_coefficients(AVCDEC_CONTEXT* ctx, const AVCDEC_MB_RECORD& mb, const Neighbours& n, uint8_t* strength) {
  const AvcKernels& kernels = AVCDEC_simd_funcs;
  uint8_t* counts = ctx->nz_cache + kCacheFirst;
  uint8_t of_quadrants[40];
  if (mb.mb_flags & kMbTransform8x8) {
    counts = of_quadrants + kCacheFirst;
    std::memcpy(of_quadrants, ctx->nz_cache, sizeof of_quadrants);
    for (int y = 0; y < 4; ++y) {
      set_row(counts + 8 * y, counts[8 * y - 1], quadrant_coded(mb, y & 2), quadrant_coded(mb, (y & 2) + 1));
    }
  }
  show_counts(ctx, n, counts);
  if ((mb.cbp_flags | n.left.cbp_flags) & kCbpLuma) kernels.veredge_strng_nnz(strength, counts);
  if ((mb.cbp_flags | n.above.cbp_flags) & kCbpLuma) kernels.horedge_strng_nnz(strength + 16, counts);
  if (mb.cbp_flags & kCbpLuma) kernels.nonedge_strng_nnz(strength + 4, counts);
}

}  // namespace

void avc_fill_strength(AvcKernels& table, unsigned features) {
  table.motion_strength[0] = motion_strength_c<1>;
  table.motion_strength[1] = motion_strength_c<2>;
  table.veredge_strng_nnz = AVCDEC_veredge_strng_nnz_c;
  table.horedge_strng_nnz = AVCDEC_horedge_strng_nnz_c;
  table.nonedge_strng_nnz = AVCDEC_nonedge_strng_nnz_c;
#if ZELVO_LANES
  if (features & kAvcSse2) {
    table.motion_strength[0] = motion_strength<1>;
    table.motion_strength[1] = motion_strength<2>;
    table.veredge_strng_nnz = veredge_strng_nnz;
    table.horedge_strng_nnz = horedge_strng_nnz;
    table.nonedge_strng_nnz = nonedge_strng_nnz;
  }
#else
  static_cast<void>(features);
#endif
}

void AVCDEC_init_get_bs_func(AVCDEC_CONTEXT* ctx) {
  // A P slice may name one picture by several indices, to give it several weights.
  std::bitset<kAvcRefIds> seen;
  bool distinct = ctx->num_lists == 1;
  const uint8_t* ids = ctx->slice_ref_ids[ctx->slice_index].id[0] + 1;
  for (int i = 0; i < ctx->num_ref_idx[0] && distinct; ++i) {
    distinct = !seen[ids[i]];
    seen.set(ids[i]);
  }
  ctx->refs_by_index = distinct;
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
  const Neighbours n = {mb[-1], ctx->top_records[mb_x], mb_x > 0 && !(ctx->mb_avail & kAvcLeft),
                        mb_y > 0 && !(ctx->mb_avail & kAvcTop)};
  if (moves_with_neighbours(ctx, *mb, n)) return;
  const bool strange = n.strange_left || n.strange_above;

  AvcMotionCells cells = {ctx->mv_cache[0], ctx->field_pic ? 1 : 3, {}};
  uint8_t ref[2][40];
  if (ctx->refs_by_index && !strange) {
    cells.ref[0] = reinterpret_cast<const uint8_t*>(ctx->ref_cache[0]);
    AVCDEC_simd_funcs.motion_strength[0](cells, strength);
  } else {
    const int lists = strange ? 2 : ctx->num_lists;  // the neighbour may have used both
    if (strange) show_motion(ctx, n);
    for (int list = 0; list < lists; ++list) {
      name_references(ctx, n, list, ref[list]);
      cells.ref[list] = ref[list];
    }
    AVCDEC_simd_funcs.motion_strength[lists - 1](cells, strength);
  }
  add_coefficients(ctx, *mb, n, strength);

  if (mb->mb_flags & kMbTransform8x8) {
    for (int edge : {1, 3, 5, 7}) set_edge(strength + 4 * edge, 0);
  }
  if (mb_x == 0 || !edge_filtered(ctx, *mb, n.left)) {
    set_edge(strength, 0);
  } else if (n.left.mb_flags & kMbIntra) {
    set_edge(strength, 4);
  }
  if (mb_y == 0 || !edge_filtered(ctx, *mb, n.above)) {
    set_edge(strength + 16, 0);
  } else if (n.above.mb_flags & kMbIntra) {
    set_edge(strength + 16, top_intra_strength(ctx));
  }
}
