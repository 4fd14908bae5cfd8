/*
 * Predicts each sample from the last six differences and the last two reconstructed signals, then
 * corrects itself with the code word. For each sample the caller runs Estimate and then Decode:
 * the first leaves the estimates and the scale factor in the state, the second turns the code into
 * a difference, adds it to the estimate and adapts predictor and quantiser. Encoder and decoder
 * stay in step as long as both pass the same codes through the same calls.
 */
#include "codecs/audio/g726_state.h"

#include <algorithm>
#include <bit>
#include <cstdlib>

namespace {

// By the magnitude of a code word: what it stands for in the logarithmic domain, how it moves the scale factor, and how
// it counts for the speed of adaptation.
struct Quantiser {
  int16_t level[16];
  int16_t w[16];
  uint8_t f[16];
};
constexpr Quantiser kQuantisers[] = {
    {{116, 365}, {-22, 439}, {0, 7}},
    {{-2048, 135, 273, 373}, {-4, 30, 137, 582}, {0, 1, 2, 7}},
    {{-2048, 4, 135, 213, 273, 323, 373, 425}, {-12, 18, 41, 64, 112, 198, 355, 1122}, {0, 0, 0, 1, 1, 1, 3, 7}},
    {{-2048, -66, 28, 104, 169, 224, 274, 318, 358, 395, 429, 459, 488, 514, 539, 566},
     {14, 14, 24, 39, 40, 41, 58, 100, 141, 179, 219, 280, 358, 440, 529, 696},
     {0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 2, 3, 4, 5, 6, 6}},
};

int Sign(int value) {
  return value < 0 ? -1 : 1;
}

}  // namespace

// The mantissa is normalised to 32 to 63: 100 has exponent 7 and mantissa 50, as 50 / 64 * 128 =
// 100. Zero gets mantissa 32 with exponent 0.
G726State::Float::Float(int value) : negative(value < 0) {
  const int magnitude = std::abs(value);
  exponent = std::bit_width(static_cast<uint32_t>(magnitude));
  mantissa = magnitude ? (magnitude << 6) >> exponent : 32;
}

// Coefficients count in units of 1/16384 and the product comes out doubled; Estimate halves the
// sums. 16384 times 100 gives mantissa 103 and product 206, so about 100 after halving, as the
// short mantissas are inexact.
int G726State::Multiply(int coefficient, const Float& value) {
  const Float factor(coefficient >> 2);
  const int exponent = factor.exponent + value.exponent;
  const int mantissa = (factor.mantissa * value.mantissa + 48) >> 4;
  const int product = exponent > 26 ? (mantissa << 7 << (exponent - 26)) & 0x7FFF : mantissa << 7 >> (26 - exponent);
  return factor.negative != value.negative ? -product : product;
}

void G726State::Reset() {
  *this = G726State(bits_);
}

int G726State::Estimate() {
  int zeros = 0;
  for (int i = 0; i < 6; ++i) zeros += Multiply(b_[i], dq_[i]);
  const int poles = Multiply(a_[0], sr_[0]) + Multiply(a_[1], sr_[1]);
  sez_ = static_cast<int16_t>(zeros) >> 1;
  se_ = static_cast<int16_t>(zeros + poles) >> 1;
  UpdateScale();
  return se_;
}

void G726State::UpdateScale() {
  // The weight of the fast part, from 0 to 64. With yu_ 800, a slow part of 544 and ap_ 128, the
  // weight is 32 and y_ becomes 544 + 128 = 672.
  const int al = ap_ >= 256 ? 64 : ap_ >> 2;
  const int slow = yl_ >> 6;
  const int difference = yu_ - slow;
  // The magnitude is rounded down, whatever the sign.
  y_ = slow + Sign(difference) * (std::abs(difference) * al >> 6);
}

