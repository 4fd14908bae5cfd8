#include "src/WorkModule/Splitter/VekSplitter.h"

#include "demux/payload/PrivateFrames.h"

// Here "nothing skipped" with on = 0 means that all is skipped.
uint32_t CVekSplitter::SetSkipType(_MP_SKIP_TYPE_ type, int on) {
  if (type != MP_SKIP_NOTHING || on != 0) return CFrontEndSplitter::SetSkipType(type, on);
  Set([](Settings& settings) { settings.skip.fill(true); });
  return MP_OK;
}

// Whatever kind the application asked for, it is told of these two, and their frames still reach the decoder.
void CVekSplitter::Report() {
  if (frame_.kind != kIdmxPrivate || frame_.length == 0) return;
  if (private_.type == kPrivateMotionStatistics || private_.type == kPrivateThermal) TellAdditionData();
}
