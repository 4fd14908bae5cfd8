#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "ZR_CrossPlatformLib/Wakeup.h"
#include "ZR_CrossPlatformLib/ZR_Thread.h"
#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "ZelvoPlayer.h"
#include "common/MediaHeader.h"
#include "common/MediaTypes.h"
#include "common/Shared.h"
#include "src/ManageModule/DisplayClock.h"
#include "src/ManageModule/FrameSearch.h"
#include "src/ManageModule/LiveReserve.h"
#include "src/ManageModule/StreamOrigin.h"

class CDecoder;
class CHandleMutex;
class CRenderer;
class CSource;
class CSplitter;
class FrameDoubler;

// One player: a pipeline of four stages, a thread that reads and pushes frames through it, and a thread or timer
// that shows them.
//
// Its calls come one at a time: the handle layer or the port's mutex sees to that. All of them answer 0 or one
// of the MP_E_ codes, the fisheye calls 0x501 to 0x517.
//
// From inside a callback, Stop only marks the player as stopped, and the next call from outside does the rest;
// opening and closing are refused, and whatever moves the position is refused where the callback runs on a
// thread that would have to end first.
class CMPManager {
 public:
  CMPManager(CHandleMutex* mutex, int port);
  ~CMPManager();
  CMPManager(const CMPManager&) = delete;
  CMPManager& operator=(const CMPManager&) = delete;

  uint32_t Init();
  CHandleMutex* GetMutex() const;
  void* GetPlayHandle() { return this; }

  // Opening and input
  uint32_t OpenFile(const char* path);
  uint32_t OpenStream(const _MP_STREAM_DATA_* header);
  uint32_t OpenStreamAdvanced(int mode, const _ZELVO_SESSION_INFO_* session);
  uint32_t InputData(const _MP_STREAM_DATA_* data, int channel);
  uint32_t Close();
  uint32_t CompareMediaHeader(const uint8_t* header, uint32_t length, uint32_t* same);
  uint32_t SetStreamMode(_MP_STREAM_PARA_ para);
  uint32_t GetStreamMode(_MP_STREAM_PARA_* para);

  // Play control
  uint32_t PlayControl(MP_PLAY_CONTROL control);
  uint32_t Play();
  uint32_t Pause();
  uint32_t Resume();
  uint32_t Stop();
  uint32_t SetPlaySpeed(int speed);
  uint32_t GetPlaySpeed(int* speed);
  uint32_t FrameForward();
  uint32_t FrameBackward();
  uint32_t BackPlay();
  uint32_t Refresh(int region);
  uint32_t SetDisplayMode(int mode);
  uint32_t SyncToAudio(int on);
  uint32_t SetSyncGroup(uint32_t group);
  uint32_t SetSyncStartTime(_MP_SYSTEM_TIME_* time);

