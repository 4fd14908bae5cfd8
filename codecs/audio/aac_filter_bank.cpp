/*
 * Rebuilds PCM from a channel's spectrum: raac_IMDCT runs raac_DCT4 in place over the
 * coefficients, windows the result, adds the half kept from the previous frame and keeps the other
 * half for the next. raac_DCT4 rotates pairs of values, runs a complex Fourier transform of half
 * the size and rotates again. The tables for both sizes are built once and then only read. Calls
 * for one Overlap must follow the order of the frames, since samples and window shape carry over.
 * The fixed-point scales of the stages depend on one another, so none can be changed alone.
 */
#include "codecs/audio/aac_filter_bank.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

namespace aac {

namespace {

// The cap matters for a value that rounds to 1.0 at 31 bits: 2^31 is one more than int32_t holds,
// so it becomes 2^31 - 1. Only the top is bounded.
int32_t ToFixed(double value, int bits) {
  return static_cast<int32_t>(std::min(std::round(std::ldexp(value, bits)), 2147483647.0));
}

// cos + sin and sin of an angle, from which a rotation takes three multiplications.
struct Rotation {
  // Scaled by 2^30, as cos + sin can reach the square root of 2. A mulhi with such a factor
  // therefore also divides by 4.
  int32_t sum;
  int32_t sine;
  explicit Rotation(double angle, double sign = 1)
      : sum(ToFixed(std::cos(angle) + std::sin(angle), 30)), sine(ToFixed(sign * std::sin(angle), 30)) {}
};

// Half a window, its first values with the last ones.
struct WindowPair {
  int32_t rising;
  int32_t falling;
};

// What a transform of one size needs.
struct Transform {
  int size;  // 128 or 1024
  std::vector<std::pair<Rotation, Rotation>> before;
  std::vector<Rotation> after;
  std::vector<Rotation> twiddles;      // of the Fourier transform's stages, three for each butterfly
  std::vector<WindowPair> windows[2];  // sine and Kaiser-Bessel-derived

