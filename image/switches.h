#pragma once

#include <cstdint>

#include "ZelvoTypes.h"

// Switches of the application, 0 when the library is loaded: faster arithmetic that rounds differently, for the
// first two; the last one switches ZoomImage on.
extern "C" {
extern ZELVO_API uint32_t VEK_ISSE_ENABLE_FLAG;   // halving a picture
extern ZELVO_API uint32_t VEK_ISSE2_ENABLE_FLAG;  // hue and level scaling
extern ZELVO_API uint32_t VEK_MMX_ENABLED_FLAG;
}
