#pragma once

#include <atomic>
#include <optional>
#include <vector>

#include "ZR_CrossPlatformLib/Wakeup.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "ZR_VDecode/CodecNature.h"
#include "ZR_VDecode/VDecoder.h"
#include "common/Shared.h"
#include "common/Stages.h"
#include "src/WorkModule/Decoder/FailureDebt.h"
#include "src/WorkModule/Decoder/FrameRing.h"
#include "src/WorkModule/Decoder/HardwareLibrary.h"
#include "src/WorkModule/Decoder/LeadingFrames.h"
#include "src/WorkModule/Decoder/PostponedFrames.h"

// Decodes the video frames of a channel and hands the pictures to the renderer.
//
// H.264 and HEVC decode on threads of the codec: DecodeFrame only hands a frame in, and the codec's thread hands the
// picture on as soon as it is done. The ring holds the frames between the two, and makes DecodeFrame wait when the
// renderer is full. With the other codecs and the hardware decoder everything happens within DecodeFrame.
//
// Mutexes, in the order in which they are taken: codec_mutex_ for the codec instance, output_mutex_ for handing
// pictures on, that of the ring, callback_mutex_. A codec's thread takes all but the first. Whoever waits for the
// renderer looks at Interrupted(), so that a reset never waits for the screen.
class CZRVDecoder final : public IDecoder {
 public:
  CZRVDecoder(IDecoderStage* owner, uint32_t channel, uint32_t codec, int port);
  ~CZRVDecoder() override;

  uint32_t DecodeFrame(uint8_t* data, uint32_t length, void* record) override;
  uint32_t DecodeFrame(_MP_DATA_* in, _MP_DATA_* out) override;
  uint32_t DecodeOutputFrame(_MP_DATA_* out) override;
  uint32_t PushRemainData() override;
  void Drain() override;
  uint32_t GetReorderDelay(uint32_t* ms) override;
  uint32_t GetDataInDecode(int* empty) override;
  uint32_t ResetDecode() override;
  uint32_t ResetModual() override;

