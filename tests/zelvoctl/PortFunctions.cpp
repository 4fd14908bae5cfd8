/*
 * Holds a table of the player library's calls on a port, each with its name and a function that
 * needs only the port number. The other arguments are fixed in the table, so a caller can run an
 * entry without knowing its parameters. What the calls write goes into the buffers of a; entries
 * share its fields, so an answer lasts only until the next call on that thread that uses the same
 * field. Results come back as double whatever the called function returns.
 */
#include "tests/zelvoctl/PortFunctions.h"

#include <Zelvoctl.h>

// TEST_DATA_DIR must be a string literal from the build, as the compiler joins it to the rest of
// the path.
const char* const kRecording = TEST_DATA_DIR "/player/plain.mp4";

namespace {

// Where functions put their answers. The threads that call them don't share it.
struct Answers {
  unsigned number = 0, other = 0;
  // Zelvo_GetRefValue and Zelvo_GetStreamAdditionalInfo get it set to the size of bytes on each
  // call, whatever the last one left in it.
  unsigned size = 0;
  int width = 0, height = 0;
  float x = 0, y = 0;
  ZELVO_SYSTEM_TIME time = {};
  FRAME_POS frame = {};
  tagFECParam view = {};
  _ZELVO_VIE_DYNPARAM_ enhancement = {};
  // Starts with an area of 64 by 64, since it goes into the calls that set a region.
  tagZRRect rect = {0, 0, 64, 64};
  // Room for a 352 by 288 picture of four bytes a pixel behind the 54 bytes of BMP headers:
  // 405,558 in all. The same bytes are also passed as stream data and as a key, and may then hold
  // what an earlier call left there.
  unsigned char bytes[352 * 288 * 4 + 54] = {};
  // Points into the same object, so a copy of Answers would still lead to the bytes of the first
  // one.
  CROP_PIC_INFO part = {bytes, 0, sizeof(bytes), 0, 0, 0, nullptr};
};
// The lambdas reach it without a capture, and get the one of the thread they run on.
thread_local Answers a;

constexpr tagPTZParam kPoint = {0.3f, 0.4f};
// As long as a media header from WriteMediaHeader, but with 1 and 39 zeros where that one begins
// with IMRZ.
const unsigned char kUnknownHeader[40] = {1};

}  // namespace

// The lambda's parameter has to be called port, because the arguments are pasted into its body
// under that name. They are evaluated on each call and not when the table is built, which is why
// an entry can assign a.size inside its arguments.
#define CALL(name, ...)                                         \
  {                                                             \
#name, [](int port) -> double { return name(__VA_ARGS__); } \
  }
