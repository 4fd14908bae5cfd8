#pragma once

#include <cstdint>
#include <span>

#include "demux/payload/Aes.h"

namespace zelvo {

// Ten rounds for encryption type 2, three for every other.
constexpr uint32_t EncryptionRounds(uint32_t encryption_type) {
  return encryption_type == 2 ? 10 : 3;
}

// Whose start codes divide an H.264 frame.
enum class StartCodes { kFourBytes, kAny };

// Deciphers in place the bytes of a video frame that its codec has enciphered. 0x80000001 when the frame is
// not built as its codec asks; codecs that are never enciphered pass.
uint32_t DecryptVideo(uint32_t codec, std::span<uint8_t> frame, const uint8_t* key, uint32_t rounds,
                      StartCodes start_codes = StartCodes::kAny);
void DecryptBytes(std::span<uint8_t> data, const uint8_t* key, uint32_t rounds);

// Initial value all ones, nothing reflected, nothing inverted at the end.
uint32_t Crc32Mpeg2(std::span<const uint8_t> data);

}  // namespace zelvo

constexpr uint32_t kWatermarkSample = 64;
constexpr uint32_t kWatermarkMaxData = 256;

// What a watermark frame is deciphered with: bytes of the video frame before it, and the system's key.
struct DECRYPT_PARAM {
  uint8_t sample[kWatermarkSample];
  bool has_sample;
  uint32_t time_stamp;  // of the sampled frame, in the container's unit
  const uint8_t* data;
  uint32_t length;
  uint8_t key[12];
  uint8_t result[276];
  uint32_t result_length;
};

// 1 when result holds the deciphered data.
int waterdata_decrypt(DECRYPT_PARAM* param, uint32_t rounds);
// Takes the sample of an H.264, HEVC or JPEG frame. Any other, and one without picture data, leaves the last one and
// gives false.
bool TakeWatermarkSample(uint32_t codec, std::span<const uint8_t> frame, uint32_t time_stamp, DECRYPT_PARAM* param);