  uint32_t SetDecodeType(uint32_t word) override;
  uint32_t SetPlaySpeed(int speed) override;
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t base, uint32_t offset) override;
  uint32_t StopFlag(int stop) override;
  void SetNeedIFrame(int need) override;
  void Wake() override { wakeup_.Notify(); }
  uint32_t RegisterDecodeCB(MP_DecodeCB function, void* user) override;
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user) override;

  uint32_t SetDecodeEngine(uint32_t engine) override;
  uint32_t SetDecodeWindow(void* window) override;
  uint32_t ReturnSurface(void* surface) override;
  uint32_t ReturnSurfaceFlag(uint32_t flag) override;

 private:
  enum Mode : uint32_t {
    kDecodeAll = 0,
    kDecodeKeyFrames = 1,
    kDecodeNothing = 2,
    kDropFirstLayers = 3,  // of a layered stream; from here up to 5
    kDropMoreLayers = 4,
    kDropMoreLayers5 = 5,
    kDecodeAllAtAnySpeed = 6,
  };
  enum AimMode : uint32_t { kNoAim, kDropBefore, kDropBehind };
  enum Engine : uint32_t { kSoftware = 0, kHardware = 1 };
  static constexpr uint32_t kNoFrame = UINT32_MAX;

  // What a codec instance is made for.
  struct Size {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t interlaced = 0;
    bool operator==(const Size&) const = default;
    uint64_t Samples() const { return uint64_t{width} * height; }
  };

  // Goes on while no video is wanted.
  struct UnseenClock {
    int64_t seen;     // ms, when it was last looked at
    double time;      // that it showed
    int64_t read_on;  // ms, when the next frame was to be read
    uint32_t Look(float speed);
  };

  // What Close returns to its initial value; other threads read and write it.
  struct State {
    Shared<Mode> mode = kDecodeAll;
    Shared<uint32_t> b_skip = 0;  // pictures left out of frames that hold three
    Shared<bool> need_key_after_failure = false;
    Shared<bool> attach_watermark = false;
    Shared<float> speed = 1.0f;
    Shared<AimMode> aim_mode = kNoAim;
    Shared<uint32_t> aim_time = 0;
    Shared<bool> stop = false;
    Shared<uint32_t> frame_type = kNoFrame;  // of the current frame; kNoFrame after a reset
    Shared<bool> need_key = true;
    Shared<bool> has_leading = false;  // frames wait for the end of the group
    Shared<bool> has_sequel = false;
    Shared<bool> ended = false;  // no more came, so far
    Shared<bool> reinitialise = true;
    Shared<bool> broken = false;  // the codec reported damage: nothing that it still gives is shown
    Shared<bool> told_undecodable = false;
    Shared<uint32_t> run_behind_aim = 0;  // reverse play wants no more of it
    Shared<bool> pulled = false;          // pictures go to the caller of the record form
    Shared<uint32_t> until_searched = 0;  // frames to come for which another search counts as near
    Shared<uint32_t> threads = 1;
    Shared<bool> smart = false;  // once such a frame has come
    Shared<bool> hardware_failed = false;
    Shared<uint32_t> sub_surface_flag = 0;
    Shared<void*> window = nullptr;
  };

  // What the decoding thread knows of the stream. Guarded by codec_mutex_.
  struct Stream {
    VIDEO_DEC_PARA record = {};  // of the current frame
    Size size;                   // by the records
    Size coded;                  // as the codec decodes it
    bool layered = false;
    bool pin_connected = false;
    bool high_bit_depth = false;  // of the last parameter set
    Size made;                    // of the codec instance
    bool made_high_bit_depth = false;
    bool capability_pending = true;  // whether the hardware takes this size
    Reordering reordering;
    _ZR_VDEC_FRAME_INFO_STR_ frame = {};  // of the current frame
    bool starts = false;                  // it is the key frame that decoding begins with
    uint32_t start_time = 0;              // of the last such
    bool again = false;                   // it was here before, when the pictures that it refers to were missing
    uint32_t run = 1;                     // counts the beginnings
    bool from_zero = false;               // no frame since the beginning had a time above 0
    bool awaits_field = false;
    std::vector<uint8_t> completed;  // a frame with the headers or the second field that it lacked
    std::span<uint8_t> sequel;       // as the codec gave it with its last picture
    LeadingFrames leading;
    LeadingFrames::Frame key;  // the last of a smart stream
    PostponedFrames postponed;
    std::optional<UnseenClock> unseen;
  };

  // The group of pictures that reverse play hands on. Guarded by output_mutex_.
  struct Reverse {
    uint32_t run = 0;
    uint32_t begin = 0;       // the time of its first picture
    uint32_t shown_from = 0;  // that of the group behind it
  };

  enum Reason : uint32_t {
    kHardwareFailed = 0,
    kUndecodable = kReasonUndecodable,
    kLeftHardware = 3,
    kOutOfMemory = kReasonNoMemory
  };

  void InitMember();
  void Close();
  bool IsThreaded() const;    // the codec answers later, on its own threads
  bool WaitsInPlace() const;  // or within the call, where it waits for the renderer
  bool IsKeyFrame() const { return state_.frame_type == kFrameI; }
  bool Interrupted() const;
  // Tries again whenever something has changed, and now and then in case nobody tells.
  template <class Attempt>
  void WaitUntil(Attempt succeeds) {
    constexpr int kMs = 100;
    for (uint64_t seen = wakeup_.Changes(); !succeeds(); seen = wakeup_.Changes()) wakeup_.Sleep(kMs, seen);
  }

  // --- Intake: video_intake.cpp
  uint32_t TakeFrame(uint8_t* data, uint32_t length, VIDEO_DEC_PARA* record, bool again);
  // Reads what comes with the frame and, on key frames, before its picture. May replace the data.
  // MP_E_NEED_MORE_DATA: it is half a picture, and kept until the other half comes.
  uint32_t Prepare(uint8_t*& data, uint32_t& length, VIDEO_DEC_PARA* record);
  uint32_t ReadFrame(uint8_t*& data, uint32_t& length, VIDEO_DEC_PARA* record);
  bool JoinFields(uint8_t*& data, uint32_t& length);
  // Adds to the frame that is being completed, which takes the place of the data.
  void Append(uint8_t*& data, uint32_t& length);
  uint32_t CreateHandle();
  uint32_t CheckDecPara(VIDEO_DEC_PARA* record);
  uint32_t CheckSpecPara(uint8_t*& data, uint32_t& length);
  void SetCodedSize(const Size& size);
  bool Starts(const RENDER_PARA& frame) const;
  bool IsWanted(uint8_t* data, uint32_t* length);
  bool ChecFrameDecode(const uint8_t* data, uint32_t length) const;
  bool WaitForRoom();

  // --- Frames that wait: video_waiting.cpp
  void DecodeLeadingFrames();
  void DecodeSequel();
  void DecodeKeyAgain();
  uint32_t PassOver(std::span<const uint8_t> data, const VIDEO_DEC_PARA& record);
  void DecodeUnseen();
  void DecodePostponed();
  void DecodeWaiting(LeadingFrames::Frame frame);

  // --- Codec: video_codec.cpp
  // For a frame that is worth it.
  uint32_t PrepareEngine(std::span<const uint8_t> frame);
  uint32_t InitCodec();
  void EndCodec();
  uint32_t GetDecThreadNum() const;
  void LeaveWidestSearch() const;
  // The number of pictures; for a threaded codec 1 when it took the frame.
  uint32_t VDecodeFrame(uint8_t* data, uint32_t length);
  PictureSlot* AllocDecFrameBuf(uint32_t length, uint64_t* ticket);
  uint32_t DecodeNow(PictureSlot* slot, uint8_t* data, uint32_t length, uint64_t ticket);
  uint32_t Submit(PictureSlot* slot, uint32_t length, uint64_t ticket);
  void SendRunTimeInfo(uint32_t reason, uint32_t time_stamp, uint32_t frame_number);
  void TellNoMemory(const RENDER_PARA& frame) { SendRunTimeInfo(kOutOfMemory, frame.time_stamp, frame.frame_number); }
  // Once, until pictures come again.
  void TellUndecodable(const RENDER_PARA& frame);

  // --- Output: video_output.cpp
  static void DecodeCallBack(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_* info, void* user);
  void WriteFrame(int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_& info);
  void CompleteSlot(PictureSlot* slot, uint32_t pictures, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_& info);
  void CheckWaterMark(PictureSlot* slot, const uint8_t* payload, uint32_t length);
  // All that is finished, until the renderer is full: MP_E_VIDEO_PENDING.
  uint32_t OutputData();
  // The same, waiting for room. False: interrupted.
  bool OutputAll();
  bool OutputSlot(PictureSlot* slot);
  static void Advance(uint32_t pictures, uint32_t frame_interval, RENDER_PARA* description);
  RENDER_PARA Describe(const PictureSlot& slot, uint32_t index) const;
  // To the renderer and the application. False: the renderer has no room.
  bool HandOn(DecodedPicture& picture, uint8_t* data, RENDER_PARA description, bool has_own_block);
  uint32_t Render(uint8_t* data, uint32_t length, RENDER_PARA* description);
  void DoDecodeCallback(uint8_t* data, uint32_t length, const RENDER_PARA& description, uint32_t frame_interval);

  // --- Order of display: video_order.cpp
  // The slot keeps its pictures when they needn't wait.
  void Reorder(PictureSlot* slot);
  // Those whose turn has come. False: the renderer has no room.
  bool OutputReordered();
  uint32_t GivePulled(_MP_DATA_* out);
  // Asked of each picture in the order of display.
  bool IsForScreen(const DecodedPicture& picture, uint32_t time_stamp);

  // --- Hardware: video_hardware.cpp
  uint32_t SwitchDecodeEngine(uint32_t engine);
  void CheckCapability(uint32_t width, uint32_t height);
  uint32_t PrepareHardware();
  uint32_t DXVA_InitDecoder();
  void DestroyHardware();
  uint32_t DecodeInHardware(PictureSlot* slot, uint32_t length, uint64_t ticket);
  uint32_t OutputDataHardError();

  IDecoderStage* const owner_;
  const uint32_t channel_;
  const uint32_t codec_;
  const CodecNature& nature_;
  const int port_;

  CMPMutex codec_mutex_;
  CMPMutex output_mutex_;
  CMPMutex callback_mutex_;
  CMPMutex engine_mutex_;
  Wakeup wakeup_;
  std::atomic<int> resets_ = 0;  // that are waiting for the codec

  State state_;
  std::atomic<uint32_t> engine_ = kSoftware;
  Stream stream_;
  FailureDebt debt_;
  FrameRing ring_;
  CBFrameList b_frames_;
  Reverse reverse_;
  void* decoder_ = nullptr;  // of ZR_VDEC_
  std::atomic<MP_DecodeCB> decode_callback_ = nullptr;
  void* decode_user_ = nullptr;
  MP_RunTimeInfoCB run_time_callback_ = nullptr;
  void* run_time_user_ = nullptr;

  HardwareLibrary hardware_;
  void* hardware_decoder_ = nullptr;
};
