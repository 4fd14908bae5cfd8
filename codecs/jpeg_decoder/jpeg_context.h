#pragma once

#include <cstdint>
#include <span>

#include "codecs/jpeg_decoder/jpeg_huffman.h"
#include "codecs/jpeg_decoder/jpeg_kernels.h"
#include "codecs/support/scans.h"
#include "common/ByteReader.h"
#include "common/Codec.h"

constexpr int kJpegPlanes = 3;
constexpr uint32_t kJpegSampling420 = 0x22111100;
constexpr uint32_t kJpegSamplingGrey = 0x11000000;
constexpr uint32_t kJpegMidGrey = 1024;  // as a DC coefficient
constexpr uint8_t kJpegNoBits = 14;      // a scan may leave out 13
constexpr int32_t kJpegWatermarkBytes = 1'000'000;

inline constexpr const scans::Scan& JPGDEC_ZIGZAG_TBL = scans::kZigzag;

constexpr uint32_t JpegCount(uint32_t samples, uint32_t unit) {
  return (samples + unit - 1) / unit;
}

// What a sampling code says. The factors are the reduced ones: a frame may code them doubled.
struct JpegSampling {
  uint32_t code;

  bool IsKnown() const;
  int Planes() const { return code == kJpegSamplingGrey ? 1 : kJpegPlanes; }
  uint32_t H(int c) const { return code >> (28 - 8 * c) & 15; }
  uint32_t V(int c) const { return code >> (24 - 8 * c) & 15; }
  // The part of the picture that a block of a component stands for.
  uint32_t BlockWidth(int c) const { return 8 * H(0) / H(c); }
  uint32_t BlockHeight(int c) const { return 8 * V(0) / V(c); }
  uint32_t CodedWidth(uint32_t width) const { return JpegCount(width, 8 * H(0)) * 8 * H(0); }
  uint32_t CodedHeight(uint32_t height) const { return JpegCount(height, 8 * V(0)) * 8 * V(0); }
};

struct JpegFrameHeader {
  uint32_t width;
  uint32_t height;
  int num_comps;
  uint8_t comp_id[4];
  uint8_t comp_h[4];
  uint8_t comp_v[4];
  uint8_t comp_qt[4];
  JpegSampling sampling;
};

// One of the caller's, and how a component gets into it.
struct JpegPlane {
  uint8_t* samples;
  uint32_t width;  // also the stride
  uint32_t height;
  uint32_t h_shift;  // 1: the component is denser than 4:2:0 has it
  uint32_t v_shift;
};

// A component of a progressive image, gathered over its scans.
struct JpegStore {
  int16_t* coef_buf;  // dequantised
  // For each block: 0 before this image first writes to it, then 1 more than the highest zigzag position in use.
  uint8_t* coef_state;
  uint32_t coef_blocks_per_row;
  uint32_t rows;
  uint8_t coef_al[64];  // the lowest bit that each zigzag position has; kJpegNoBits before its first scan
  bool written;
};

struct JpegScan {
  int count;
  int scan_comp[kJpegPlanes];
  const JPGDEC_HUFF_TBL* scan_dc_tbl[kJpegPlanes];
  const JPGDEC_HUFF_TBL* scan_ac_tbl[kJpegPlanes];
  uint32_t scan_h[kJpegPlanes];  // blocks in an MCU
  uint32_t scan_v[kJpegPlanes];
  uint32_t mcus_per_row;
  uint32_t mcu_rows;
  int ss, se, ah, al;
};

struct JPGDEC_CTX {
  uint32_t width;  // as created
  uint32_t height;
  JpegSampling created_sampling;
  int stored_comps;  // of the progressive images that there are stores for, else 0
  JpegDecoderKernels kernels;
  JpegStore stores[kJpegPlanes];

  uint16_t quant_tbl[4][64];  // in raster order
  JPGDEC_HUFF_TBL dc_tbl[4];
  JPGDEC_HUFF_TBL ac_tbl[4];
  uint32_t restart_interval;

  // Of the current image.
  JpegFrameHeader frame;
  bool sof_seen;
  bool progressive;
  unsigned passes;   // over the stores, in this call
  unsigned scanned;  // a bit for each component whose DC has come: without that there is no picture
  JpegPlane planes[kJpegPlanes];

  bool wm_enable;
  bool wm_overflow;
  int32_t wm_len;
  uint8_t* wm_buf;
};

// jpeg_interface.cpp. The length, with its head, that the record collected so far says it has; 0 when it can't have it.
int32_t JPGDEC_announced_watermark(const JPGDEC_CTX* ctx);

// jpeg_markers.cpp. Fields that were read stay in the header when it is refused.
uint32_t JPGDEC_intepret_sof(zelvo::ByteReader& in, JpegFrameHeader* header);
uint32_t JPGDEC_decode_frame(JPGDEC_CTX* ctx, std::span<const uint8_t> data);

// jpeg_scan.cpp. Leaves the reader in front of the marker that ends the scan.
uint32_t JPGDEC_decode_sos(JPGDEC_CTX* ctx, zelvo::ByteReader& in);

// jpeg_sequential.cpp
bool JPGDEC_decode_sequential(JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs);

// jpeg_progressive.cpp. False after more passes over the stores than any image needs.
bool JPGDEC_clear_stores(JPGDEC_CTX* ctx);
bool JPGDEC_decode_progressive(JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs);
// The components that no scan has completed, with what there is of them.
void JPGDEC_write_stores(JPGDEC_CTX* ctx);

// jpeg_output.cpp. Writes what the plane has room for of a component's block, and clears the block.
void JPGDEC_put_block(const JPGDEC_CTX* ctx, int c, uint32_t column, uint32_t row, int16_t* block);
// An image may be smaller than the picture by less than an MCU: grey for the blocks beyond so many.
void JPGDEC_fill_beyond(const JPGDEC_CTX* ctx, int c, uint32_t columns, uint32_t rows);

// Calls decode(x, y) for each MCU of a scan, and restart() behind each restart marker.
template <class Decode, class Restart>
[[gnu::always_inline]] inline bool JPGDEC_walk_mcus(const JPGDEC_CTX* ctx, const JpegScan& scan, JPGDEC_BITSTREAM& bs,
                                                    Decode decode, Restart restart) {
  uint32_t restarts_to_go = ctx->restart_interval;
  for (uint32_t y = 0; y < scan.mcu_rows; ++y) {
    for (uint32_t x = 0; x < scan.mcus_per_row; ++x) {
      if (ctx->restart_interval != 0 && restarts_to_go-- == 0) {
        if (!bs.Restart()) return false;
        restart();
        restarts_to_go = ctx->restart_interval - 1;
      }
      if (!decode(x, y) || bs.IsExhausted()) return false;
    }
  }
  return true;
}
