/*
 * Compresses a planar picture, its chroma halved both ways, into a JPEG in the caller's buffer.
 * After the header, each 16 x 16 macroblock is transformed, quantised, put in zigzag order, marked
 * if watermark bytes are left, and Huffman coded. Pending bits and the DC predictors carry over
 * from one macroblock to the next, so their order matters. The first macroblock that doesn't fit
 * ends the work.
 */
#include "image/jpeg_encoder.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "common/JpegHeader.h"
#include "image/jpeg_kernels.h"
#include "image/jpeg_state.h"
#include "image/jpeg_watermark.h"

namespace {

constexpr uint32_t kHeaderSize = zelvo::kJpegHeaderSize;
constexpr uint32_t kLeastCapacity = 1025;
constexpr uint32_t kLargestSide = 65535;
// Six blocks of longest codes, every byte of them 0xFF.
constexpr ptrdiff_t kLargestMacroblock = 2560;

// Bits to bytes, with a 0 after every 0xFF. Whoever puts makes sure of the room.
class BitWriter {
 public:
  explicit BitWriter(uint8_t* out) : out_(out) {}

  uint8_t* Position() const { return out_; }
  void MoveTo(uint8_t* out) { out_ = out; }

  // The value must have no bits above length, for it is merged by or. Fewer than 16 bits wait
  // between calls: 5 pending and 14 new make 19, of which 16 go out and 3 stay.
  void Put(uint32_t value, uint32_t length) {
    pending_ += length;
    bits_ = bits_ << length | value;
    while (pending_ >= 16) {
      pending_ -= 16;
      PutByte(static_cast<uint8_t>(bits_ >> (pending_ + 8)));
      PutByte(static_cast<uint8_t>(bits_ >> pending_));
    }
  }
  void Put(JpegCode code) { Put(code.code, code.length); }

  // Ones complete the last byte.
  void Finish() {
    // Enough to complete any started byte; the surplus is dropped. With 3 bits pending, 5 ones
    // fill the byte and 2 are lost, and with none pending nothing is written.
    Put(0x7F, 7);
    for (; pending_ >= 8; pending_ -= 8) PutByte(static_cast<uint8_t>(bits_ >> (pending_ - 8)));
    pending_ = 0;
  }

 private:
  void PutByte(uint8_t byte) {
    *out_++ = byte;
    if (byte == 0xFF) *out_++ = 0;
  }

  uint8_t* out_;
  uint64_t bits_ = 0;
  uint32_t pending_ = 0;
};

void WriteHeader(const JPGENC_STATE& state, uint8_t* to) {
  zelvo::JpegQuantisers quantisers;
  for (size_t i = 0; i < quantisers.size(); ++i) {
    // MakeBlock reorders the coefficients by the same table, so each quantiser in the header stays
    // with its coefficient.
    quantisers[i / 64 * 64 + JPGENC_ZIGZAG_ORDER[i % 64]] = static_cast<uint8_t>(state.quantisers[i / 64][i % 64]);
  }
  zelvo::WriteJpegHeader({to, kHeaderSize}, {static_cast<uint16_t>(state.width), static_cast<uint16_t>(state.height)},
                         quantisers);
}

uint32_t BitLength(int value) {
  return static_cast<uint32_t>(std::bit_width(static_cast<uint32_t>(std::abs(value))));
}
// The low bits of a value; those of negative ones are inverted.
uint32_t ValueBits(int value, uint32_t length) {
  // 5 in 3 bits gives 101; for -5 it is -6 that is cut, which gives 010. The leading bit thus
  // tells the sign.
  return static_cast<uint32_t>(value - (value < 0)) & ((1u << length) - 1);
}

void EncodeBlock(BitWriter& out, const int16_t* block, uint64_t mask, int& predictor, const JPGENC_DERIVED_TBL& dc,
                 const JPGENC_DERIVED_TBL& ac) {
  int difference = block[0] - predictor;
  predictor = block[0];
  uint32_t length = BitLength(difference);
  out.Put(dc.codes[length]);
  out.Put(ValueBits(difference, length), length);

  constexpr uint32_t kSixteenZeros = 0xF0;
  constexpr uint32_t kEndOfBlock = 0;
  int last = 0;
  // Set bits are the positions to code, taken lowest first. Bit 0 goes because the DC value is
  // already written.
  for (mask &= ~uint64_t{1}; mask; mask &= mask - 1) {
    int position = std::countr_zero(mask);
    uint32_t run = static_cast<uint32_t>(position - last - 1);
    // A code can state at most 15 zeros. From position 0 to 20 there are 19, so one code for
    // sixteen goes out and 3 remain; a value of 5 then takes entry 3 x 16 + 3 = 51.
    for (; run >= 16; run -= 16) out.Put(ac.codes[kSixteenZeros]);
    length = BitLength(block[position]);
    out.Put(ac.codes[run * 16 + length]);
    out.Put(ValueBits(block[position], length), length);
    last = position;
  }
  if (last != 63) out.Put(ac.codes[kEndOfBlock]);
}

class Compression {
 public:
  Compression(const JPGENC_STATE& state, const JPGENC_COMPRESS_PARAM& param)
      : state_(state),
        param_(param),
        stride_((state.width + 15) & ~15u),
        watermark_(param.picture->watermark, param.picture->watermark ? param.picture->watermark_length : 0),
        end_(param.output + param.capacity),
        // A reserve that keeps small and large buffers as full as they always were.
        limit_(end_ - (param.capacity > 38016 ? 512 : 32)),
        bits_(param.output + kHeaderSize) {}

