/*
 * Puts plain functions with an opaque handle in front of the parsers. IDMX_CreateHandle picks one
 * parser by the system format, and the other calls that take a handle check their pointers and
 * pass the work on to it. The handle owns the parser until IDMX_DestroyHandle, after which it must
 * not be used again.
 */
#include <memory>
#include <new>

#include "demux/IDemux.h"
#include "demux/front_end/IDMXMPEG2Splitter.h"
#include "demux/front_end/IDMXRTPSplitter.h"
#include "demux/front_end/IDMXVekSplitter.h"

namespace {

// The object behind a handle.
struct CIDManager {
  // Not null behind a handle that was given out, so the functions below don't test it.
  std::unique_ptr<IDMXBaseInterface> parser;
};

// Null stands for an unknown format as well as for a lack of memory.
std::unique_ptr<IDMXBaseInterface> CreateParser(uint32_t system_format) {
  switch (system_format) {
    case kFormatOwn:
      return std::unique_ptr<IDMXBaseInterface>(new (std::nothrow) CIDMXVekSplitter);
    case kFormatProgramStream:
    case kFormatTransportStream:
      return std::unique_ptr<IDMXBaseInterface>(new (std::nothrow) CIDMXMPEG2Splitter);
    case kFormatRtp:
      return std::unique_ptr<IDMXBaseInterface>(new (std::nothrow) CIDMXRTPSplitter);
    default:
      return nullptr;
  }
}

}  // namespace

uint32_t IDMX_GetSDKVersion() {
  return 0x01010100;
}

void* IDMX_CreateHandle(const IDMX_PARAM* param) {
  if (!param) return nullptr;
  std::unique_ptr<CIDManager> manager(new (std::nothrow) CIDManager);
  if (!manager) return nullptr;
  manager->parser = CreateParser(param->system_format);
  // A parser that refuses the parameters is freed together with its manager; the caller sees only
  // null, not the parser's result.
  if (!manager->parser || manager->parser->CreateHandle(param) != 0) return nullptr;
  return manager.release();
}

uint32_t IDMX_SetSession(void* handle, const IDMX_SESSION& session) {
  if (!handle) return kIdmxNoHandle;
  return static_cast<CIDManager*>(handle)->parser->SetSession(session);
}

uint32_t IDMX_InputData(void* handle, IDMX_INPUT* input) {
  if (!handle) return kIdmxNoHandle;
  if (!input) return kIdmxBadData;
  // The parser writes input->remaining; the early returns above leave it as it was.
  return static_cast<CIDManager*>(handle)->parser->InputData(input->data, input->length, &input->remaining);
}

uint32_t IDMX_OutputData(void* handle, _IDMX_FRMAE_INFO* frame) {
  if (!handle) return kIdmxNoHandle;
  if (!frame) return kIdmxBadData;
  return static_cast<CIDManager*>(handle)->parser->OutputData(frame);
}

uint32_t IDMX_SetDecrptKey(void* handle, const uint8_t* key, uint32_t bits, uint32_t type) {
  if (!handle) return kIdmxNoHandle;
  if (!key) return kIdmxBadData;
  return static_cast<CIDManager*>(handle)->parser->SetDecrptKey(key, bits, type);
}

uint32_t IDMX_Reset(void* handle, uint32_t mode) {
  if (!handle) return kIdmxNoHandle;
  IDMXBaseInterface& parser = *static_cast<CIDManager*>(handle)->parser;
  // Mode 0 resets the splitting, and any other value the base of the times.
  return mode == 0 ? parser.ResetSplit() : parser.ResetBaseTimeNum();
}

uint32_t IDMX_SetNextTime(void* handle, uint32_t time) {
  if (!handle) return kIdmxNoHandle;
  return static_cast<CIDManager*>(handle)->parser->SetNextTime(time);
}

uint32_t IDMX_DestroyHandle(void* handle) {
  if (!handle) return kIdmxNoHandle;
  std::unique_ptr<CIDManager> manager(static_cast<CIDManager*>(handle));
  // The parser cleans up first; it and the manager are freed on return.
  manager->parser->DestroyHandle();
  return 0;
}
