/*
 * Wraps the private H.264 decoder's C interface for tests. The constructor asks for the memory
 * size, fills that much with a pattern and creates the decoder in it; Decode then takes one group
 * at a time and returns its pictures as planes. Groups have to come in the order of the recording,
 * since later ones refer to earlier ones. Failed calls are reported as test failures, while
 * damaged data just gives no pictures.
 */
#pragma once

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "codecs/h264_private/h264.h"
#include "common/MediaTypes.h"
#include "tests/support/Md5.h"
#include "tests/support/PrivateRecording.h"

using writers::ByteString;

// Y, Cb and Cr, as the decoder gives them.
using Planes = std::vector<std::vector<uint8_t>>;

// A decoder in memory that isn't cleared. Each plane is a heap block of its own, and so is the stream.
class Decoder {
 public:
  Decoder(uint32_t width, uint32_t height, bool interlaced, uint8_t fill = 0xA5)
      : width_(width), height_(height), interlaced_(interlaced), fill_(fill) {
    _VIDEO_DECODER_CREATE_PARAM_STRU create = {};
    create.width = width;
    create.height = height;
    // Points to the member, which is 32 bits wide for this.
    create.extension = &interlaced_;
    EXPECT_EQ(H264_GetDecoderMemSize(&create), 1);
    // The pattern makes it show if the decoder counts on zeroed memory; the size was written by
    // the query above.
    memory_.assign(create.memory_size, fill);
    create.memory = memory_.data();
    EXPECT_EQ(H264_CreateDecoder(&create, &handle_), 1);
    H264_SetDetectWatermark(handle_, 1);
  }
  explicit Decoder(const PrivateRecording& recording, uint8_t fill = 0xA5)
      : Decoder(recording.width, recording.height, recording.interlaced, fill) {}

  void* Handle() const { return handle_; }

  // Nothing for a group that is refused as damaged.
  std::vector<Planes> Decode(uint32_t type, const ByteString& chain) {
    // Chroma has half the width and half the height. The fill also marks samples that the decoder
    // leaves unwritten.
    const std::vector<uint8_t> luma(width_ * height_, fill_), chroma(width_ / 2 * (height_ / 2), fill_);
    std::vector<Planes> pictures(3, {luma, chroma, chroma});
    // Just as long as the chain, so a read past its end leaves the block.
    const auto stream = std::make_unique<uint8_t[]>(chain.size());
    std::ranges::copy(chain, stream.get());
    // Goes in with the type; the decoder writes the interlacing and the number of pictures back
    // into it.
    uint32_t info[3] = {type};
    _VEK_VIDEO_DECODER_PROCESS_PARAM_STRU frame = {};
    for (size_t i = 0; i < 3; ++i)
      frame.picture[i] = {pictures[i][0].data(), pictures[i][1].data(), pictures[i][2].data()};
    frame.stream = stream.get();
    frame.stream_length = static_cast<uint32_t>(chain.size());
    frame.frame_info = info;
    const auto result = static_cast<uint32_t>(H264_Decode(handle_, &frame));
    EXPECT_TRUE(result == kCodecOk || result == kCodecDamagedData) << result;
    EXPECT_EQ(std::tie(frame.width, frame.height, info[kH264InfoInterlaced]), std::tie(width_, height_, interlaced_));
    // There was room for three pictures; those the decoder didn't give are dropped.
    pictures.resize(result == kCodecOk ? info[kH264InfoPictures] : 0);
    return pictures;
  }
  std::vector<Planes> Decode(const PrivateRecording::Group& group) { return Decode(group.type, group.Chain()); }

  ByteString Watermark() const {
    const uint8_t* payload = nullptr;
    const int32_t length = H264_GetWatermark(handle_, &payload);
    // Copied, so the result doesn't depend on the decoder's memory.
    return {payload, payload + length};
  }

  // With the fields woven.
  std::string Hash(const Planes& picture) const {
    ByteString all;
    for (size_t plane = 0; plane < 3; ++plane) {
      const size_t width = plane ? width_ / 2 : width_, rows = picture[plane].size() / width;
      for (size_t y = 0; y < rows; ++y) {
        // In an interlaced plane the second field lies behind the first: with 576 rows, row 3 of
        // the picture is row 289 of the plane.
        all.Add(std::span(picture[plane]).subspan((interlaced_ ? y % 2 * (rows / 2) + y / 2 : y) * width, width));
      }
    }
    return Md5(all);
  }

  std::vector<std::string> Hashes(const PrivateRecording& recording) {
    std::vector<std::string> hashes;
    for (const auto& group : recording.groups) {
      for (const Planes& picture : Decode(group)) hashes.push_back(Hash(picture));
    }
    return hashes;
  }

 private:
  uint32_t width_, height_, interlaced_;
  uint8_t fill_;
  std::vector<uint8_t> memory_;
  void* handle_ = nullptr;
};
