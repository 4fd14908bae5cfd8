/*
 * Gives the three switches their storage, each of them off at first.
 */
#include "image/switches.h"

uint32_t VEK_ISSE_ENABLE_FLAG = 0;
uint32_t VEK_ISSE2_ENABLE_FLAG = 0;
uint32_t VEK_MMX_ENABLED_FLAG = 0;
