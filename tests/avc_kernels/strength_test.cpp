/*
 * Checks the deblocking strengths computed for one macroblock. Each example starts from a Scene in
 * which no edge needs filtering, changes a few fields, and names the 32 strengths that should
 * result. A new Scene is made for each example and feature set, so changes can't leak from one to
 * the next. The last test compares the forms on random cases.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "tests/avc_kernels/deblock_cases.h"

using namespace avc_check;

namespace {

// A macroblock in the middle of a picture whose neighbours move like it and have no coefficients. Slice 1 is its own.
struct Scene {
  // make_unique zeroes the context, so vectors and coefficient counts start at 0 and the
  // constructor sets just what has to differ.
  std::unique_ptr<AVCDEC_CONTEXT> ctx = std::make_unique<AVCDEC_CONTEXT>();
  AVCDEC_MB_RECORD row[3] = {}, above[3] = {};
  uint8_t strength[32] = {};

  explicit Scene(int lists = 1) {
    AVCDEC_init_simd_funcs();
    ctx->cur_mb = row + 1;
    ctx->top_records = above;
    // Position 1, 1 makes row[0] the left neighbour and above[1] the upper one, and keeps both
    // edges inside the picture.
    ctx->mb_x = ctx->mb_y = 1;
    ctx->mb_avail = kAvcLeft | kAvcTop;
    ctx->num_lists = static_cast<uint8_t>(lists);
    ctx->num_ref_idx[0] = ctx->num_ref_idx[1] = 4;
    ctx->slice_index = 1;
    for (auto& slice : ctx->slice_ref_ids) {
      // Entry 0 is left for index -1, no reference, so index i is found at i + 1. Index 0 means
      // picture 10 and index 1 picture 11, in both lists and for all slices alike.
      for (int i = 0; i < 4; ++i) slice.id[0][i + 1] = slice.id[1][i + 1] = static_cast<uint8_t>(10 + i);
    }
    // List 0 refers to index 0 everywhere, neighbours included, and list 1 is unused. The border
    // and the bottom rows of the records must say the same, since neighbours can be read from
    // there as well.
    std::memset(ctx->ref_cache, -1, sizeof ctx->ref_cache);
    std::memset(ctx->ref_cache[0], 0, sizeof ctx->ref_cache[0]);
    std::memset(ctx->left_border.ref[1], -1, 4);
    for (AVCDEC_MB_RECORD* mb : {row, row + 1, above + 1}) {
      mb->mb_slice = 1;
      std::memset(mb->ref_bottom[1], -1, 4);
    }
  }
  AVCDEC_MB_RECORD& own() { return row[1]; }
  AVCDEC_MB_RECORD& left() { return row[0]; }
  AVCDEC_MB_RECORD& upper() { return above[1]; }
  // Cells of columns from x and rows from y on; -1 is the neighbour's.
  void motion(int list, int x, int y, int8_t ref, AVCDEC_MV mv) {
    // Motion that starts inside the macroblock splits it, and the flag says so; without it the
    // inner edges could be taken for still.
    if (x > 0 || y > 0) own().mb_flags |= kMb8x8;
    for (int j = y; j < 4; ++j) {
      for (int i = x; i < 4; ++i) {
        // The cache has rows of 8 cells, so -1 for x or y reaches the column or row just outside
        // the macroblock.
        ctx->ref_cache[list][kCacheFirst + 8 * j + i] = ref;
        ctx->mv_cache[list][kCacheFirst + 8 * j + i] = mv;
      }
    }
  }
  // The edges as words of 4 digits, vertical ones first.
  std::string edges() {
    // Comes after the example's changes, because it is given the context and must see its final
    // state.
    AVCDEC_init_get_bs_func(ctx.get());
    if (own().mb_flags & kMbIntra) {
      AVCDEC_get_strength_intra(ctx.get(), row + 1, strength, ctx->mb_x, ctx->mb_y);
    } else {
      AVCDEC_get_strength_inter(ctx.get(), row + 1, strength, ctx->mb_x, ctx->mb_y);
    }
    std::string text;
    for (int i = 0; i < 32; ++i) {
      // Each word is one edge, from the left or top inwards, and each digit one block along it.
      // The bar parks between the 16 vertical and the 16 horizontal strengths.
      if (i && i % 4 == 0) text += i == 16 ? '|' : ' ';
      text += static_cast<char>('0' + strength[i]);
    }
    return text;
  }
};

struct Example {
  const char* name;
  std::function<void(Scene&)> set_up;
  const char* edges;
  int lists = 1;
};

const Example kExamples[] = {
    {"still", [](Scene&) {}, "0000 0000 0000 0000|0000 0000 0000 0000"},
    {"intra", [](Scene& s) { s.own().mb_flags = kMbIntraNxN; }, "4444 3333 3333 3333|4444 3333 3333 3333"},
    {"intra in a field, 8x8 transform",
     [](Scene& s) {
       s.own().mb_flags = kMbIntraNxN | kMbTransform8x8;
       // In a field the upper edge gets 3 instead of 4, while the left one keeps 4. The 8x8
       // transform has no edges at the odd positions, so those stay 0.
       s.ctx->field_pic = 1;
     },
     "4444 0000 3333 0000|3333 0000 3333 0000"},
    {"intra in the picture's corner",
     [](Scene& s) {
       s.own().mb_flags = kMbPcm;
       s.ctx->mb_x = s.ctx->mb_y = 0;
     },
     "0000 3333 3333 3333|0000 3333 3333 3333"},
    {"intra neighbours", [](Scene& s) { s.left().mb_flags = s.upper().mb_flags = kMbIntra16x16; },
     "4444 0000 0000 0000|4444 0000 0000 0000"},
    {"intra neighbours in a field",
     [](Scene& s) {
       s.left().mb_flags = s.upper().mb_flags = kMbIntra16x16;
       s.ctx->field_pic = 1;
     },
     "4444 0000 0000 0000|3333 0000 0000 0000"},
    {"edges to other slices left alone",
     [](Scene& s) {
       s.left().mb_flags = kMbIntra16x16;
       s.left().mb_slice = s.upper().mb_slice = 0;
       // The intra neighbour would give 4, but deblock_idc 2 turns off filtering across slices.
       s.ctx->mb_avail = 0;
       s.ctx->deblock_idc = 2;
     },
     "0000 0000 0000 0000|0000 0000 0000 0000"},
    {"coefficients in one block",
     [](Scene& s) {
       s.own().cbp_flags = 1;
       // The block in column 1 and row 1 touches vertical edges 1 and 2 in row 1, and horizontal
       // edges 1 and 2 in column 1.
       s.ctx->nz_cache[kCacheFirst + 8 + 1] = 3;
     },
     "0000 0200 0200 0000|0000 0200 0200 0000"},
    {"coefficients in an 8x8 block",
     [](Scene& s) {
       s.own().mb_flags = kMbTransform8x8;
       s.own().cbp_flags = 1;
     },
     "2200 0000 2200 0000|2200 0000 2200 0000"},
    {"8x8 block of the left neighbour whose counts are kept apart",
     [](Scene& s) {
       s.left().mb_flags = s.upper().mb_flags = kMbTransform8x8;
       // Bit 3 is the lower right 8x8 block, which meets the left edge in rows 2 and 3 and the
       // upper edge in columns 2 and 3. The count set for row 0 must not matter, because the
       // neighbour uses the 8x8 transform.
       s.left().cbp_flags = s.upper().cbp_flags = 8;
       s.ctx->nz_cache[kCacheFirst - 1] = 1;
     },
     "0022 0000 0000 0000|0022 0000 0000 0000"},
    {"vectors 3 apart",
     [](Scene& s) {
       s.motion(0, 0, 0, 0, {3, -3});
     },
     "0000 0000 0000 0000|0000 0000 0000 0000"},
    {"vectors 4 apart sideways",
     [](Scene& s) {
       // 4 quarter samples, one whole sample, is the limit at which vectors count as different;
       // the example before stays at 3.
       s.motion(0, 2, 0, 0, {4, 0});
     },
     "0000 0000 1111 0000|0011 0000 0000 0000"},
    {"vectors 2 apart downwards in a field",
     [](Scene& s) {
       // In a field the vertical limit is 2, as field rows lie twice as far apart.
       s.motion(0, 0, 2, 0, {0, 2});
       s.ctx->field_pic = 1;
     },
     "0011 0000 0000 0000|0000 0000 1111 0000"},
    {"another picture below",
     [](Scene& s) {
       s.motion(0, 0, 2, 1, {0, 0});
     },
     "0011 0000 0000 0000|0000 0000 1111 0000"},
    {"another index for the same picture",
     [](Scene& s) {
       s.motion(0, 0, 2, 1, {0, 0});
       // Index 1 now leads to picture 10 as well. Strength depends on the pictures, not on their
       // indices.
       s.ctx->slice_ref_ids[1].id[0][2] = 10;
     },
     "0000 0000 0000 0000|0000 0000 0000 0000"},
    {"neighbours of an earlier slice with other lists",
     [](Scene& s) {
       s.ctx->mb_avail = 0;
       s.left().mb_slice = s.upper().mb_slice = 0;
       // In slice 0 index 0 means picture 12, so the left edge gets 1 throughout. The upper
       // neighbour's last two blocks use index 2, which is picture 10 there, the same as in this
       // macroblock, and stay 0. With deblock_idc at 0 the edges are still filtered although
       // mb_avail is 0.
       s.ctx->slice_ref_ids[0].id[0][1] = 12;
       s.upper().ref_bottom[0][2] = s.upper().ref_bottom[0][3] = 2;
       s.ctx->slice_ref_ids[0].id[0][3] = 10;
     },
     "1111 0000 0000 0000|1100 0000 0000 0000"},
    {"a bipredicted neighbour of an earlier slice",
     [](Scene& s) {
       s.ctx->mb_avail = kAvcTop;
       s.left().mb_slice = 0;
       // Row 1 of the left neighbour uses two references against one here, and that alone gives 1.
       s.ctx->left_border.ref[1][1] = 0;
     },
     "0100 0000 0000 0000|0000 0000 0000 0000"},
    {"the same picture through the other list",
     [](Scene& s) {
       s.motion(0, 2, 0, -1, {0, 0});
       // Both lists hold picture 10 at index 0, so only the vectors count, and 3 is below the
       // limit.
       s.motion(1, 2, 0, 0, {3, 0});
       std::memset(s.upper().ref_bottom[0] + 2, -1, 2);
       std::memset(s.upper().ref_bottom[1] + 2, 0, 2);
     },
     "0000 0000 0000 0000|0000 0000 0000 0000", 2},
    {"two vectors into one picture, exchanged",
     [](Scene& s) {
       s.motion(0, -1, 0, 0, {0, 0});
       s.motion(1, -1, 0, 0, {20, 0});
       s.motion(0, 2, 0, 0, {20, 0});
       s.motion(1, 2, 0, 0, {0, 0});
       for (int i = 0; i < 4; ++i) {
         s.upper().ref_bottom[1][i] = 0;
         // Cells 4 to 7 are the upper neighbour's. In column 2 its vectors 0 and 20 match 20 and 0
         // here once exchanged; in column 3 it has 0 and 40, and neither pairing fits.
         s.ctx->mv_cache[1][4 + i] = {static_cast<int16_t>(i == 3 ? 40 : 20), 0};
       }
     },
     "0000 0000 0000 0000|0001 0000 0000 0000", 2},
};

}  // namespace

TEST(Strength, FollowsTheStandard) {
  for (const FeatureSet& set : feature_sets()) {
    const NarrowedCpu cpu(set.features);
    AVCDEC_init_simd_funcs();
    for (const Example& e : kExamples) {
      Scene scene(e.lists);
      e.set_up(scene);
      EXPECT_EQ(scene.edges(), e.edges) << e.name << ", features " << set.name;
    }
  }
}

TEST(Strength, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(strength_cases(), current_table, 2000), "");
}
