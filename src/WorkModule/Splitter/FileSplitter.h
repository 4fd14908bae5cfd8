#pragma once

#include <optional>
#include <string>

#include "src/WorkModule/Splitter/BaseSplitter.h"

// The splitters of AVI and MP4 files, which are given the file's path in place of its data, and read it at their
// own pace: one frame a call. These files carry no analysis data, watermarks or encryption.
//
// Frames aren't copied: what goes down the pins lies in the demultiplexer's buffer.
class CFileSplitter : public CBaseSplitter {
 public:
  // data: the path. frame: 0 reads on, n asks for video frame n - 1. The last frame comes with
  // MP_E_END_OF_DATA, and OutPutLastFrame pushes it.
  uint32_t SplitData(uint8_t* data, uint32_t length, uint32_t* frame) override;
  // in->data: a u32 frame number as the file's index counts. out->length: 0 reads on, otherwise goes there.
  uint32_t SplitData(_MP_DATA_* in, _MP_DATA_* out) override;
  uint32_t OutputFrameData() override;
  uint32_t OutPutLastFrame() override;
  uint32_t InputDataToList() override;
  // kind 2: the picture of that time is on screen when the push goes on, and its sound is still to come.
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t start, uint32_t span) override;
  int32_t SoundStart() const override;
  uint32_t ResetSplit() override;
  uint32_t ResetBaseTimeNum() override;
  uint32_t ResetSPFirstIFrameNum() override { return MP_OK; }
  uint32_t ResetModual() override;

 protected:
  // A frame as it comes out of the demultiplexer.
  struct Payload {
    uint32_t codec = kCodecNone;  // none: to be passed over
    uint8_t* data = nullptr;
    uint32_t length = 0;
    uint32_t time = 0;    // ms
    uint32_t number = 0;  // of a video frame, from 0
    float frame_rate = 0;
    AUDIO_DEC_PARA audio = {};
    bool last = false;  // of the file
  };

  CFileSplitter(ISplitterStage* stage, MEDIA_SYSTEM_FORMAT format)
      : CBaseSplitter(stage), first_number_(TraitsOfContainer(format).first_frame) {}

  virtual bool IsOpen() const = 0;
  // MP_E_END_OF_DATA for a file that can't be played.
  virtual uint32_t Open(const std::string& path) = 0;
  virtual void CloseFile() = 0;
  // The next frame, or the given video frame. MP_E_END_OF_DATA when there is none.
  virtual uint32_t ReadFrame(std::optional<uint32_t> video_frame, Payload* payload) = 0;
  // May put something in front of a video frame.
  virtual void WrapVideo(Payload*, uint32_t /*frame_type*/) {}

  // Makes the frame ready to be pushed, or drops it.
  uint32_t ProcessPayload(Payload payload);
  void DropFrame() { ready_ = {}; }
  // Nothing plays without a picture, and the decoder tells of video that it doesn't know.
  void MakeUnknownVideoReady();
  // Of the key frame with which the pictures began, by the sound's clock. None while they wait for one.
  std::optional<uint32_t> KeyTime() const { return key_time_; }

  // Where sound goes on after a video frame was asked for, ms; 0 beside that frame.
  uint32_t sound_time_ = 0;
  // Play has turned round, or goes on behind a search.
  bool begins_ = false;

 private:
  const uint32_t first_number_;  // as the file's index counts

  uint32_t ProcessVideoFrame(Payload& payload);
  uint32_t ProcessAudioFrame(const Payload& payload);
  uint32_t VideoStart() const;

  // The frame that waits to be pushed; none while its length is 0.
  struct {
    StageChannel pin = kChannelVideo;
    uint32_t codec = 0;
    uint8_t* data = nullptr;
    uint32_t length = 0;
  } ready_;
  VIDEO_DEC_PARA video_ = {};
  AUDIO_DEC_PARA audio_ = {};
  std::optional<uint32_t> key_time_;
  std::optional<uint32_t> first_time_;  // of the first video frame, which need not be a key frame
  std::optional<uint32_t> base_time_;
  bool has_no_key_ = false;  // as a walk to its end has shown
  std::optional<uint32_t> audio_base_time_;
  uint32_t next_frame_ = 0;
  // The demultiplexer stands elsewhere, at first in front of the first video frame.
  bool resume_ = true;
};