  // Position and information
  uint32_t SetPlayPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position);
  uint32_t GetPlayPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_* position);
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info);
  uint32_t GetCurrentFrameInfo(_MP_FRAME_INFO_* info, int channel);
  uint32_t GetKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, int channel);
  uint32_t GetNextKeyFramePos(_MP_POS_TYPE_ type, uint32_t value, MP_FRAME_POS* position, int channel);
  uint32_t GetStreamAdditionalInfo(uint32_t type, uint8_t* buffer, uint32_t* size, int channel);
  // These three are called from the index callback too, so they hold none of the player's locks.
  uint32_t GetRefValue(uint8_t* data, uint32_t* size);
  uint32_t GetRefValueEx(uint8_t* data, uint32_t* size);
  uint32_t SetRefValue(const uint8_t* data, int length);
  // Milliseconds from start to time, 0 when time is not later.
  static uint32_t CalculateFiletimeByGolbeTime(const _MP_SYSTEM_TIME_* start, const _MP_SYSTEM_TIME_* time);

  // Buffers, engines, decoding
  uint32_t SetBufferValue(_MP_BUFFER_ kind, uint32_t value, int channel);
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value, int channel);
  uint32_t ResetBuffer(_MP_BUFFER_ kind, int channel);
  uint32_t ResetSourceBufFlag(int channel);
  uint32_t GetPreBufSize(uint32_t* size);
  uint32_t SetVideoEngine(_VIDEO_ENGINE_ engine);
  uint32_t GetVideoEngine(_VIDEO_ENGINE_* engine);
  uint32_t SetAudioEngine(_AUDIO_ENGINE_ engine);
  uint32_t GetAudioEngine(_AUDIO_ENGINE_* engine);
  uint32_t SetTimerType(_MP_TIMER_ type);
  uint32_t GetTimerType(_MP_TIMER_* type);
  uint32_t SetDecodeType(_MP_DECODE_TYPE_ type, int channel);
  // internal: the player itself falls back to software decoding, which it may do while playing.
  uint32_t SetDecodeEngine(uint32_t engine, int internal);
  uint32_t GetDecodeEngine(uint32_t* engine);
  // remember: the choice of the application, which returns with normal forward play.
  uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on, int remember);
  uint32_t SetDecryptKey(_MP_DECRYPT_KEY_ key, int channel);
  uint32_t GetDecryptKey(_MP_DECRYPT_KEY_* key, int channel);
  uint32_t SetPreRecordFlag(int on);

  // Display and sound
  uint32_t SetVideoWindow(void* window, int region, int channel);
  uint32_t SetVideoDisplayRegion(const _MP_RECT_* rect, int region, int channel);
  uint32_t SetVideoDisplayRegionOnWnd(const _MP_RECT_* rect, int region, int channel);
  uint32_t SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, int region, int channel);
  uint32_t GetVideoEffect(_MP_VIDEO_EFFECT_ effect, int* value, int region, int channel);
  uint32_t SetDisplayType(long flags);
  uint32_t GetDisplayType(long* flags);
  uint32_t SetRotateAngle(uint32_t region, uint32_t angle);
  uint32_t AdjustFrameRate(uint32_t mode);
  uint32_t SetVolume(uint16_t volume);
  uint32_t GetVolume(uint16_t* volume);
  uint32_t AdjustWaveAudio(long adjustment);
  uint32_t RenderPrivateData(uint32_t kind, int on);
  uint32_t RenderPrivateDataEx(uint32_t kind, uint32_t sub_kind, int on);
  uint32_t SetOverlayPriInfoFlag(uint32_t kind, int on);

  // Snapshots
  uint32_t GetPictureData(_MP_PICDATA_INFO_* info, int region, int channel);
  uint32_t GetPictureFile(_MP_PICFILE_INFO_* info, int region, int channel);
  uint32_t GetCropPictureData(_MP_PICTURE_ format, int quality, MP_CROP_PIC_INFO* info);

  // Callbacks; a null function removes one
  uint32_t RegisterFileIndexCB(MP_FileIndexCB function, void* user);
  uint32_t RegisterPlayEndCB(MP_PlayEndCB function, void* user);
  uint32_t RegisterDecodeCB(MP_DecodeCB function, void* user, int channel);
  uint32_t RegisterDisplayCB(MP_DisplayCB function, void* user, int region, int channel);
  uint32_t RegisterDisplayInnerCB(MP_DisplayInnerCB function, void* user, int region, int channel);
  uint32_t RegisterSourceBufCB(uint32_t threshold, MP_SourceBufCB function, void* user, int reserved, int channel);
  uint32_t RegisterWatermarkCB(MP_WatermarkCB function, void* user, int channel);
  uint32_t RegisterEncryptTypeCB(uint32_t type, MP_EncryptTypeCB function, void* user, int channel);
  uint32_t RegisterDrawCB(MP_DrawCB function, void* user, int region, int channel);
  uint32_t RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, int region, int channel);
  uint32_t RegisterVideoDimensionCB(MP_VideoDimensionCB function, void* user, int channel);
  uint32_t RegisterPreRecordCB(MP_PreRecordCB function, void* user, int channel);
  uint32_t RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, int channel);
  uint32_t RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, int channel);
  // stage: 0 source, 1 splitter, 2 decoder, 3 renderer
  uint32_t RegisterRunTimeInfoCBEx(int stage, MP_RunTimeInfoCB function, void* user, int channel);

  // Fisheye views
  uint32_t FEC_Enable();
  uint32_t FEC_Disable();
  uint32_t FEC_SetConfig(uint32_t config);
  uint32_t FEC_GetCurrentPTZPort(float x, float y, uint32_t* sub_port);
  uint32_t FEC_SetCurrentPTZPort(uint32_t sub_port);
  uint32_t FEC_SetPTZOutLineShowMode(tagFECShowMode mode);
  uint32_t FEC_GetPort(tagFECPlaceType place, tagFECCorrectType correction, int* sub_port);
  uint32_t FEC_DelPort(int sub_port);
  uint32_t FEC_SetParam(int sub_port, tagFECParam* param);
  uint32_t FEC_GetParam(int sub_port, tagFECParam* param);
  uint32_t FEC_SetWnd(int sub_port, void* window);
  uint32_t FEC_SetCallBack(int sub_port, MP_FECDrawCB function, void* user);
  uint32_t FEC_Scan(uint32_t sub_port, float step, float* x, float* y, tagFECPlaceType place);
  uint32_t GetFECCaptureData(uint32_t sub_port, uint32_t format, char* path, int quality, int channel);

  // Image enhancement, render library
  uint32_t VIE_SetModuConfig(int modules, int on);
  uint32_t VIE_SetRegion(int region, _MP_RECT_* rect);
  uint32_t VIE_GetModuConfig(int* modules);
  uint32_t VIE_SetParaConfig(_ZELVO_VIE_DYNPARAM_* param);
  uint32_t VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param);
  uint32_t SR_SetConfig(int kind, void* value);
  uint32_t SR_Rotate(tagZELVOSRTransformParam* param);
  uint32_t SR_Capture(uint32_t sub_port, char* path);

  // Called by the stages on the player's own threads
  uint32_t SetTimePerFrame(uint32_t ms);
  uint32_t SwitchDecodeEngine(uint32_t engine);
  uint32_t ReturnVsubSurfaceFlag(uint32_t flag);

 private:
  class Services;
  class DisplayHold;
  class Still;
  class WorkMark;
  struct Extent;

  // With which picture the display clock starts again. A later one of these holds against those before it.
  enum class ClockStart {
    kNone,             // it runs on
    kNextPicture,      // which is shown at once
    kWaitingPicture,   // the same, of a live stream of which nothing came while its view stood still
    kPictureOnScreen,  // which a seek has shown
  };

  // Opening and closing
  void Release();
  void CloseForOpening();
  uint32_t TryOpenStream(const _MP_STREAM_DATA_* header);
  uint32_t TryOpenStream(const _VEK_MEDIAINFO_& header);
  void DoClose();
  void ClearBuffer();

  // State
  bool IsShowing() const;  // playing, paused, stepping or playing backwards
  bool IsLive() const { return !state_.is_file && state_.stream_mode == 0; }
  bool IsFileLike() const { return !state_.is_file && state_.stream_mode == 1; }
  bool IsReverse() const;  // also while paused or stepping in reverse play
  // A live view, paused or stepping. Its stream goes on.
  bool StandsStill() const;
  bool IsFlooded() const { return state_.is_flooded && StandsStill(); }
  uint32_t SystemFormat();
  // MP4 and AVI files are read by their splitters.
  bool IsReadBySplitter();
  uint32_t Start();
  void GoOn();
  void EndPlay();
  void SetStatus(MP_STATUS status);
  void RestartClock(ClockStart start = ClockStart::kNextPicture);
  template <class Free>
  bool Take(CMPMutex& lock, bool gives_up, Free free);
  void FinishStop();
  uint32_t SetTimerPlaySpeed(int speed);
  void MuteIfOn(bool mute);

  // The thread that reads and pushes
  uint32_t ActivePushDataThread();
  void ExitReadDataThread();
  void MReadDataThread();
  void SurviveShortage(uint64_t seen);
  void ReadPass(uint64_t seen);
  bool IsAheadOfFastPlay();
  void Rest(uint32_t result, uint64_t seen);
  void LeaveBehind(uint64_t seen);
  bool MayPush() const;
  bool IsLastFrameOnScreen();
  std::optional<uint32_t> ReadAndPush();
  uint32_t ReadSource();
  uint32_t ReadFrame();
  uint32_t PushPictures();
  uint32_t PushSound();
  uint32_t PushPrivate();
  void PushRest();
  void JudgePlayEnd(uint32_t result, uint32_t left);
  bool IsPlayEnd(uint32_t result);
  bool HasReadAll();
  bool IsDecoderEmpty();
  void LeaveEnd();

  // Display
  bool MayShow() const;  // else the picture on screen is only kept up
  uint32_t CreateTimer();
  void DestroyTimer();
  void UpdateDisplayInterval();
  void MDisplayByTimeThread();
  void DisplayTimerThread();
  uint32_t FramesToNext();
  void DisplayByTime(DisplayClock& clock, uint64_t seen);
  DisplayClock::Mode DisplayMode();
  void VideoPlay(DisplayClock& clock, DisplayClock::Picture next, bool with_sound, uint64_t seen);
  void VideoLate(const DisplayClock::Turn& turn, uint64_t seen);
  void AudioPlay(DisplayClock& clock, bool alone);
  void PlayGroupSound(DisplayClock& clock, uint32_t time_stamp, bool is_due);
  uint32_t DisplayOneFrame(uint32_t channel);
  uint32_t ShowFrame();
  bool AwaitsFirstPicture();
  int UntilData() const;
  bool ShowFirstPicture();
  int ReorderDelay();
  void SteerLatency();
  void ThrowOneFrame(uint32_t channel);
  void RefreshPicture();
  void RefreshWhenDue();
  void ReturnShownSurface();
  uint32_t WaitingFrames(uint32_t channel, uint32_t* spare = nullptr);

  // Synchronisation group
  void SyncDisplayBySysTime(DisplayClock& clock, uint64_t seen);
  uint32_t QuitSyncGroup();
  void LeaveGroup();
  void RestartGroup(bool has_moved = false);
  void SetIdleInGroup();

  // Stream input
  bool IsDetecting() const;
  uint32_t DetectFormat(const _MP_STREAM_DATA_& data);
  uint32_t InputBeginning(const _MP_STREAM_DATA_& gathered, const _MP_STREAM_DATA_& rest);
  void SetSession(const _RTP_SESSION_IF_& session);
  uint32_t InputSession(const _MP_STREAM_DATA_& data);
  void PaceLiveStream(const uint8_t* data, uint32_t length);
  void SourceDataInterval(int64_t stamp, uint32_t stamps_per_ms);

  // Position
  bool MayMove() const;
  uint32_t GetTotalFrameNum(int64_t* total);
  uint32_t GetTotalFrameTime(int64_t* total);
  uint32_t GetExtent(Extent* extent);
  uint32_t TimeBehind(const _MP_FRAME_INFO_& frame, uint32_t frames);
  uint32_t TimeNear(_MP_POS_TYPE_ type, _MP_POS_INFO_ position);
  bool IsFirstFrame(const _MP_FRAME_INFO_& frame);
  bool IsLastFrame(const _MP_FRAME_INFO_& frame);
  uint32_t SetFilePosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position);
  uint32_t MoveTo(_MP_POS_TYPE_ type, _MP_POS_INFO_ position, FrameSearch::Aim aim);
  uint32_t PrePosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position);
  uint32_t PositionSource(_MP_POS_TYPE_ type, _MP_POS_INFO_ position);
  uint32_t IndexedFrame(uint32_t frame);
  bool IsIndexReady();
  void PreparePull();
  void ReadBeginning();
  bool GoBeforeKeyFrame(FrameSearch::Aim* start);
  std::deque<KeptPictures::AnalysisFrame> ReadAnalysisBefore(FrameSearch::Aim start);
  uint32_t ProcessSetPosition(FrameSearch::Aim aim, FrameSearch::Aim start, size_t kept = 1);
  uint32_t PostPosition();
  void GoOnFromScreen(bool again);
  void GoOnFromKept();
  _MP_POS_INFO_ FindPlace(uint32_t time);
  bool IsThinnedOut(const _MP_FRAME_INFO_& frame, float speed) const;
  void DecodeAt(int speed);
  void LeaveKeyFrames();

  // Stepping
  void EnterStep(MP_STATUS step);
  void LeaveStep(MP_STATUS before);
  uint32_t ShowNextFrame();
  uint32_t FindFrameBack(FrameSearch::Aim* aim);
  void ShowKept();

  // Reverse play
  uint32_t DoBackPlay();
  uint32_t BackPlayToPlay();
  uint32_t AimBackwards();
  std::optional<uint32_t> TurnOfStream();
  void GoOnBehindEnd();
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t start, uint32_t span);

  // Options
  uint32_t SwitchSound(bool on);
  void ForgetKey();
  void DrawAgain();
  uint32_t DisableDoubleFrame();

  CHandleMutex* const mutex_;
  const int port_;
  const std::unique_ptr<Services> services_;
  std::unique_ptr<CSource> source_;
  std::unique_ptr<CSplitter> splitter_;
  std::unique_ptr<CDecoder> decoder_;
  std::unique_ptr<CRenderer> renderer_;

  // What Close returns to its initial value.
  struct State {
    Shared<MP_STATUS> status = MP_STATUS_CLOSED;
    Shared<bool> is_file = true;
    Shared<int> stream_mode = -1;  // 0 real-time, 1 read like a file, -1 a file
    Shared<bool> header_known = false;
    _MP_STREAM_PARA_ stream_para = {};
    int channel_count = 0;
    _VEK_MEDIAINFO_ media_header = {};
    bool session_pending = true;
    uint32_t video_payload_type = kFirstDynamicPayload;
    Shared<bool> end_of_input = false;
    uint32_t source_buffer = 0x387000;

    Shared<uint32_t> last_result = MP_OK;
    Shared<bool> has_read_all = false;

    Shared<int> speed = 1;            // 1 to 16, -2 to -16 for a half to a sixteenth
    Shared<float> play_speed = 1.0f;  // the same as a factor
    Shared<uint32_t> time_per_frame = 40;
    Shared<uint32_t> display_interval = 40;
    _MP_TIMER_ timer_type = 1;
    Shared<bool> by_time = true;  // else by a periodic timer

    Shared<bool> sound_on = false;     // the application's choice
    Shared<bool> sound_comes = false;  // the splitter lets it through
    Shared<bool> audio_clock = true;
    Shared<uint32_t> decode_type = kTypeAll;
    Shared<uint32_t> decode_engine = 0;
    long display_type = 1;

    Shared<bool> waited_in_vain = false;  // a pause, for the first picture
    Shared<ClockStart> clock_start = ClockStart::kNextPicture;
    Shared<int32_t> sound_start = 0;  // as the splitter tells it
    LiveReserve reserve;
    StreamOrigin origin;
    Shared<int64_t> last_input = 0;    // ms; when data was taken
    Shared<int64_t> last_look = 0;     // when a live picture was judged
    uint32_t least_step = UINT32_MAX;  // ms, between live pictures; for the display thread
    Shared<bool> is_flooded = false;   // more of a live stream came than can wait for a view that stands still
    Shared<int64_t> shown_from = 0;    // ms; what came of a live stream before is only for newer pictures to refer to

    Shared<bool> is_ahead = false;  // steps back have shown what was kept: the pipeline is still further on

    Shared<bool> moved = false;  // a stream goes on at another place than the picture on screen

    Shared<int> group = -1;
    Shared<bool> group_first = true;  // a member shows its first frame at once
  } state_;

  // The status before a pause, a step or reverse play.
  Shared<MP_STATUS> previous_status_ = MP_STATUS_CLOSED;
  // Above 0 while the position moves, or a single frame is shown.
  std::atomic<int> push_holds_ = 0;
  std::atomic<int> display_holds_ = 0;
  // Stopped from inside a callback: the threads may still be ending.
  std::atomic<bool> stop_unfinished_ = false;

  // In this order; the display lock keeps one frame from being shown beside a seek.
  CMPMutex source_lock_;
  CMPMutex decode_lock_;
  CMPMutex sub_decode_lock_;
  CMPMutex display_lock_;

  Wakeup wakeup_;
  ZR_THREAD read_thread_ = nullptr;
  std::atomic<bool> is_reading_ = false;
  uint32_t fruitless_passes_ = 0;
  uint32_t starved_passes_ = 0;              // in a row, in which the source had no memory
  std::atomic<uint32_t> frames_pushed_ = 0;  // tells whoever waits for a frame that the thread gets on
  ZR_THREAD display_thread_ = nullptr;
  std::atomic<bool> display_run_ = false;
  std::mutex timer_mutex_;
  ZR_TIMER display_timer_ = nullptr;
  uint32_t ticks_ = 0;                     // of it, since a picture came on screen
  std::atomic<int64_t> last_refresh_ = 0;  // 0: the picture has to be drawn again

  std::mutex end_mutex_;
  MP_PlayEndCB play_end_ = nullptr;
  void* play_end_user_ = nullptr;
  Shared<bool> at_end_ = false;
  std::atomic<uint32_t> end_left_ = 0;  // counts seeks, which leave the end

  static constexpr uint32_t kSniffedSize = 0x100000;
  std::unique_ptr<uint8_t[]> sniffed_;  // data of a stream whose format isn't known yet
  uint32_t sniffed_length_ = 0;
  uint32_t inspected_length_ = 0;

  _MP_DECRYPT_KEY_ key_ = {};
  uint8_t key_bytes_[16] = {};

  uint32_t consumed_ = 0;  // of the data that a seek read
  KeptPictures kept_;      // in front of the one on screen, while steps go back
  std::unique_ptr<FrameDoubler> doubler_;
};
