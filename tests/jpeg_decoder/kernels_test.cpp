/*
 * Compares the packed kernels with the plain form on random blocks, and then pins down the
 * rounding of both kinds on blocks with nothing but a DC value.
 */
#include <gtest/gtest.h>

#include "tests/jpeg_decoder/kernel_cases.h"

using namespace jpeg_check;

TEST(JpegKernels, VectorFormsEqualThePlainOne) {
  EXPECT_EQ(difference(cases(), packed_table, 3000), "");
}

// No other decoder has the rounders of the vector set; these tell them, and the portable set's wrapping.
TEST(JpegKernels, FlatBlocksRoundAsEachSetDoes) {
  const struct {
    // A flat block gives dc / 8 + 0 before clipping: 1028 is 128.5 and shows the rounding, and
    // 4096 is 512, which wraps to 0 or clips to 255.
    int16_t dc;
    int portable, packed, packed_middle_rows;
  } examples[] = {{0, 0, 0, 0},          {1024, 128, 128, 128}, {1028, 128, 129, 128},
                  {2040, 255, 255, 255}, {-1024, 0, 0, 0},      {4096, 0, 255, 255}};
  for (const auto& [dc, portable, packed, middle] : examples) {
    for (const bool is_portable : {true, false}) {
      int16_t block[64] = {dc};
      uint8_t samples[64];
      (is_portable ? JPGDEC_kernels(0) : packed_table()).idct8x8_put[0](samples, 8, block, 0, 0);
      for (int i = 0; i < 64; ++i) {
        ASSERT_EQ(samples[i], is_portable ? portable : i / 8 == 3 || i / 8 == 4 ? middle : packed) << dc << " at " << i;
      }
    }
  }
}