  // The length, 0 when the picture doesn't fit.
  uint32_t Run() {
    WriteHeader(state_, param_.output);
    for (uint32_t y = 0; y < state_.height; y += 16) {
      for (uint32_t x = 0; x < state_.width; x += 16) {
        MakeMacroblock(x, y);
        if (!EncodeMacroblock()) return 0;
      }
    }
    // Needs no check for room: Finish writes at most two bytes, each perhaps with a 0 after it,
    // and the end marker takes two. These 6 fit the reserve behind limit_, at least 32.
    bits_.Finish();
    uint8_t* out = bits_.Position();
    *out++ = 0xFF;
    *out++ = 0xD9;
    return static_cast<uint32_t>(out - param_.output);
  }

 private:
  void MakeBlock(int index, const uint8_t* samples, uint32_t stride, int component) {
    alignas(16) int16_t coefficients[64];
    kernels_.fdct8x8(samples, coefficients, stride);
    kernels_.quant(coefficients, state_.divisors[component], state_.biases[component], coefficients);
    for (int i = 0; i < 64; ++i) blocks_[index][JPGENC_ZIGZAG_ORDER[i]] = coefficients[i];
  }

  void MakeMacroblock(uint32_t x, uint32_t y) {
    // The planes must be padded to whole macroblocks: a picture of 100 x 50 is read as 112 x 64
    // luma samples and 56 x 32 in each chroma plane.
    const uint8_t* luma = param_.planes[0] + size_t{y} * stride_ + x;
    const size_t below = size_t{stride_} * 8;
    MakeBlock(0, luma, stride_, 0);
    MakeBlock(1, luma + 8, stride_, 0);
    MakeBlock(2, luma + below, stride_, 0);
    MakeBlock(3, luma + below + 8, stride_, 0);
    const size_t chroma = size_t{y / 2} * (stride_ / 2) + x / 2;
    MakeBlock(4, param_.planes[1] + chroma, stride_ / 2, 1);
    MakeBlock(5, param_.planes[2] + chroma, stride_ / 2, 1);
    if (!watermark_.empty()) {
      JPGENC_embed_watermarker(watermark_.front(), blocks_);
      watermark_ = watermark_.subspan(1);
    }
  }

  void PutMacroblock() {
    for (int i = 0; i < 6; ++i) {
      int component = i < 4 ? 0 : i - 3;
      // Both chroma components share one pair of code tables but keep predictors of their own.
      const auto& codes = state_.codes[component != 0];
      EncodeBlock(bits_, blocks_[i], kernels_.get_mask(blocks_[i]), predictors_[component], codes.dc, codes.ac);
    }
  }

  bool EncodeMacroblock() {
    uint8_t* out = bits_.Position();
    if (end_ - out >= kLargestMacroblock) {
      PutMacroblock();
      return bits_.Position() <= limit_;
    }
    // Near the end of the buffer a macroblock is coded aside first, so it can't run past end_.
    // Pending bits stay in the writer through both moves.
    uint8_t aside[kLargestMacroblock];
    bits_.MoveTo(aside);
    PutMacroblock();
    ptrdiff_t length = bits_.Position() - aside;
    if (length > limit_ - out) return false;
    std::copy_n(aside, length, out);
    bits_.MoveTo(out + length);
    return true;
  }

  const JPGENC_STATE& state_;
  const JPGENC_COMPRESS_PARAM& param_;
  const JpegKernels& kernels_ = GetJpegKernels();
  const uint32_t stride_;
  std::span<const uint8_t> watermark_;  // a byte for each macroblock that is still to come
  uint8_t* const end_;
  uint8_t* const limit_;
  BitWriter bits_;
  alignas(16) int16_t blocks_[6][64];  // four of luminance, two of chrominance, in zigzag order
  int predictors_[3] = {};
};

}  // namespace

uint32_t JPGENC_Compress(void* encoder, JPGENC_COMPRESS_PARAM* param) {
  if (!encoder || !param || !param->picture || !param->output || !param->planes) return kJpegNullArgument;
  const JPGENC_IMAGE_INFO& picture = *param->picture;
  if (!picture.width || !picture.height || std::max(picture.width, picture.height) > kLargestSide) {
    return kJpegNoPicture;
  }
  if (param->capacity < kLeastCapacity) return kJpegNoRoom;
  JPGENC_STATE& state = *static_cast<JPGENC_STATE*>(encoder);
  state.width = picture.width;
  state.height = picture.height;
  // A picture that doesn't fit sets written to 0 but leaves part of its data in the buffer. The
  // earlier refusals don't touch written.
  param->written = Compression(state, *param).Run();
  return param->written ? kJpegOk : kJpegNoRoom;
}
