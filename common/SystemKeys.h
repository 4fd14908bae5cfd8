#pragma once

#include <array>
#include <cstdint>
#include <optional>

// The keys of the recorders' own protection, the same for every stream: unset until the application gives
// them, and never shown.

using PositionTextKey = std::array<uint8_t, 16>;
using WatermarkKey = std::array<uint8_t, 12>;

// Null leaves a key as it is.
void SetSystemKeys(const PositionTextKey* text, const WatermarkKey* watermark);
std::optional<PositionTextKey> GetPositionTextKey();
std::optional<WatermarkKey> GetWatermarkKey();
