/*
 * Improves planar pictures with modules chosen by bits for each call. MP_VIE_Process checks both
 * pictures, copies the source to the destination and lets Picture change the copy in place, by
 * lookup curves and by filters over neighbouring pixels. An Enhancer in the caller's first memory
 * block holds the settings, found by key through kRanges; the second block is scratch space for
 * the filters. As that space belongs to the instance, two calls of MP_VIE_Process on one instance
 * must not overlap.
 */
#include "enhance/Enhalo.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "enhance/filters.h"

namespace {

constexpr uint32_t kValuesByKey = 2;
constexpr uint32_t kPlanar420 = 2;

enum Module : uint32_t {
  kColours = 0x01,
  kStretch = 0x02,
  kLevels = 0x04,
  kSharpen = 0x08,
  kSmooth = 0x10,
  kHaze = 0x20,
  kSpecks = 0x40,
  kTint = 0x80,
};

enum Value {
  kBrightness,
  kContrast,
  kSaturation,
  kStretchPercent,
  kStretchContrast,
  kStretchBrightness,
  kStretchSaturation,
  kWhite,
  kMiddle,
  kBlack,
  kSharpness,
  kSmoothness,
  kDistance,
  kThreshold,
  kHazePercent,
  kBlue,
  kRed,
  kValues
};

struct Range {
  uint32_t key;
  int least;
  int most;
  int usual;
};
// The rows must stand in the order of Value, because a row's position is also its place in
// Enhancer::value: key 1025 is row 14, kHazePercent. The assertion below checks the number of
// rows, not their order.
constexpr Range kRanges[] = {
    {1, -255, 255, 0},    {2, -256, 255, 0},    {3, -256, 255, 0},  {257, 0, 100, 25},   {258, -256, 255, 0},
    {259, -255, 255, 0},  {260, -256, 255, 0},  {513, 0, 255, 220}, {514, -255, 255, 0}, {515, 0, 255, 26},
    {769, 0, 255, 60},    {1281, 0, 255, 80},   {1282, 1, 15, 2},   {1283, 0, 255, 5},   {1025, 0, 100, 50},
    {1537, -256, 255, 0}, {1538, -256, 255, 0},
};
static_assert(std::size(kRanges) == kValues);

// Black and white of video.
constexpr float kVideoBlack = 16, kVideoWhite = 235, kGrey = 128;

// Built inside the caller's memory and owning nothing, so it needs no destroying. A picture may be
// no larger than width and height, whose product is the size of work.
struct Enhancer {
  uint32_t width;
  uint32_t height;
  uint8_t* work;
  int value[kValues];
};

int FindKey(uint32_t key) {
  const auto found = std::find_if(std::begin(kRanges), std::end(kRanges), [=](const Range& r) { return r.key == key; });
  return found == std::end(kRanges) ? -1 : static_cast<int>(found - kRanges);
}

// The length is compared before count is read, so that a shorter block isn't read as a list. An
// empty list passes.
bool IsList(const void* instance, uint32_t kind, const void* list, uint32_t length) {
  return instance && kind == kValuesByKey && list && length == sizeof(_IPG_KEY_PARAM_LIST_) &&
         static_cast<const _IPG_KEY_PARAM_LIST_*>(list)->count <= std::size(_IPG_KEY_PARAM_LIST_{}.param);
}

class Picture {
 public:
  Picture(const MP_VIE_PICTURE& picture, const Enhancer& enhancer) : enhancer_(enhancer) {
    for (uint32_t i = 0; i < 3; ++i) {
      plane_[i] = {picture.plane[i], picture.width / (i ? 2 : 1), picture.height / (i ? 2 : 1), picture.pitch[i]};
    }
    // Rows are packed at the picture's own width; IsPicture has made sure that they fit the block
    // sized for the largest picture.
    work_ = {enhancer.work, picture.width, picture.height, picture.width};
  }

