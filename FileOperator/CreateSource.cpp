/*
 * Makes a new source for a system format behind the common interface, a separate object for each
 * call, and answers null for a format that isn't listed, so a caller must test the result before
 * use.
 */
#include "FileOperator/CAVISource.h"
#include "FileOperator/CISOSource.h"
#include "FileOperator/CMPEG2PSSource.h"
#include "FileOperator/CMPEG2TSSource.h"
#include "FileOperator/CVekSource.h"
#include "common/MediaTypes.h"

std::shared_ptr<IFileOpSource> CreateFileOpSource(uint32_t system_format) {
  switch (system_format) {
    case kFormatOwn:
      return std::make_shared<CVekSource>();
    case kFormatProgramStream:
      return std::make_shared<CMPEG2PSSource>();
    case kFormatTransportStream:
      return std::make_shared<CMPEG2TSSource>();
    case kFormatAvi:
      return std::make_shared<CAVISource>();
    case kFormatMp4:
      return std::make_shared<CISOSource>();
    default:
      return nullptr;
  }
}
