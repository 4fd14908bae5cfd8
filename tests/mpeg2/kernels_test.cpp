/*
 * Runs each prediction case on the table that MP2DEC_x86_function_init fills and expects no
 * difference from the portable kernels.
 */
#include <gtest/gtest.h>

#include "tests/mpeg2/prediction_cases.h"

TEST(PredictionKernels, EqualThePortableOnes) {
  EXPECT_EQ(kernel_check::difference(mpeg2_check::prediction_cases(), MP2DEC_x86_function_init, 50), "");
}
