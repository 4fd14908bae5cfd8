#pragma once

#include <optional>
#include <string>

#include "FileOperator/ProgramFrames.h"
#include "common/InputFile.h"
#include "src/WorkModule/Source/KeyFrameIndex.h"

// Where a program stream can be decoded, as far as its index doesn't say. One that an application kept doesn't tell
// which of the pictures are key frames and which refer to one, as recorders' smart coding has them, nor whether that is
// true. The file does.
class SmartStarts {
 public:
  // keys: null while there is no index.
  SmartStarts(const std::string& path, std::shared_ptr<const KeyFrames> keys);

  // The last picture up to *i with which decoding can begin. *i becomes its place in the index.
  KeyFrame Find(size_t* i);
  // The first such picture behind a place. None when its key frame lies too far before it.
  std::optional<KeyFrame> FindBehind(uint64_t place);

 private:
  bool ReadFrame(uint64_t position);
  bool NextFrame();
  static void SetReference(uint64_t position, uint32_t length, KeyFrame* start);

  const std::shared_ptr<const KeyFrames> keys_;
  zelvo::InputFile file_;
  ProgramFrames frames_;
  ProgramFrames::Frame frame_;
  // Bytes, for the question at hand: an index may come from anywhere, and lead through the file again and again.
  uint64_t read_ = 0;
  uint64_t read_from_ = 0;
  // The key frame that was found last, and up to where there is no other.
  size_t key_ = SIZE_MAX;
  size_t key_holds_to_ = 0;
  uint32_t key_length_ = 0;
};
