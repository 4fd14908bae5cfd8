/*
 * Reads a scan's header, checks it against the frame and the Huffman tables, and has the
 * progressive or the sequential decoder take the data behind it. The JpegScan that passes between
 * them points to the context's tables and doesn't copy them. The reader moves to the end of the
 * scan's data only if decoding succeeds.
 */
#include <algorithm>

#include "codecs/jpeg_decoder/jpeg_context.h"

namespace {

uint32_t read_header(const JPGDEC_CTX* ctx, zelvo::ByteReader& in, JpegScan* scan) {
  const JpegFrameHeader& frame = ctx->frame;
  const int length = in.U16Be();
  const int count = in.U8();
  // The length counts its own two bytes: 3 components make it 12.
  if (count < 1 || count > 4 || length != 2 * count + 6) return kCodecDamagedData;
  for (int k = 0; k < count; ++k) {
    const uint8_t id = in.U8(), tables = in.U8();
    const auto c = static_cast<int>(std::find(frame.comp_id, frame.comp_id + frame.num_comps, id) - frame.comp_id);
    if (c == frame.num_comps || std::count(scan->scan_comp, scan->scan_comp + k, c) > 0) return kCodecDamagedData;
    if (tables >> 4 > 3 || (tables & 15) > 3) return kCodecDamagedData;
    // As the components differ and lie below kJpegPlanes, a scan can't have more of them than the
    // decoders have predictors.
    if (c >= kJpegPlanes) return kCodecUnsupported;
    scan->scan_comp[k] = c;
    scan->scan_dc_tbl[k] = &ctx->dc_tbl[tables >> 4];
    scan->scan_ac_tbl[k] = &ctx->ac_tbl[tables & 15];
    scan->scan_h[k] = count > 1 ? frame.comp_h[c] : 1;
    scan->scan_v[k] = count > 1 ? frame.comp_v[c] : 1;
  }
  scan->count = count;
  scan->ss = in.U8();
  scan->se = in.U8();
  const uint8_t bits = in.U8();
  scan->ah = bits >> 4;
  scan->al = bits & 15;

  // An MCU of several components has the factors as they were coded; of one, it is a block.
  const int first = scan->scan_comp[0];
  scan->mcus_per_row = JpegCount(frame.width, count > 1 ? 8u * frame.comp_h[0] : frame.sampling.BlockWidth(first));
  scan->mcu_rows = JpegCount(frame.height, count > 1 ? 8u * frame.comp_v[0] : frame.sampling.BlockHeight(first));
  return in.Ok() ? kCodecOk : kCodecDamagedData;
}

bool codes_dc(const JpegScan& scan, bool progressive) {
  // A refinement of DC consists of plain bits, so it needs no table.
  return !progressive || (scan.ss == 0 && scan.ah == 0);
}

bool has_its_tables(const JpegScan& scan, bool progressive) {
  const bool uses_dc = codes_dc(scan, progressive), uses_ac = !progressive || scan.ss != 0;
  for (int k = 0; k < scan.count; ++k) {
    if ((uses_dc && !scan.scan_dc_tbl[k]->defined) || (uses_ac && !scan.scan_ac_tbl[k]->defined)) return false;
  }
  return true;
}

}  // namespace

uint32_t JPGDEC_decode_sos(JPGDEC_CTX* ctx, zelvo::ByteReader& in) {
  JpegScan scan = {};
  if (const uint32_t result = read_header(ctx, in, &scan); result != kCodecOk) return result;
  if (!has_its_tables(scan, ctx->progressive)) return kCodecDamagedData;
  const uint8_t* const data = in.Rest().data();
  JPGDEC_BITSTREAM bs(data, data + in.Left());
  if (!(ctx->progressive ? JPGDEC_decode_progressive : JPGDEC_decode_sequential)(ctx, scan, bs))
    return kCodecDamagedData;
  in.Skip(static_cast<size_t>(bs.Position() - data));
  // Components count only after success: 0 and 2 together set 1 + 4 = 5. AC scans and refinements
  // add nothing.
  for (int k = 0; k < scan.count && codes_dc(scan, ctx->progressive); ++k) ctx->scanned |= 1u << scan.scan_comp[k];
  return kCodecOk;
}
