/*
 * Exposes the decoders as plain functions on an opaque handle. ZR_VDEC_CreateHandle makes a
 * manager that owns the one adapter for the codec asked for, and the other calls that take a
 * handle, apart from the one that destroys it, go through With to that adapter. Creating a handle
 * doesn't yet make a codec instance: ZR_VDEC_InitDecoder has to come before decoding.
 */
#include "ZR_VDecode/VDecoder.h"

#include <algorithm>
#include <iterator>
#include <memory>
#include <new>

#include "ZR_VDecode/AVC264Decoder.h"
#include "ZR_VDecode/HEVCDecoder.h"
#include "ZR_VDecode/MJPEGDecoder.h"
#include "ZR_VDecode/MPEG2Decoder.h"
#include "ZR_VDecode/MPEG4Decoder.h"
#include "ZR_VDecode/SVACDecoder.h"
#include "ZR_VDecode/VEK264Decoder.h"
#include "common/MediaTypes.h"

namespace {

class CVDecManager {
 public:
  int32_t CreateHandle(uint32_t codec) {
    switch (codec) {
      case kCodecPrivateH264:
        return Make<CVEK264Decoder>(GetPrivateH264Library());
      case kCodecMpeg2:
        return Make<CMPEG2Decoder>(GetMpeg2Library());
      case kCodecMpeg4:
        return Make<CMPEG4Decoder>(GetMpeg4Library());
      case kCodecMjpeg:
        return Make<CMJPEGDecoder>(GetJpegLibrary());
      case kCodecHevc:
        return Make<ROZAR265Udiruvu>(GetHevcLibrary());
      case kCodecSvac:
        return Make<CSVACDecoder>(GetSvacLibrary());
      case kCodecH264:
        return Make<CAVC264Decoder>(GetAvcLibrary());
      default:
        return kVdecParameter;
    }
  }
  IVBaseDecoder* Decoder() const { return decoder_.get(); }

 private:
  template <class Adapter, class Library>
  int32_t Make(const Library& library) {
    // The nothrow form turns a lack of memory into an error code, so that allocating the adapter
    // throws nothing across the interface.
    decoder_.reset(new (std::nothrow) Adapter(library));
    return decoder_ ? kVdecOk : kVdecMemory;
  }

  // Deletes the adapter through its base class, along with the manager.
  std::unique_ptr<IVBaseDecoder> decoder_;
};

// Keeps two failures apart: no handle at all, and a manager without a decoder. The handle is cast
// unchecked, so it must come from ZR_VDEC_CreateHandle and not be destroyed yet.
template <class Call>
int32_t With(void* handle, Call call) {
  if (!handle) return kVdecNoHandle;
  IVBaseDecoder* decoder = static_cast<CVDecManager*>(handle)->Decoder();
  return decoder ? call(*decoder) : int32_t{kVdecNoInstance};
}

}  // namespace

int32_t ZR_VDEC_GetSDKVersion(uint32_t version[8]) {
  constexpr uint32_t kVersions[] = {0x01000001, 0x07010300, 0x01020600, 0x03020000,
                                    0x02040100, 0x02040000, 0x02010000, 0x00090D00};
  // Writes eight words without checking the pointer; the caller must provide room for all of them.
  std::copy(std::begin(kVersions), std::end(kVersions), version);
  return kVdecOk;
}

int32_t ZR_VDEC_CreateHandle(uint32_t codec, void** handle) {
  if (!handle) return kVdecParameter;
  std::unique_ptr<CVDecManager> manager(new (std::nothrow) CVDecManager);
  if (!manager) return kVdecNoHandle;
  const int32_t result = manager->CreateHandle(codec);
  // Ownership passes to the caller only on success. For an unknown codec the manager is deleted
  // here and *handle stays as it was.
  if (result == kVdecOk) *handle = manager.release();
  return result;
}

int32_t ZR_VDEC_CheckSpecData(void* handle, const uint8_t* data, uint32_t length, _ZR_VDEC_VIDEO_INFO_STR_* info) {
  return With(handle, [=](IVBaseDecoder& decoder) { return decoder.CheckSpecData(data, length, info); });
}

int32_t ZR_VDEC_InspectFrame(void* handle, const uint8_t* data, uint32_t length, _ZR_VDEC_FRAME_INFO_STR_* info) {
  // Checked before the handle, so null data gives kVdecParameter even when the handle is null too.
  if (!data || !info) return kVdecParameter;
  return With(handle, [=](IVBaseDecoder& decoder) {
    *info = decoder.InspectFrame({data, length});
    return int32_t{kVdecOk};
  });
}

int32_t ZR_VDEC_InitDecoder(void* handle, const _ZR_VDEC_INIT_INFO_STR_* init, uint32_t threads,
                            ZR_VDEC_CALLBACK callback, void* user) {
  return With(handle, [=](IVBaseDecoder& decoder) { return decoder.InitDecoder(init, threads, callback, user); });
}

int32_t ZR_VDEC_DecodeOneFrame(void* handle, const _ZR_VDEC_DECODE_PROC_INFO_STR_* frame,
                               _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* output, uint32_t* pictures) {
  // A synchronous adapter fills output and pictures before it returns; a threaded one leaves the
  // count at 0 and reports to the callback given to ZR_VDEC_InitDecoder.
  return With(handle, [=](IVBaseDecoder& decoder) { return decoder.DecodeOneFrame(frame, output, pictures); });
}

int32_t ZR_VDEC_OperateDecodeThreads(void* handle, _ZR_VDEC_THREADS_OPERATE_ENU_ operation) {
  // For a threaded adapter kVdecDestroy ends only the codec instance. The handle stays valid, and
  // ZR_VDEC_InitDecoder can make a new instance on it.
  return With(handle, [=](IVBaseDecoder& decoder) { return decoder.OperateDecodeThreads(operation); });
}

int32_t ZR_VDEC_DestroyHandle(void* handle) {
  if (!handle) return kVdecNoHandle;
  // Takes the adapter with it; the handle must not be used again.
  delete static_cast<CVDecManager*>(handle);
  return kVdecOk;
}
