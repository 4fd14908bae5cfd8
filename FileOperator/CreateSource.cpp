#include "FileOperator/CISOSource.h"
#include "common/MediaTypes.h"

std::shared_ptr<IFileOpSource> CreateFileOpSource(uint32_t system_format) {
  switch (system_format) {
    case kFormatMp4:
      return std::make_shared<CISOSource>();
    default:
      return nullptr;
  }
}
