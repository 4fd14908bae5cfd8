/*
 * Chooses the splitter class for a container format. Program and transport streams share one
 * class, which is told the format; the others need only the stage. An unlisted format gives a null
 * pointer, so the caller must test the result.
 */
#include "src/WorkModule/Splitter/AVISplitter.h"
#include "src/WorkModule/Splitter/MPEG2Splitter.h"
#include "src/WorkModule/Splitter/MPEG4Splitter.h"
#include "src/WorkModule/Splitter/RTPSplitter.h"
#include "src/WorkModule/Splitter/VekSplitter.h"

std::shared_ptr<ISplitter> CreateSplitter(ISplitterStage* stage, uint32_t system_format, uint32_t, int) {
  switch (system_format) {
    case kFormatOwn:
      return std::make_shared<CVekSplitter>(stage);
    case kFormatProgramStream:
    case kFormatTransportStream:
      return std::make_shared<CMPEG2Splitter>(stage, system_format);
    case kFormatRtp:
      return std::make_shared<CRTPSplitter>(stage);
    case kFormatMp4:
      return std::make_shared<CMPEG4Splitter>(stage);
    case kFormatAvi:
      return std::make_shared<CAVISplitter>(stage);
    default:
      return nullptr;
  }
}
