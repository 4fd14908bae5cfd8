#pragma once

#include <algorithm>

// The standard's inter prediction of single samples, step by step; the judge of the portable forms.
namespace avc_check {

// The luma sample at a position in quarters; full(x, y) is the reference sample in a column and row.
template <class Full>
int luma_sample(Full full, int quarter_x, int quarter_y) {
  const int x = quarter_x >> 2, y = quarter_y >> 2;
  const auto taps = [](auto at) { return at(-2) - 5 * at(-1) + 20 * at(0) + 20 * at(1) - 5 * at(2) + at(3); };
  const auto clip = [](int value) { return std::clamp(value, 0, 255); };
  const auto mean = [](int one, int other) { return (one + other + 1) >> 1; };

  const auto b1 = [&](int row) { return taps([&](int i) { return full(x + i, row); }); };
  const auto h1 = [&](int column) { return taps([&](int i) { return full(column, y + i); }); };
  const auto b = [&](int row) { return clip((b1(row) + 16) >> 5); };
  const auto h = [&](int column) { return clip((h1(column) + 16) >> 5); };
  const auto j = [&] { return clip((taps([&](int i) { return b1(y + i); }) + 512) >> 10); };

  switch ((quarter_x & 3) + 4 * (quarter_y & 3)) {
    case 0:
      return full(x, y);
    case 1:
      return mean(full(x, y), b(y));
    case 2:
      return b(y);
    case 3:
      return mean(full(x + 1, y), b(y));
    case 4:
      return mean(full(x, y), h(x));
    case 5:
      return mean(b(y), h(x));
    case 6:
      return mean(b(y), j());
    case 7:
      return mean(b(y), h(x + 1));
    case 8:
      return h(x);
    case 9:
      return mean(h(x), j());
    case 10:
      return j();
    case 11:
      return mean(j(), h(x + 1));
    case 12:
      return mean(full(x, y + 1), h(x));
    case 13:
      return mean(h(x), b(y + 1));
    case 14:
      return mean(j(), b(y + 1));
    default:
      return mean(h(x + 1), b(y + 1));
  }
}

// The chroma sample at a position in eighths.
template <class Full>
int chroma_sample(Full full, int eighth_x, int eighth_y) {
  const int x = eighth_x >> 3, y = eighth_y >> 3;
  const int dx = eighth_x & 7, dy = eighth_y & 7;
  return ((8 - dx) * (8 - dy) * full(x, y) + dx * (8 - dy) * full(x + 1, y) + (8 - dx) * dy * full(x, y + 1) +
          dx * dy * full(x + 1, y + 1) + 32) >>
         6;
}

}  // namespace avc_check
