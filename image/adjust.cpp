// Brightness, contrast, saturation and hue.

#include <algorithm>
#include <array>
#include <cmath>

#include "image/postproc.h"
#include "image/switches.h"

namespace {

using Table = std::array<uint8_t, 256>;

// Half is the setting for no change; the tolerance admits values that were computed and just miss
// it.
bool IsNeutral(float level) {
  return level >= 0.49999 && level <= 0.50001;
}

int AverageLuma(const uint8_t* luma, int samples) {
  uint64_t sum = 0;
  // Partial sums in 32 bits, which vectorise.
  for (int start = 0; start < samples; start += 1 << 20) {
    // A part has at most 2^20 samples of 255, about 267 million, which fits 32 bits.
    uint32_t part = 0;
    int end = std::min(samples, start + (1 << 20));
    for (int i = start; i < end; ++i) part += luma[i];
    sum += part;
  }
  return static_cast<int>(sum / static_cast<uint32_t>(samples));
}

// The levels as steps, with 256, 64 and 50 for no change.
struct Steps {
  // Runs from 1 to 511, contrast from 0 to 128 and saturation from 0 to 100.
  int brightness;
  int contrast;
  int saturation;
};

struct Curve {
  int limit = 0;  // a ceiling for darker pictures, an offset for brighter ones
  float gain = 1;
  float saturation = 1;
};

// Dark pictures are treated gently, so that turning up a setting doesn't wash them out.
Curve MakeCurve(const Steps& steps, int average) {
  const int b = steps.brightness;
  const int k = steps.contrast;
  const auto contrast = static_cast<float>(k);
  const float normal = contrast / static_cast<float>(k / 4 + 48);
  const float gentle = contrast / static_cast<float>(k / 2 + 32);
  // Both gains are 1 at contrast 64, so the change between them makes no jump there. At 32 the
  // normal one is 0.57 and the gentle one 0.67, which keeps more of a dark picture's contrast.
  const bool dark_and_flat = k < 64 && average < 75;
  const float gain = dark_and_flat ? gentle : normal;
  Curve curve;
  if (b == 256) {
    curve.saturation = contrast / 64;
    curve.gain = gain;
  } else if (b < 256) {
    // The ceiling sinks with brightness: step 128 at contrast 64 gives 15 + 128 + 0 = 143.
    curve.limit = std::clamp(30 * (256 - b) / 256 + b + ((k - 64) >> 1), 0, 255);
    // At contrast 64 this is b / 255. Low brightness with low contrast would make it negative,
    // which would turn colours into their opposites, hence the floor of 0.
    curve.saturation =
        std::max(0.0f, contrast * static_cast<float>(b + k - 64) / static_cast<float>(64 * (k - 64) + 16320));
    // 355 is 256 + 99, so the factor nears 1 as b nears the neutral 256.
    curve.gain = static_cast<float>(b + 99) * gain / 355;
  } else {
    // Falls from 1 at b = 256 to 0 at 511, so the brightest setting takes all colour away.
    const float fading = static_cast<float>(5 * (511 - b)) / static_cast<float>(2299 - 4 * b);
    const bool bright = average > 75;
    const bool steep = bright && b >= 333 && k >= 71;
    // Draws a high contrast back towards 70 as brightness rises: 100 becomes 85 at b = 422 and 70
    // at 511.
    const float held = steep ? static_cast<float>(k - (b - 332) * (k - 70) / 179) : contrast;
    curve.saturation = fading * held / 64;
    const auto above = static_cast<float>(b - 256);
    // A bright average is at least 76, so the divisor is at least 26. The two formulas nearly meet
    // there: 1 at 75, 0.96 at 76.
    const float share = bright ? 25.0f / static_cast<float>(average - 50) : static_cast<float>(200 - average) / 125;
    curve.limit = static_cast<int>((bright ? 0.85 : 0.8) * (b - 256));
    // A share of 1 keeps the slope at about 1 for any b; brighter pictures have a smaller share
    // and so a flatter curve, which leaves room for the offset.
    const float slope = (std::trunc(above * share) + static_cast<float>(611 - b)) / 355;
    curve.gain = steep ? slope * held / static_cast<float>(k / 4 + 48) : slope * gain;
  }
  return curve;
}

Table MakeLumaTable(const Steps& steps, int average, const Curve& curve) {
  const bool darker = steps.brightness < 256;
  // The pivot is the level that the gain leaves in place, before the ceiling or offset is applied.
  const bool from_black = (steps.contrast > 64 && average < 75) || (!darker && curve.gain < 1);
  const int pivot = from_black ? 0 : 30;
  Table table;
  for (int i = 0; i < 256; ++i) {
    int value = static_cast<int>(static_cast<float>(i - pivot) * curve.gain + static_cast<float>(pivot));
    value = darker ? std::min(value, curve.limit) : std::min(value + curve.limit, 235);
    // The floor comes last because the ceiling can be below 16: with b = 1 and contrast 0 it is 0,
    // and the whole picture becomes 16.
    table[static_cast<size_t>(i)] = static_cast<uint8_t>(std::max(value, 16));
  }
  return table;
}

Table MakeChromaTable(const Steps& steps, const Curve& curve) {
  const auto step = static_cast<float>(steps.saturation);
  const float s = curve.saturation;
  // Both forms give s at step 50. Above that, a gain over 1 moves towards 2 instead of doubling: s
  // = 1.5 at step 75 gives 1.75, and 2 at step 100.
  const float gain = s > 1 && steps.saturation > 50 ? s + (step - 50) * (2 - s) / 50 : step * s / 50;
  Table table;
  for (int i = 0; i < 256; ++i) {
    // Converting before 128 is added rounds both sides towards grey alike: with a gain of 1.5, 125
    // becomes 124 and 131 becomes 132.
    int value = static_cast<int>(static_cast<float>(i - 128) * gain) + 128;
    table[static_cast<size_t>(i)] = static_cast<uint8_t>(std::clamp(value, 16, 240));
  }
  return table;
}

void Apply(const Table& table, uint8_t* samples, int count) {
  for (int i = 0; i < count; ++i) samples[i] = table[samples[i]];
}

uint8_t ToSample(float value) {
  return static_cast<uint8_t>(std::clamp(static_cast<int>(value), 0, 255));
}
uint8_t ToSample(int value) {
  return static_cast<uint8_t>(std::clamp(value, 0, 255));
}

void RotateHue(uint8_t* __restrict u, uint8_t* __restrict v, int count, float sine, float cosine) {
  for (int i = 0; i < count; ++i) {
    // Both samples are read before either is written, as each result needs the old pair.
    const auto a = static_cast<float>(u[i] - 128);
    const auto b = static_cast<float>(v[i] - 128);
    u[i] = ToSample(cosine * a + 128 + sine * b);
    v[i] = ToSample(128 - sine * a + cosine * b);
  }
}

void RotateHueFixedPoint(uint8_t* __restrict u, uint8_t* __restrict v, int count, float sine, float cosine) {
  const int s = static_cast<int>(16384 * sine);
  const int c = static_cast<int>(16384 * cosine);
  // Grey in the same 14-bit scale, added before the shift: with a cosine of 0.5 and no sine, a =
  // 40 gives (8192 * 40 + 2097152) >> 14 = 148.
  constexpr int kMiddle = 128 << 14;
  for (int i = 0; i < count; ++i) {
    const int a = u[i] - 128;
    const int b = v[i] - 128;
    u[i] = ToSample((c * a + s * b + kMiddle) >> 14);
    v[i] = ToSample((c * b - s * a + kMiddle) >> 14);
  }
}

void AdjustHue(float hue, int samples, const YUV_FRAME& planes) {
  int degrees = static_cast<int>(360 * hue);
  // Puts no turn at the middle: hue 0.5 is 180 and becomes 0, 0.75 becomes 90, and 0.25 becomes
  // 270, a quarter turn the other way.
  degrees += degrees >= 180 ? -180 : 180;
  // The display has always turned by these: pi to two decimals, and the result to six.
  auto rounded = [](double value) { return static_cast<float>(std::round(value * 1e6) / 1e6); };
  const double angle = degrees * 3.14 / 180;
  const bool fixed_point = VEK_ISSE2_ENABLE_FLAG && samples % 64 == 0;
  (fixed_point ? RotateHueFixedPoint : RotateHue)(planes.u, planes.v, samples / 4, rounded(std::sin(angle)),
                                                  rounded(std::cos(angle)));
}

}  // namespace

