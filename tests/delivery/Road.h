#pragma once

#include <string>
#include <vector>

#include "src/ManageModule/Decoder.h"
#include "src/ManageModule/Source.h"
#include "src/ManageModule/Splitter.h"
#include "tests/writers/ByteString.h"

// A frame as it reaches the decoders.
struct Frame {
  uint32_t channel;
  uint32_t codec;
  uint32_t type = 0;  // of a picture
  uint32_t number = 0;
  uint32_t time;
  writers::ByteString data;

  bool operator==(const Frame&) const = default;
};

// The first half of a player: source and splitter stage, driven as its reading thread does it, and decoders that
// only keep what they get.
class Road : public IPlayerServices {
 public:
  Road();
  ~Road();

  // False when the file can't be opened. It waits for the index.
  bool OpenFile(const std::string& path);
  // Pushes a media header, then the data in chunks of that size, and takes frames as they come.
  void Play(const writers::ByteString& header, const writers::ByteString& data, size_t chunk);

  // Frames since the last call, up to the end of the data.
  std::vector<Frame> Rest();
  std::vector<Frame> Reverse(_MP_POS_TYPE_ type, uint32_t from);

  void* GetPlayHandle() override { return this; }
  uint32_t SetTimePerFrame(uint32_t) override { return MP_OK; }
  uint32_t SwitchDecodeEngine(uint32_t) override { return MP_OK; }
  uint32_t ReturnVsubSurfaceFlag(uint32_t) override { return MP_OK; }

  std::vector<Frame> frames;  // that no one has taken yet
  CSource source{this, 0};
  CSplitter splitter{this, 0};
  CDecoder decoder{this, 0};

 private:
  // One pass of the reading thread; false at the end of the data.
  bool Pass(bool reverse);
};
