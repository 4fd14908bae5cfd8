#include "src/ManageModule/CameraClock.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <ranges>
#include <utility>

int64_t CameraClock::Add(int64_t step, int64_t arrived, bool on_demand, bool is_behind, bool by_keys) {
  constexpr int64_t kLeap = 500;
  constexpr int64_t kFarLeap = 5000;
  constexpr int64_t kFastest = 10;  // times the speed
  constexpr int64_t kKeys = 25;     // ms from one to the next; a recorder sends no more of them
  const int64_t passed = std::max<int64_t>(arrived - std::exchange(last_arrival_, arrived), 0);
  if (!by_keys || !has_begun_) interval_ = 1.2 * kKeys;  // what came before them may have come closer
  interval_ += (static_cast<double>(std::min(passed, 2 * kKeys)) - interval_) / 8;
  const int64_t fastest = by_keys && interval_ >= kKeys ? std::max(kFastest, step / kKeys) : kFastest;
  if (!std::exchange(has_begun_, true)) {
    due_ = static_cast<double>(arrived) - delays_.Least(kLately);
    stored_ = 0;
    credit_ = last_step_ = 0;
    delays_.Add(static_cast<double>(arrived) - due_, arrived);
    return step;
  }
  const int64_t last_step = std::abs(std::exchange(last_step_, step));
  // A recording may have rests.
  const bool leaps = step - passed >= (on_demand ? kFarLeap : kLeap) && step > 2 * last_step;
  if (on_demand && leaps) step = last_step;  // it has a gap, or goes on elsewhere: that is passed over
  // A tenth is little enough to catch up unseen, and a hundredth not to be heard. Seconds are made up for at up to four
  // times the speed.
  const auto lasted =
      static_cast<double>(std::clamp<int64_t>(is_behind && !leaps ? step : passed, 0, std::max<int64_t>(step, 0)));
  const double caught_up = std::min(stored_, lasted * (on_demand ? 0.01 : std::clamp(stored_ / 1000, 0.1, 0.75)));
  stored_ -= caught_up;
  due_ += static_cast<double>(step) - caught_up;

  // What comes ahead of its time one by one is sent fast; what comes all at once was stored, and so is what follows it.
  credit_ = std::min(credit_ + fastest * passed, std::max(kLeap, 2 * step));
  const double early = due_ + delays_.Least(kLately) - stored_ - static_cast<double>(arrived);
  if (early > 0 && leaps) {
    due_ -= early;  // its clock was set
  } else if (early > 0 && !on_demand && stored_ < kLeap && early <= static_cast<double>(credit_)) {
    due_ -= early;
    credit_ -= static_cast<int64_t>(early);
  } else if (early > 0) {
    stored_ += early;
  }
  delays_.Add(static_cast<double>(arrived) + stored_ - due_, arrived);
  return step;
}

void CameraClock::Delays::Add(double ms, int64_t arrived) {
  constexpr int64_t kPart = 500;
  if (arrived - begun_ >= kPart) {
    std::shift_right(parts_.begin(), parts_.end(), 1);
    parts_[0] = {ms, ms};
    begun_ = arrived;
  }
  parts_[0].least = std::min(parts_[0].least, ms);
  parts_[0].most = std::max(parts_[0].most, ms);
}

double CameraClock::Delays::Least(size_t parts) const {
  return std::ranges::min(parts_ | std::views::take(parts), {}, &Part::least).least;
}

// Late is what comes later than pictures before and behind it: where a clock runs slow, all do. Two mishaps aren't a
// habit yet.
double CameraClock::Delays::Usual() const {
  constexpr size_t kMishaps = 2;
  std::array<double, 62> late;
  for (size_t i = 0; i < late.size(); ++i) {
    late[i] = parts_[i + 1].most - std::max(parts_[i].least, parts_[i + 2].least);
  }
  std::ranges::nth_element(late, late.begin() + kMishaps, std::greater());
  return Least(kLately) + late[kMishaps];
}
