#pragma once

#include <atomic>
#include <deque>
#include <memory>
#include <vector>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "demux/iso_demux/IsoDemux.h"
#include "src/WorkModule/Splitter/FileSplitter.h"

// MP4 files by path, and MP4 data that the application pushes.
class CMPEG4Splitter final : public CFileSplitter {
 public:
  explicit CMPEG4Splitter(ISplitterStage* stage) : CFileSplitter(stage, kFormatMp4) {}
  ~CMPEG4Splitter() override { CMPEG4Splitter::CloseFile(); }

  using CFileSplitter::SplitData;
  // In stream mode the word tells how many of the bytes are to be given again.
  uint32_t SplitData(uint8_t* data, uint32_t length, uint32_t* word) override;
  // -1: files, otherwise pushed data. Holds from the next opening on.
  uint32_t SetStreamMode(int mode) override;
  uint32_t OutPutLastFrame() override;
  uint32_t ResetSplit() override;

 private:
  struct Sound {
    Payload payload;
    std::vector<uint8_t> data;
  };

  bool IsOpen() const override { return handle_ != nullptr; }
  uint32_t Open(const std::string& path) override;
  void CloseFile() override;
  uint32_t ReadFrame(std::optional<uint32_t> video_frame, Payload* payload) override;

  uint32_t SplitMovie(uint8_t* data, uint32_t length, uint32_t* word);
  uint32_t Create(uint32_t mode, const char* path);
  static Payload Describe(const _ISO_DEMUX_OUTPUT_& frame);
  uint32_t ReadStream(uint8_t* data, uint32_t length, uint32_t* left, Payload* payload);
  bool HoldSound(const Payload& payload);
  bool TakeHeldSound(Payload* payload);
  void DropHeldSound();

  std::atomic<int> stream_mode_ = -1;
  bool is_stream_ = false;
  ZR_AlignedPtr<uint8_t> memory_;
  std::unique_ptr<uint8_t[]> buffer_;  // for a file's frames
  uint32_t buffer_size_ = 0;
  void* handle_ = nullptr;

  // Sound that waits for the pictures of its time: what lies in front of a stream's first picture, the pieces of a
  // long chunk, and whatever follows these.
  std::deque<Sound> held_;
  size_t held_bytes_ = 0;
  Sound given_;
  uint32_t picture_time_ = 0;  // of the latest
  bool ended_ = false;         // but for what is held
};
