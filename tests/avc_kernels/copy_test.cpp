/*
 * Expects no difference between the forms of the copying kernels.
 */
#include "tests/avc_kernels/copy_cases.h"

#include <gtest/gtest.h>

using namespace avc_check;

TEST(Copying, EveryFormEqualsThePortableOne) {
  EXPECT_EQ(difference(copy_cases(), current_table), "");
}