// Building the table calls none of the functions. Zelvo_FreePort stands last, so new entries
// belong above it if the table is run in order. ZELVO_UNSUPPORTED_FUNCTIONS applies UNSUPPORTED to
// its names; that macro drops the second argument and brings its own comma, so none stands in
// front of the next CALL.
const std::vector<PortFunction> kPortFunctions = {
    CALL(Zelvo_OpenFile, port, kRecording),
    CALL(Zelvo_CloseFile, port),
    CALL(Zelvo_GetFileTime, port),
    CALL(Zelvo_GetFileTimeEx, port, &a.number, &a.other),
    CALL(Zelvo_GetFileTotalFrames, port),
    CALL(Zelvo_OpenStream, port, kUnknownHeader, sizeof(kUnknownHeader), 1 << 20),
    CALL(Zelvo_OpenStreamAdvanced, port, 1, nullptr, 1 << 20),
    CALL(Zelvo_InputData, port, a.bytes, 1000),
    CALL(Zelvo_CloseStream, port),
    CALL(Zelvo_SetStreamOpenMode, port, 1),
    CALL(Zelvo_GetStreamOpenMode, port),
    CALL(Zelvo_SetSecretKey, port, 1, a.bytes, 128),
    CALL(Zelvo_GetSourceBufferRemain, port),
    CALL(Zelvo_ResetSourceBuffer, port),
    CALL(Zelvo_ResetSourceBufFlag, port),
    CALL(Zelvo_SetDisplayBuf, port, 15),
    CALL(Zelvo_GetDisplayBuf, port),
    CALL(Zelvo_ResetBuffer, port, 3),
    CALL(Zelvo_GetBufferValue, port, 5),
    CALL(Zelvo_Play, port, nullptr),
    CALL(Zelvo_Stop, port),
    CALL(Zelvo_Pause, port, 1),
    CALL(Zelvo_Fast, port),
    CALL(Zelvo_Slow, port),
    CALL(Zelvo_SpeedNormal, port),
    CALL(Zelvo_OneByOne, port),
    CALL(Zelvo_OneByOneBack, port),
    CALL(Zelvo_ReversePlay, port),
    CALL(Zelvo_RefreshPlay, port),
    CALL(Zelvo_RefreshPlayEx, port, 1),
    CALL(Zelvo_SetDisplayMode, port, 0),
    CALL(Zelvo_SyncToAudio, port, 1),
    CALL(Zelvo_SetTimerType, port, 2),
    CALL(Zelvo_GetTimerType, port, &a.number),
    CALL(Zelvo_SetSycGroup, port, 1),
    CALL(Zelvo_SetSycStartTime, port, &a.time),
    CALL(Zelvo_SetPlayPos, port, 0.5f),
    CALL(Zelvo_GetPlayPos, port),
    CALL(Zelvo_SetPlayedTimeEx, port, 700),
    CALL(Zelvo_GetPlayedTimeEx, port),
    CALL(Zelvo_GetPlayedTime, port),
    CALL(Zelvo_SetCurrentFrameNum, port, 30),
    CALL(Zelvo_GetCurrentFrameNum, port),
    CALL(Zelvo_GetPlayedFrames, port),
    CALL(Zelvo_GetKeyFramePos, port, 20, 1, &a.frame),
    CALL(Zelvo_GetNextKeyFramePos, port, 20, 1, &a.frame),
    CALL(Zelvo_GetRefValue, port, a.bytes, &(a.size = sizeof(a.bytes))),
    CALL(Zelvo_SetRefValue, port, a.bytes, 44),
    CALL(Zelvo_GetCurrentFrameRate, port),
    CALL(Zelvo_GetCurrentFrameRateEx, port, &a.x),
    CALL(Zelvo_GetPictureSize, port, &a.width, &a.height),
    CALL(Zelvo_GetSpecialData, port),
    CALL(Zelvo_GetSystemTime, port, &a.time),
    CALL(Zelvo_GetAbsFrameNum, port),
    CALL(Zelvo_GetStreamAdditionalInfo, port, 1, a.bytes, &(a.size = sizeof(a.bytes))),
    CALL(Zelvo_PlaySound, port),
    CALL(Zelvo_PlaySoundShare, port),
    CALL(Zelvo_StopSoundShare, port),
    CALL(Zelvo_SetVolume, port, 1000),
    CALL(Zelvo_GetVolume, port),
    CALL(Zelvo_ThrowBFrameNum, port, 1),
    CALL(Zelvo_SetDecodeFrameType, port, 0),
    CALL(Zelvo_SkipErrorData, port, 0),
    CALL(Zelvo_CheckDiscontinuousFrameNum, port, 1),
    CALL(Zelvo_SetDisplayType, port, 2),
    CALL(Zelvo_GetDisplayType, port),
    CALL(Zelvo_SetVideoWindow, port, 0, nullptr),
    CALL(Zelvo_SetDisplayRegion, port, 1, &a.rect, nullptr, 1),
    CALL(Zelvo_SetRotateAngle, port, 0, 2),
    CALL(Zelvo_SetImageSharpen, port, 3),
    CALL(Zelvo_SetDisplayEngine, port, 3),
    CALL(Zelvo_RenderPrivateData, port, 1, 1),
    CALL(Zelvo_GetBMP, port, a.bytes, sizeof(a.bytes), &a.size),
    CALL(Zelvo_GetJPEG, port, a.bytes, sizeof(a.bytes), &a.size),
    CALL(Zelvo_GetCropBMP, port, &a.part),
    CALL(Zelvo_GetCropJPEG, port, &a.part),
    CALL(Zelvo_RegisterDrawFun, port, nullptr, nullptr),
    CALL(Zelvo_RigisterDrawFun, port, nullptr, nullptr),
    CALL(Zelvo_RegisterDrawFunEx, port, 1, nullptr, nullptr),
    CALL(Zelvo_RegisterIVSDrawFunCB, port, nullptr, nullptr),
    CALL(Zelvo_SetFileRefCallBack, port, nullptr, nullptr),
    CALL(Zelvo_SetFileEndCallback, port, nullptr, nullptr),
    CALL(Zelvo_SetSourceBufCallBack, port, 1000, nullptr, nullptr, nullptr),
    CALL(Zelvo_SetDisplayCallBack, port, nullptr),
    CALL(Zelvo_SetDisplayCallBackEx, port, nullptr, nullptr),
    CALL(Zelvo_SetDisplayInnerCB, port, nullptr, nullptr),
    CALL(Zelvo_SetDecCallBack, port, nullptr),
    CALL(Zelvo_SetDecCallBackMend, port, nullptr, nullptr),
    CALL(Zelvo_SetDecCallBackEx, port, nullptr, nullptr, 0),
    CALL(Zelvo_SetDecCallBackExMend, port, nullptr, nullptr, 0, nullptr),
    CALL(Zelvo_SetDecCBStream, port, 3),
    CALL(Zelvo_SetCheckWatermarkCallBack, port, nullptr, nullptr),
    CALL(Zelvo_SetEncryptTypeCallBack, port, 0, nullptr, nullptr),
    CALL(Zelvo_SetEncTypeChangeCallBack, port, nullptr, nullptr),
    CALL(Zelvo_SetAdditionDataCallBack, port, 6, nullptr, nullptr),
    CALL(Zelvo_SetRunTimeInfoCallBackEx, port, 2, nullptr, nullptr),
    CALL(Zelvo_FEC_Enable, port),
    CALL(Zelvo_FEC_GetPort, port, &a.number, 1, 0x100),
    CALL(Zelvo_FEC_SetParam, port, 1, &a.view),
    CALL(Zelvo_FEC_GetParam, port, 1, &a.view),
    CALL(Zelvo_FEC_SetWnd, port, 1, nullptr),
    CALL(Zelvo_FEC_SetCallBack, port, 1, nullptr, nullptr),
    CALL(Zelvo_FEC_GetCurrentPTZPort, port, 0.5f, 0.5f, &a.number),
    CALL(Zelvo_FEC_SetCurrentPTZPort, port, 1),
    CALL(Zelvo_FEC_SetPTZOutLineShowMode, port, 1),
    CALL(Zelvo_FEC_PTZ2Window, port, 1, kPoint, kPoint, kPoint, &a.x, &a.y),
    CALL(Zelvo_FEC_PTZ2WindowEx, port, 1, 2, kPoint, kPoint, kPoint, &a.x, &a.y),
    CALL(Zelvo_FEC_Scan, port, 1, 0.1f, &a.x, &a.y, 1),
    CALL(Zelvo_FEC_Capture, port, 1, 0, nullptr),
    CALL(Zelvo_FEC_DelPort, port, 1),
    CALL(Zelvo_FEC_Disable, port),
    CALL(Zelvo_VIE_SetModuConfig, port, VIE_SHARPEN, 1),
    CALL(Zelvo_VIE_GetModuConfig, port, &a.width),
    CALL(Zelvo_VIE_SetRegion, port, 0, &a.rect),
    CALL(Zelvo_VIE_SetParaConfig, port, &a.enhancement),
    CALL(Zelvo_VIE_GetParaConfig, port, &a.enhancement),
    CALL(Zelvo_SetColor, port, 0, 64, 64, 64, 64),
#define UNSUPPORTED(name, failure) CALL(name, port),
    ZELVO_UNSUPPORTED_FUNCTIONS(UNSUPPORTED) CALL(Zelvo_SetPreRecordFlag, port),
    CALL(Zelvo_SetPreRecordCallBack, port),
    CALL(Zelvo_FreePort, port),
};
