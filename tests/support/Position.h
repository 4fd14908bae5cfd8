/*
 * Builds a _MP_POS_INFO_ from just a number or a ratio.
 */
#pragma once

#include "ZelvoPlayer.h"

inline _MP_POS_INFO_ Number(uint32_t number) {
  return {.number = number};
}

inline _MP_POS_INFO_ Ratio(float ratio) {
  return {.ratio = ratio};
}
