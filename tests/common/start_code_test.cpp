/*
 * Splits byte strings at their start codes and compares the payloads with a table of cases. The
 * units only refer to the data, so Copy turns their spans into vectors, which can be compared.
 */
#include "common/StartCode.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Copy(std::span<const uint8_t> bytes) {
  return {bytes.begin(), bytes.end()};
}

TEST(Units, EndAtTheNextStartCodeOrWithTheData) {
  const struct {
    const char* what;
    Bytes data;
    // The least length of the last unit. An empty unit at the end is dropped for 1 and kept for 0,
    // but an empty one between two codes stays either way.
    size_t needed;
    std::vector<Bytes> payloads;
  } cases[] = {
      {"nothing", {}, 1, {}},
      {"no start code", {9, 0, 0, 2, 1}, 1, {}},
      {"bytes in front", {9, 0, 0, 1, 7, 8}, 1, {{7, 8}}},
      {"right behind another one", {9, 9, 1, 0, 0, 1, 7, 1, 0, 0, 1, 8}, 1, {{7, 1}, {8}}},
      {"codes of three and four bytes", {0, 0, 0, 1, 7, 0, 0, 1, 8, 0, 0, 0, 1, 9}, 1, {{7}, {8, 0}, {9}}},
      {"zeros at the end", {0, 0, 1, 7, 0, 0, 0}, 1, {{7, 0, 0, 0}}},
      {"a code cut short", {0, 0, 1, 7, 0, 0}, 1, {{7, 0, 0}}},
      {"a code without a unit", {0, 0, 1, 7, 0, 0, 1}, 1, {{7}}},
      {"a code without a unit, asked for", {0, 0, 1, 7, 0, 0, 1}, 0, {{7}, {}}},
      {"a code without a unit in the midst", {0, 0, 1, 0, 0, 1, 7}, 1, {{}, {7}}},
      {"a last unit of the needed length", {0, 0, 1, 7, 0, 0, 1, 8, 9}, 2, {{7}, {8, 9}}},
      {"a last unit that is too short", {0, 0, 1, 7, 0, 0, 1, 8}, 2, {{7}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    std::vector<Bytes> payloads;
    for (const zelvo::Unit unit : zelvo::Units(c.data, c.needed)) {
      payloads.push_back(Copy(unit.Payload()));
      // Rest runs to the end of the data, past later start codes. In {9, 0, 0, 1, 7, 8} the unit
      // has the offset 1, and its rest starts at 4. For a code of four bytes the first zero
      // belongs to the unit before.
      EXPECT_EQ(Copy(unit.Rest()), Copy(std::span(c.data).subspan(unit.Offset() + 3)));
    }
    EXPECT_EQ(payloads, c.payloads);
  }
}

}  // namespace