int G726State::Decode(int code) {
  const int sign_bit = 1 << (bits_ - 1);
  const bool negative = code & sign_bit;
  const int magnitude = negative ? 2 * sign_bit - 1 - code : code;
  const int log = kQuantisers[bits_ - 2].level[magnitude] + (y_ >> 2);
  // Back from the logarithm: 840 has exponent 6 and fraction 72, so (200 << 7) >> 8 = 100. A sum
  // below zero, as the level -2048 gives, stands for no difference.
  int dq = log < 0 ? 0 : ((128 + (log & 127)) << 7) >> (14 - (log >> 7 & 15));

  const int exponent = yl_ >> 15;
  // The slow scale factor taken out of the logarithm; three quarters of it are the limit. The
  // initial yl_ of 34816 gives 34 << 1 = 68, so after a tone a difference above 51 counts as a
  // transition.
  const int threshold = exponent > 9 ? 31 << 10 : (32 + (yl_ >> 10 & 31)) << exponent;
  const bool transition = td_ && dq > (threshold + (threshold >> 1)) >> 1;
  if (negative) dq = -dq;
  const int sr = static_cast<int16_t>(se_ + dq);

  // Must run before the histories shift, since it compares the new difference with the signs of
  // the six before it. It also settles td_, which AdaptQuantiser reads.
  UpdatePredictor(dq, transition);
  std::copy_backward(dq_, dq_ + 5, dq_ + 6);
  dq_[0] = Float(dq);
  // A difference of 0 has lost its sign, so the sign is taken from the code word.
  dq_[0].negative = negative;
  sr_[1] = sr_[0];
  sr_[0] = Float(sr);
  AdaptQuantiser(magnitude, transition);
  return sr;
}

void G726State::UpdatePredictor(int dq, bool transition) {
  const int partial = sez_ + dq;
  const int pk = partial < 0 ? 1 : 0;
  const bool is_zero = partial == 0;
  if (transition) {
    std::fill(a_, a_ + 2, 0);
    std::fill(b_, b_ + 6, 0);
    td_ = false;
  } else {
    const int same0 = pk == pk_[0] ? 1 : -1;
    const int same1 = pk == pk_[1] ? 1 : -1;
    const int a1 = a_[0];
    const int f = 4 * std::clamp(a1, -8191, 8191);
    int a2 = a_[1] - (a_[1] >> 7);
    if (!is_zero) a2 += same1 * 128 + ((-same0 * f) >> 7);
    a_[1] = std::clamp(a2, -12288, 12288);
    // The new second coefficient bounds the first, which keeps the pole filter stable; therefore
    // a_[1] is updated before a_[0]. With a_[1] at 12288, a_[0] stays within 3072 either way.
    const int limit = 15360 - a_[1];
    a_[0] = std::clamp(a1 - (a1 >> 8) + (is_zero ? 0 : same0 * 192), -limit, limit);
    const int leak = bits_ == 5 ? 9 : 8;
    for (int i = 0; i < 6; ++i) {
      // Just the signs count: equal signs push the coefficient up, different ones down, and a
      // difference of 0 leaves the leak alone at work.
      const int move = dq == 0 ? 0 : (dq < 0) == dq_[i].negative ? 128 : -128;
      b_[i] += move - (b_[i] >> leak);
    }
    td_ = a_[1] < -11776;
  }
  pk_[1] = pk_[0];
  pk_[0] = pk;
}

void G726State::AdaptQuantiser(int magnitude, bool transition) {
  const Quantiser& quantiser = kQuantisers[bits_ - 2];
  yu_ = std::clamp(y_ + (((quantiser.w[magnitude] << 5) - y_) >> 5), 544, 5120);
  // Holds 64 times the average of yu_, so the initial 34816 = 64 * 544 does not move while yu_
  // stays at 544.
  yl_ += yu_ + (-yl_ >> 6);
  const int f = quantiser.f[magnitude];
  dms_ += ((f << 9) - dms_) >> 5;
  dml_ += ((f << 11) - dml_) >> 7;
  if (transition) {
    ap_ = 256;
  } else {
    // dml_ is kept at four times the scale of dms_, hence the shift. When both averages agree
    // within an eighth, adaptation slows down towards 0; otherwise it heads for 512.
    const bool steady = !td_ && y_ >= 1536 && std::abs((dms_ << 2) - dml_) < dml_ >> 3;
    ap_ += ((steady ? 0 : 512) - ap_) >> 4;
  }
}