  explicit Transform(int m) : size(m) {
    for (int i = 0; i < m / 4; ++i) {
      before.emplace_back(Rotation((4 * i + 1) * M_PI / (4 * m) - M_PI),
                          Rotation(-(2 * m + 3 + 4 * i) * M_PI / (4 * m)));
    }
    // One entry more than m / 4, since the last rotation in raac_DCT4 also reads entry i + 1.
    for (int q = 0; q <= m / 4; ++q) after.emplace_back(q * M_PI / m);
    // Stages are stored in the order in which R4Core walks them. For 1,024 the Fourier transform
    // has 512 points and starts with radix 8, which leaves n = 32, 128 and 512; for 128 it has 64
    // points and starts with radix 4, which leaves 16 and 64.
    for (int n = m == kFrame ? 32 : 16; n <= m / 2; n *= 4) {
      for (int j = 0; j < n / 4; ++j) {
        // 2 comes before 1 because bit reversal swaps the two middle quarters of a butterfly.
        for (int k : {2, 1, 3}) twiddles.emplace_back(2 * M_PI * k * j / n, -1);
      }
    }
    std::vector<double> sine(static_cast<size_t>(m)), derived(static_cast<size_t>(m));
    for (int i = 0; i < m; ++i) sine[size_t(i)] = std::sin(M_PI * (i + 0.5) / (2 * m));
    // Sums of a Kaiser window.
    const double alpha = m == kFrame ? 4 : 6;
    double sum = 0;
    auto kaiser = [&](int i) {
      const double x = 2.0 * i / m - 1;
      return std::cyl_bessel_i(0, M_PI * alpha * std::sqrt(std::max(1 - x * x, 0.0)));
    };
    for (int i = 0; i < m; ++i) derived[size_t(i)] = sum += kaiser(i);
    // The end value counts in the divisor only. As the Kaiser window is symmetric, the squares of
    // entries i and m - 1 - i then add up to 1, which overlapping halves need to keep the level.
    sum += kaiser(m);
    for (double& value : derived) value = std::sqrt(value / sum);
    for (const auto* values : {&sine, &derived}) {
      auto& window = windows[values == &derived];
      for (size_t j = 0; j < size_t(m) / 2; ++j) {
        window.push_back({ToFixed((*values)[j], 31), ToFixed((*values)[size_t(m) - 1 - j], 31)});
      }
    }
  }
};

// Never destroyed: players may run until the very end of the process.
const Transform& GetTransform(bool is_short) {
  // The first call builds both sizes, whichever it asks for, and the language runs each
  // initialisation once even when threads compete.
  static const Transform &small = *new Transform(kShort), &large = *new Transform(kFrame);
  return is_short ? small : large;
}

// raac_DCT4 views its int32_t array as these pairs, so re and im must stay adjacent with no other
// field.
struct Complex {
  int32_t re;
  int32_t im;
  Complex operator+(const Complex& other) const { return {re + other.re, im + other.im}; }
  Complex operator-(const Complex& other) const { return {re - other.re, im - other.im}; }
  Complex operator>>(int bits) const { return {re >> bits, im >> bits}; }
  // Times -i.
  Complex Back() const { return {im, -re}; }
};

// count must be a power of two. j counts with its bits mirrored, the carry running down from the
// top: 0, 4, 2, 6, 1, 5, 3, 7 for eight points. Without i < j each pair would be swapped twice and
// end where it began.
void BitReverse(Complex* x, int count) {
  for (int i = 0, j = 0; i < count; ++i) {
    if (i < j) std::swap(x[i], x[j]);
    int bit = count >> 1;
    for (; j & bit; bit >>= 1) j ^= bit;
    j ^= bit;
  }
}

// Four-point transforms, which need no multiplication. Nothing is scaled here, so values may grow
// fourfold; the guard bits of raac_DCT4 leave room for that.
void R4FirstPass(Complex* x, int count) {
  for (; count > 0; count -= 4, x += 4) {
    const Complex s0 = x[0] + x[1], s1 = x[2] + x[3], d0 = x[0] - x[1], d1 = (x[2] - x[3]).Back();
    x[0] = s0 + s1;
    x[1] = d0 + d1;
    x[2] = s0 - s1;
    x[3] = d0 - d1;
  }
}

// Halves the values.
void R8FirstPass(Complex* x, int count) {
  constexpr int32_t kRoot = 0x5A82799A;  // of 1/2, times 2^31
  for (; count > 0; count -= 8, x += 8) {
    const Complex s0 = x[0] + x[1], s1 = x[2] + x[3], s2 = x[4] + x[5], s3 = x[6] + x[7];
    const Complex d0 = x[0] - x[1], d1 = (x[2] - x[3]).Back(), d2 = x[4] - x[5], d3 = (x[6] - x[7]).Back();
    const Complex sum0 = (s0 + s1) >> 1, sum1 = (s2 + s3) >> 1;
    const Complex difference0 = (s0 - s1) >> 1, difference1 = ((s2 - s3) >> 1).Back();
    x[0] = sum0 + sum1;
    x[4] = sum0 - sum1;
    x[2] = difference0 + difference1;
    x[6] = difference0 - difference1;
    // An eighth of a turn back, and three eighths.
    const Complex even = (d0 + d1) >> 1, odd = (d0 - d1) >> 1;
    const Complex a = d2 + d3, b = d2 - d3;
    // With the root at 2^31, mulhi gives half the product, in step with the >> 1 on even and odd.
    const Complex turned_a{mulhi(a.re + a.im, kRoot), -mulhi(a.re - a.im, kRoot)};
    const Complex turned_b{-mulhi(b.re - b.im, kRoot), -mulhi(b.re + b.im, kRoot)};
    x[1] = even + turned_a;
    x[5] = even - turned_a;
    x[3] = odd + turned_b;
    x[7] = odd - turned_b;
  }
}

// Turns a value, and divides it by 4.
Complex Turn(const Complex& v, const Rotation& by) {
  const int32_t t = mulhi(by.sine, v.re + v.im);
  return {mulhi(by.sum + 2 * by.sine, v.re) - t, mulhi(by.sum, v.im) + t};
}

void R4Core(Complex* x, int count, int butterflies, const Rotation* twiddle) {
  for (; butterflies * 4 <= count; butterflies *= 4) {
    for (int group = 0; group < count; group += 4 * butterflies) {
      for (int j = 0; j < butterflies; ++j) {
        Complex* at = x + group + j;
        const Rotation* by = twiddle + 3 * j;
        // Turn divides the other three terms by 4, so this one has to be divided too.
        const Complex a = at[0] >> 2;
        const Complex b = Turn(at[butterflies], by[0]);
        const Complex c = Turn(at[2 * butterflies], by[1]);
        const Complex d = Turn(at[3 * butterflies], by[2]);
        const Complex sum = c + d, difference = (c - d).Back();
        at[0] = a + b + sum;
        at[butterflies] = a - b + difference;
        at[2 * butterflies] = a + b - sum;
        at[3 * butterflies] = a - b - difference;
      }
    }
    twiddle += 3 * butterflies;
  }
}

void raac_R4FFT(Complex* x, int count, const Transform& transform) {
  BitReverse(x, count);
  const bool is_long = transform.size == kFrame;
  is_long ? R8FirstPass(x, count) : R4FirstPass(x, count);
  R4Core(x, count, is_long ? 8 : 4, transform.twiddles.data());
}

// Leaves 1/(2m) of the true sums in place of the input. The two rotations divide by 4 each, and
// the Fourier transform by 2 * 4^3 = 128 for 1,024 or by 4^2 = 16 for 128.
void raac_DCT4(const Transform& transform, int32_t* z, int guard_bits) {
  constexpr int kGuard = 4;  // that the transform needs
  const int m = transform.size;
  // With 1 guard bit the input goes down by 3 and restore brings the output back up by 3; from 4
  // guard bits on no precision is given away.
  const int shift = std::max(kGuard - guard_bits, 0);
  for (int i = 0; i < m / 4; ++i) {
    const auto& [a, b] = transform.before[static_cast<size_t>(i)];
    const int32_t ar1 = z[2 * i] >> shift, ai2 = z[2 * i + 1] >> shift;
    const int32_t ai1 = z[m - 1 - 2 * i] >> shift, ar2 = z[m - 2 - 2 * i] >> shift;
    int32_t t = mulhi(a.sine, ar1 + ai1);
    z[2 * i] = mulhi(a.sum - 2 * a.sine, ar1) + t;
    z[2 * i + 1] = mulhi(a.sum, ai1) - t;
    t = mulhi(b.sine, ar2 + ai2);
    z[m - 1 - 2 * i] = mulhi(b.sum, ai2) - t;
    z[m - 2 - 2 * i] = mulhi(b.sum - 2 * b.sine, ar2) + t;
  }
  raac_R4FFT(reinterpret_cast<Complex*>(z), m / 2, transform);
  auto restore = [shift](int32_t value) {
    // Clamping first keeps the shift from overflowing: with a shift of 3, most is 2^27 - 1 and the
    // result stays within 2^30 either way.
    const int32_t most = (1 << (30 - shift)) - 1;
    return shift ? std::clamp(value, -most - 1, most) << shift : value;
  };
  for (int i = 0; i < m / 4; ++i) {
    const int32_t ar1 = z[2 * i], ai1 = z[2 * i + 1];
    const int32_t ar2 = z[m - 2 - 2 * i], ai2 = -z[m - 1 - 2 * i];
    const Rotation& first = transform.after[static_cast<size_t>(i)];
    const Rotation& second = transform.after[static_cast<size_t>(i + 1)];
    int32_t t = mulhi(first.sine, ar1 + ai1);
    z[m - 1 - 2 * i] = restore(t - mulhi(first.sum, ai1));
    z[2 * i] = restore(t + mulhi(first.sum - 2 * first.sine, ar1));
    t = mulhi(second.sine, ar2 + ai2);
    z[m - 2 - 2 * i] = restore(t - mulhi(second.sum, ai2));
    z[2 * i + 1] = restore(t + mulhi(second.sum - 2 * second.sine, ar2));
  }
}

// One window's 2M samples, the first half from the previous window's shape and the second from its own, are added to
// where they belong.
template <typename Add>
void ApplyWindow(const int32_t* x, int m, const WindowPair* previous, const WindowPair* current, Add add) {
  // The m values unfold into 2m by symmetry: v goes to j negated and to m - 1 - j, w to m + j and
  // 2m - 1 - j with the same sign. The mirrored parts cancel against those of the neighbouring
  // window.
  for (int j = 0; j < m / 2; ++j) {
    const int32_t v = x[m / 2 + j], w = x[m / 2 - 1 - j];
    add(j, -mulhi(previous[j].rising, v));
    add(m - 1 - j, mulhi(previous[j].falling, v));
    add(2 * m - 1 - j, mulhi(current[j].rising, w));
    add(m + j, mulhi(current[j].falling, w));
  }
}

int16_t ToPcm(int32_t value) {
  // Coefficients come in at 32 times their value; raac_DCT4 and the windows each halve that, which
  // leaves 8. Adding 4 rounds to nearest, halves upward: 12 gives 2 and -12 gives -1.
  return static_cast<int16_t>(std::clamp((value + 4) >> 3, -32768, 32767));
}

}  // namespace

void raac_IMDCT(Channel& channel, Overlap& overlap, int16_t* out, int stride) {
  const IcsInfo& ics = channel.ics;
  const Transform& transform = GetTransform(ics.IsShort());
  const Transform& small = GetTransform(true);
  const int previous_shape = overlap.shape;
  const int shape = ics.shape;
  constexpr int kFlat = (kFrame - kShort) / 2;  // where a long window meets short ones

  int32_t samples[2 * kFrame] = {};
  std::copy_n(overlap.samples, kFrame, samples);
  auto add_at = [&](int offset) { return [&samples, offset](int i, int32_t value) { samples[offset + i] += value; }; };
  int32_t* x = channel.coefficients;
  if (ics.IsShort()) {
    for (int window = 0; window < kWindows; ++window, x += kShort) {
      raac_DCT4(transform, x, channel.guard_bits);
      // Only the first short window meets the previous frame, so only it rises with that frame's
      // shape. The windows start at 448, 576 and so on up to 1,344; the last ends at 1,600 and
      // reaches into the next frame.
      ApplyWindow(x, kShort, small.windows[window ? shape : previous_shape].data(), small.windows[shape].data(),
                  add_at(kFlat + window * kShort));
    }
  } else {
    raac_DCT4(transform, x, channel.guard_bits);
    // Beside short windows the slope is theirs, with zeros before and a flat part behind it.
    auto slope = [&](bool is_short, int its_shape, int j) {
      if (!is_short) return transform.windows[its_shape][static_cast<size_t>(j)];
      // INT32_MAX stands for 1.0. For j from 448 to 511 the 64 pairs of the short window follow.
      if (j < kFlat) return WindowPair{0, INT32_MAX};
      return small.windows[its_shape][static_cast<size_t>(j - kFlat)];
    };
    const bool after_short = ics.sequence == IcsInfo::kLongStop, before_short = ics.sequence == IcsInfo::kLongStart;
    for (int j = 0; j < kFrame / 2; ++j) {
      const WindowPair rise = slope(after_short, previous_shape, j), fall = slope(before_short, shape, j);
      const int32_t v = x[kFrame / 2 + j], w = x[kFrame / 2 - 1 - j];
      samples[j] -= mulhi(rise.rising, v);
      samples[kFrame - 1 - j] += mulhi(rise.falling, v);
      samples[2 * kFrame - 1 - j] = mulhi(fall.rising, w);
      samples[kFrame + j] = mulhi(fall.falling, w);
    }
  }
  // With out null the work above is still needed, because the next frame adds this one's overlap.
  for (int i = 0; out && i < kFrame; ++i) out[i * stride] = ToPcm(samples[i]);
  std::copy_n(samples + kFrame, kFrame, overlap.samples);
  overlap.shape = ics.shape;
}

}  // namespace aac
