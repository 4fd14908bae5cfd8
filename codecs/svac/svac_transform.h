#pragma once

// The inverse transforms in one dimension, in place, for unsigned numbers or lanes of them: damaged coefficients make
// the sums wrap.

template <class T>
[[gnu::always_inline]] inline void svac_inverse8(T (&c)[8]) {
  const T a0 = (c[0] + c[4]) * 8, a1 = (c[0] - c[4]) * 8;
  const T b0 = c[2] * 8 + (c[2] + c[6] * 2) * 2, b1 = (c[2] * 2 - c[6]) * 2 - c[6] * 8;
  const T d1 = (c[1] - c[3] + c[7]) * 2 - c[3], d2 = (c[1] - c[5] - c[7]) * 2 - c[5];
  const T d3 = (c[1] + c[3] + c[5]) * 2 + c[1], d4 = (c[3] - c[5] + c[7]) * 2 + c[7];
  const T even[4] = {a0 + b0, a1 + b1, a1 - b1, a0 - b0};
  const T odd[4] = {d3 * 4 + d4, d1 + d2 * 4, d1 * 4 - d2, d3 - d4 * 4};
  for (int i = 0; i < 4; ++i) {
    c[i] = even[i] + odd[i];
    c[7 - i] = even[i] - odd[i];
  }
}

template <class T>
[[gnu::always_inline]] inline void svac_inverse4(T (&c)[4]) {
  const T e0 = (c[0] + c[2]) * 4, e1 = (c[0] - c[2]) * 4;
  const T d0 = c[1] * 5 + c[3] * 2, d1 = c[1] * 2 - c[3] * 5;
  c[0] = e0 + d0;
  c[1] = e1 + d1;
  c[2] = e1 - d1;
  c[3] = e0 - d0;
}