uint32_t POSTPROC_AdustOneImageYV12(float brightness, float contrast, float hue, float saturation, int32_t samples,
                                    YUV_FRAME* planes) {
  for (float level : {brightness, contrast, hue, saturation}) {
    // Written as a negation so that NaN is refused too. Nothing has been changed at this point.
    if (!(level >= 0 && level <= 1)) return 0;
  }
  // Also keeps AverageLuma from dividing by zero.
  if (samples <= 0) return 1;
  if (!IsNeutral(hue)) AdjustHue(hue, samples, *planes);
  // Not just a shortcut: even neutral tables would limit luma to 16..235 and chroma to 16..240.
  if (IsNeutral(brightness) && IsNeutral(contrast) && IsNeutral(saturation)) return 1;

  const Steps steps{static_cast<int>(510 * brightness + 1), static_cast<int>(128 * contrast),
                    static_cast<int>(100 * saturation)};
  // Measured before the luma table is applied, since both tables depend on the original average.
  const int average = AverageLuma(planes->y, samples);
  const Curve curve = MakeCurve(steps, average);
  Apply(MakeLumaTable(steps, average, curve), planes->y, samples);
  const Table chroma = MakeChromaTable(steps, curve);
  // One sample of each chroma plane serves four of luma. Sharing one table scales both planes
  // alike.
  Apply(chroma, planes->u, samples / 4);
  Apply(chroma, planes->v, samples / 4);
  return 1;
}

uint32_t ADJ_Process(ADJ_PARAM* param) {
  return POSTPROC_AdustOneImageYV12(param->brightness, param->contrast, param->hue, param->saturation, param->samples,
                                    &param->planes);
}