  // The order is fixed here and matters, as modules work on what the earlier ones left: haze and
  // stretch measure their levels after specks and noise were treated.
  void Run(uint32_t modules) {
    const auto& value = enhancer_.value;
    if (modules & kSpecks) RemoveSpecks(Luma(), work_);
    if (modules & kSmooth) Smooth(Luma(), work_, value[kSmoothness], value[kDistance], value[kThreshold]);
    if (modules & kHaze) RemoveHaze(static_cast<float>(value[kHazePercent]) / 100);
    if (modules & kStretch) {
      Stretch(static_cast<float>(value[kStretchPercent]) / 100);
      ChangeColours(value[kStretchBrightness], value[kStretchContrast], value[kStretchSaturation]);
    }
    if (modules & kLevels) SetLevels(value[kBlack], value[kMiddle], value[kWhite]);
    if (modules & kColours) ChangeColours(value[kBrightness], value[kContrast], value[kSaturation]);
    if (modules & kTint) {
      // V comes before U.
      Shift(plane_[1], value[kRed]);
      Shift(plane_[2], value[kBlue]);
    }
    if (modules & kSharpen) ::Sharpen(Luma(), work_, value[kSharpness]);
  }

 private:
  Plane Luma() const { return plane_[0]; }

  void ChangeColours(int brightness, int contrast, int saturation) {
    // Contrast turns the line about 128 and brightness moves it, in one curve so that rounding
    // happens once: contrast 128 and brightness 10 take level 168 to 40 * 1.5 + 128 + 10 = 198.
    const float steeper = 1 + static_cast<float>(contrast) / 256, fuller = 1 + static_cast<float>(saturation) / 256;
    const auto lift = static_cast<float>(brightness);
    if (brightness || contrast) {
      Apply(MakeCurve([=](float level) { return (level - kGrey) * steeper + kGrey + lift; }), Luma());
    }
    if (saturation) {
      const Curve curve = MakeCurve([=](float level) { return (level - kGrey) * fuller + kGrey; });
      Apply(curve, plane_[1]);
      Apply(curve, plane_[2]);
    }
  }

  // Moves the levels from..to share of the way to the range of video.
  void Spread(float from, float to, float share) {
    // A plane of one level has no range to spread, and would divide by zero below.
    if (to - from < 1) return;
    // From 40 to 200 with a share of 0.25, the ends become 34 and 208.75, so level 120 becomes
    // 121.
    const float low = from + (kVideoBlack - from) * share, high = to + (kVideoWhite - to) * share;
    Apply(MakeCurve([=](float level) { return low + (level - from) * (high - low) / (to - from); }), Luma());
  }

  void Stretch(float share) { Spread(FindLevel(Luma(), 0.01f), FindLevel(Luma(), 0.99f), share); }

  // Haze lifts the darkest parts and leaves white as it is.
  void RemoveHaze(float share) {
    const float darkest = FindLevel(Luma(), 0.01f);
    // With video white as the upper end, no share moves it; darkest 56 and a share of 0.5 give a
    // lower end of 36.
    if (darkest > kVideoBlack && darkest < kVideoWhite) Spread(darkest, kVideoWhite, share);
  }

  void SetLevels(int black, int middle, int white) {
    const auto from = static_cast<float>(black), to = static_cast<float>(white);
    // MP_VIE_SetConfig checks values one by one, so black may lie above white; the luma then stays
    // as it is.
    if (to - from < 1) return;
    const auto lift = static_cast<float>(middle);
    Apply(MakeCurve([=](float level) {
            const float share = std::clamp((level - from) / (to - from), 0.f, 1.f);
            // The lift vanishes at both ends and counts a quarter halfway: with black 26, white
            // 220 and middle 100, level 123 gives 16 + 109.5 + 25 = 150.5.
            return kVideoBlack + share * (kVideoWhite - kVideoBlack) + lift * share * (1 - share);
          }),
          Luma());
  }

  static void Shift(Plane plane, int levels) {
    if (levels) Apply(MakeCurve([=](float level) { return level + static_cast<float>(levels) / 2; }), plane);
  }

