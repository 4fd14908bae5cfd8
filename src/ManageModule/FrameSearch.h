#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "common/MediaTypes.h"
#include "common/Stages.h"
#include "src/ManageModule/KeptPictures.h"

class CDecoder;
class CRenderer;
class CSource;
class CSplitter;

// Pulls frames through the pipeline, from where the source was positioned to the picture that the application
// asked for. That one is shown, and those that came out of the decoder behind it are queued.
//
// By frame number it is the picture of that number, or one beside it when it is missing; by time the one that is on
// screen at that time; by ratio the first that decodes.
class FrameSearch {
 public:
  struct Aim {
    _MP_POS_TYPE_ type = MP_POS_RATIO;
    uint32_t value = 0;
    bool or_before = false;  // for a missing number the picture before it, else the next one
    bool on_screen = false;  // it stays there: only what follows it is wanted
    bool or_none = false;    // behind the last picture there is none, else that one is shown
  };
  struct Options {
    uint32_t decode_type = kTypeAll;
    bool reverse = false;
    bool smart = false;             // the file's key frames may depend on an earlier reference frame
    bool read_by_splitter = false;  // a file that its splitter reads: the source only names the frame
    bool may_be_later = false;      // what comes first is shown, though it lies behind the aim
    bool decodes_all = false;       // also what nothing refers to, far in front of the aim
    KeptPictures* kept = nullptr;   // gets those in front of the picture that is shown
    std::deque<KeptPictures::AnalysisFrame> earlier = {};  // from in front of where the search starts
  };

  // show: puts the oldest queued picture on screen.
  FrameSearch(CSource& source, CSplitter& splitter, CDecoder& decoder, CRenderer& renderer, Aim aim, Options options,
              std::function<void()> show);

  // MP_E_NOT_FOUND when the right picture went by, or when the first one lies behind the aim;
  // MP_E_END_OF_DATA when there was no picture.
  uint32_t Run();
  // Shows nothing: only lets splitter and decoder see the first picture and the first sound.
  void ReadBeginning();
  // Of the first picture with which decoding can begin. Decodes nothing.
  std::optional<uint32_t> FirstKeyTime();
  // Up to the first picture of that time or a later one, in about so many bytes. Decodes nothing.
  std::deque<KeptPictures::AnalysisFrame> ReadAnalysis(uint32_t end, uint64_t most);
  // Without a search: the last picture that another one has kept.
  void ShowLastKept();

  // Of the data that the source gave last.
  uint32_t Consumed() const { return consumed_; }
  // Of the pictures that decoded.
  std::optional<uint32_t> FirstTime() const { return first_time_; }
  // Finds the picture that went by.
  const std::optional<Aim>& Passed() const { return passed_; }

 private:
  struct Picture {
    uint8_t* data = nullptr;
    uint32_t size = 0;
    RENDER_PARA description = {};
  };

  uint32_t Read();
  bool SplitAndDecode();
  uint32_t Split(_MP_DATA_* frame);
  void TakeAnalysis(const _MP_DATA_& frame);
  void ShowAnalysis(_MP_DATA_ frame);
  void ChooseDecoder();
  void Decode(_MP_DATA_& frame);
  void TakeOutput(const _MP_DATA_& decoded, uint32_t frame_type);
  bool TakeByDecodeType(const std::vector<Picture>& pictures, uint32_t frame_type);
  void Take(const Picture& picture);
  void Show(const Picture& picture);
  void ShowKept();
  VIDEO_DEC_PARA::Approach ApproachOf(const RENDER_PARA& frame) const;
  void Pass(const RENDER_PARA& frame);
  bool IsComplete() const;
  void ShowFound();
  void Finish();
  int32_t DistanceTo(const RENDER_PARA& description) const;

  CSource& source_;
  CSplitter& splitter_;
  CDecoder& decoder_;
  CRenderer& renderer_;
  Aim aim_;
  Options options_;
  const std::function<void()> show_;

  _MP_DATA_ data_ = {};
  uint32_t data_length_ = 0;  // as the source gave it
  uint32_t consumed_ = 0;
  uint32_t reads_ = 0;
  uint32_t splits_ = 0;  // of a file that the splitter reads; else those in a row that gave nothing
  bool ended_ = false;
  KeptPictures own_;
  KeptPictures& kept_;                             // those before the aim
  std::optional<KeptPictures::Picture> was_kept_;  // and is shown now
  std::optional<Aim> passed_;                      // to the last one that wasn't kept
  int32_t passed_distance_ = INT32_MAX;
  std::optional<uint32_t> first_time_;
  bool found_ = false;
  bool next_is_read_ = false;
  // Still the decoder's, which decodes nothing more.
  std::vector<Picture> shown_;
  std::vector<Picture> following_;
  uint32_t failure_ = 0;
};