  const Enhancer& enhancer_;
  Plane plane_[3];
  Plane work_;
};

// The size limits keep the filters within the work plane. Halves round down, so a width of 5 has 2
// chroma samples.
bool IsPicture(const MP_VIE_PICTURE* picture, uint32_t length, const Enhancer& enhancer) {
  return picture && length == sizeof *picture && picture->format == kPlanar420 && picture->width && picture->height &&
         picture->width <= enhancer.width && picture->height <= enhancer.height &&
         picture->pitch[0] >= picture->width && picture->pitch[1] >= picture->width / 2 &&
         picture->pitch[2] >= picture->width / 2 && picture->plane[0] && picture->plane[1] && picture->plane[2];
}

}  // namespace

int MP_VIE_GetMemSize(const MP_VIE_CREATE_PARAM* param, MP_VIE_MEMORY memory[2]) {
  if (!param || !memory || !param->width || !param->height) return -1;
  memory[0] = {sizeof(Enhancer), alignof(Enhancer), nullptr};
  memory[1] = {size_t{param->width} * param->height, 64, nullptr};
  return 0;
}

int MP_VIE_Create(const MP_VIE_CREATE_PARAM* param, const MP_VIE_MEMORY memory[2], void** instance) {
  MP_VIE_MEMORY needed[2];
  if (!instance || !memory || MP_VIE_GetMemSize(param, needed) != 0) return -1;
  for (int i = 0; i < 2; ++i) {
    if (!memory[i].data || memory[i].size < needed[i].size) return -1;
  }
  // The block must have the alignment that MP_VIE_GetMemSize asked for; only its presence and size
  // are tested above.
  auto* const made =
      new (memory[0].data) Enhancer{param->width, param->height, static_cast<uint8_t*>(memory[1].data), {}};
  std::transform(std::begin(kRanges), std::end(kRanges), made->value, [](const Range& range) { return range.usual; });
  *instance = made;
  return 0;
}

int MP_VIE_SetConfig(void* instance, uint32_t kind, const void* list, uint32_t length) {
  if (!IsList(instance, kind, list, length)) return -1;
  const auto& values = *static_cast<const _IPG_KEY_PARAM_LIST_*>(list);
  const auto end = values.param + values.count;
  // Everything is checked before anything is stored, so a bad entry leaves the settings as they
  // were. Of a key given twice, the last value counts.
  const bool all_good = std::all_of(values.param, end, [](const auto& value) {
    const int at = FindKey(value.key);
    return at >= 0 && value.value >= kRanges[at].least && value.value <= kRanges[at].most;
  });
  if (!all_good) return -1;
  for (auto value = values.param; value != end; ++value) {
    static_cast<Enhancer*>(instance)->value[FindKey(value->key)] = value->value;
  }
  return 0;
}

int MP_VIE_GetConfig(void* instance, uint32_t kind, void* list, uint32_t length) {
  if (!IsList(instance, kind, list, length)) return -1;
  auto& values = *static_cast<_IPG_KEY_PARAM_LIST_*>(list);
  for (uint32_t i = 0; i < values.count; ++i) {
    const int at = FindKey(values.param[i].key);
    // Entries before the unknown key are already filled in by then.
    if (at < 0) return -1;
    values.param[i].value = static_cast<Enhancer*>(instance)->value[at];
  }
  return 0;
}

int MP_VIE_Process(void* instance, uint32_t modules, const MP_VIE_PICTURE* source, uint32_t source_length,
                   const MP_VIE_PICTURE* destination, uint32_t destination_length) {
  const auto* const enhancer = static_cast<const Enhancer*>(instance);
  if (!enhancer || !IsPicture(source, source_length, *enhancer) ||
      !IsPicture(destination, destination_length, *enhancer) || source->width != destination->width ||
      source->height != destination->height) {
    return -1;
  }
  for (int i = 0; i < 3; ++i) {
    const uint32_t width = source->width / (i ? 2 : 1), height = source->height / (i ? 2 : 1);
    for (size_t y = 0; y < height; ++y) {
      std::copy_n(source->plane[i] + y * source->pitch[i], width, destination->plane[i] + y * destination->pitch[i]);
    }
  }
  // The modules argument alone decides here; those named at creation are not kept. With none, the
  // result is a plain copy.
  Picture(*destination, *enhancer).Run(modules);
  return 0;
}
