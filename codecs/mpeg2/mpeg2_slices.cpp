/*
 * Decodes the slices of one picture into its frame store. MP2DEC_decode_slices sets the picture up
 * once and then passes each slice unit to decode_slice, which alternates between a macroblock and
 * the address increment to the next. Position, vectors and DC predictions travel in one
 * MP2DEC_MB_INFO that starts afresh with each slice. The syntax has no marks between its elements,
 * so the order of reads is fixed, and the refills among them keep enough bits in the window.
 */
#include <bit>
#include <utility>

#include "codecs/mpeg2/mpeg2_blocks.h"
#include "codecs/mpeg2/mpeg2_vectors.h"

using namespace mpeg2;

namespace {

// The picture is done when its last macroblock is decoded or a slice starts behind it. It is
// beyond when a run of skipped macroblocks reaches the end, which makes MP2DEC_decode_slices
// return false.
enum class SliceEnd { kMoreToCome, kPictureDone, kBeyondPicture };

// Where the six blocks of a macroblock lie in their planes, from its corner there.
struct BlockLayout {
  // The chroma entries are 0, as each of these blocks starts at the corner in its own plane.
  uint32_t offset[6];
  uint32_t stride[6];
};

struct Picture {
  uint32_t line;           // from a luma line of the picture to its next
  BlockLayout layouts[2];  // by dct_type
};

Picture set_up_picture(MP2DEC_CTX& ctx) {
  ctx.mb_count = ctx.mb_width * (ctx.is_frame() ? ctx.mb_height : ctx.mb_height / 2);
  // A new reference picture takes over the store of the older reference, and the newest one
  // becomes the forward reference. A second field stays in the store of its first. This must
  // happen once a picture and before cur_frame is set.
  if (!ctx.is_b() && !ctx.second_field) std::swap(ctx.fwd_ref_frame, ctx.bwd_ref_frame);
  MP2DEC_clear_at_first_use(ctx, ctx.bwd_ref_frame);
  if (ctx.is_p() || ctx.is_b()) MP2DEC_clear_at_first_use(ctx, ctx.fwd_ref_frame);
  if (ctx.is_b()) MP2DEC_clear_at_first_use(ctx, ctx.b_frame);
  for (int plane = 0; plane < 3; ++plane) {
    // A bottom field starts one line down.
    ctx.cur_frame[plane] = ctx.display_frame().planes[plane] + ctx.parity() * ctx.coded_width / (plane ? 2 : 1);
  }

  const auto line = static_cast<uint32_t>(ctx.coded_width * (ctx.is_frame() ? 1 : 2));
  const auto layout = [&](uint32_t lower, uint32_t luma) {
    return BlockLayout{{0, 8, lower, lower + 8, 0, 0}, {luma, luma, luma, luma, line / 2, line / 2}};
  };
  // With 720 samples a line, frame blocks have their lower pair at 5760 and a stride of 720.
  // Blocks coded by fields have it one line down, at 720, with a stride of 1440.
  return {line, {layout(8 * line, line), layout(line, 2 * line)}};
}

[[gnu::always_inline]] inline void read_quantiser_scale(MP2DEC_CTX& ctx, BitWindow& bits) {
  const uint32_t code = bits.Read(5);
  ctx.quantiser_scale = ctx.q_scale_type ? MP2DEC_Non_Linear_Q_scale[code] : 2 * code;
}

// Pictures are too low for a vertical position extension.
[[gnu::always_inline]] inline void MP2DEC_slice_header(MP2DEC_CTX& ctx, BitWindow& bits) {
  read_quantiser_scale(ctx, bits);
  // The intra slice flags are as long as a byte of extra information.
  while (bits.Flag()) {
    bits.Skip(8);
    bits.Refill();
  }
}

// 0: no code, as at the end of the slice. Leaves at least 45 bits in the window.
[[gnu::always_inline]] inline int MP2DEC_get_MBA_inc(BitWindow& bits) {
  // Keeps a damaged slice full of escapes from overflowing the sum. The largest picture has 256 *
  // 128 = 32768 macroblocks.
  constexpr int kBeyondAnyPicture = 1 << 20;
  for (int escapes = 0;;) {
    bits.Refill();
    const int value = vlc::Table<kAddressIncrements, 8>::Read(bits);
    if (value > 0) return escapes + value;
    if (value == vlc::kInvalid) return 0;
    // An escape reads as a negative value, so subtracting adds its length: -33 and then 5 make 38.
    escapes = std::min(escapes - value, kBeyondAnyPicture);
  }
}

[[gnu::always_inline]] inline int MP2DEC_get_mb_type(BitWindow& bits, uint32_t picture_coding_type) {
  if (picture_coding_type == kBidirectionalPicture) return vlc::Table<MP2DEC_BMB, 6>::Read(bits);
  if (picture_coding_type == kPredictedPicture) return vlc::Table<MP2DEC_PMB, 6>::Read(bits);
  return vlc::Table<kITypes, 2>::Read(bits);
}

[[gnu::always_inline]] inline unsigned MP2DEC_get_cbp(BitWindow& bits) {
  return static_cast<unsigned>(vlc::Table<MP2DEC_CBP, 9>::Read(bits));
}

// The motion of a macroblock that says nothing about it: one vector, and in a field from that of the same parity.
void assume_plain_motion(const MP2DEC_CTX& ctx, MP2DEC_MB_INFO& mb) {
  mb.motion_type = ctx.is_frame() ? kFrameBased : kFieldBased;
  mb.motion_vertical_field_select[0][0] = mb.motion_vertical_field_select[0][1] = ctx.parity();
  // In a B picture the vectors stay, since a skipped macroblock there repeats the motion of the
  // one before.
  if (ctx.is_p()) mb.PMV[0][0] = mb.PMV[1][0] = {};
}

// Everything before the blocks. False: the slice can't go on.
[[gnu::always_inline]] inline bool MP2DEC_decode_mb_info(MP2DEC_CTX& ctx, BitWindow& bits, MP2DEC_MB_INFO& mb) {
  const int type = MP2DEC_get_mb_type(bits, ctx.picture_coding_type);
  if (type == vlc::kInvalid) return false;
  mb.macroblock_type = type;

  // Only then does the stream carry a motion type and a DCT type; otherwise both are by frame.
  const bool frame = ctx.is_frame(), has_modes = !frame || !ctx.frame_pred_frame_dct;
  int motion_type = frame ? kFrameBased : kFieldBased;
  if (has_modes && (type & (kForward | kBackward))) motion_type = static_cast<int>(bits.Read(2));
  mb.motion_type = motion_type;
  // Value 2 means frame motion in a frame picture but 16x8 in a field picture, so the structure
  // has to be asked first.
  mb.motion_vector_count = motion_type == (frame ? kFieldBased : k16x8) ? 2 : 1;
  mb.mv_format = frame && motion_type == kFrameBased;
  mb.mvscale = frame && motion_type != kFrameBased;
  mb.dmv = motion_type == kDualPrime;
  // The flag is read last and only if the rest holds. Reading it at any other time would shift
  // everything behind it.
  mb.dct_type = frame && has_modes && (type & (kIntra | kPattern)) && bits.Flag();
  if (type & kQuant) read_quantiser_scale(ctx, bits);

  if (type & kIntra) {
    if (ctx.concealment_motion_vectors) {
      if (!MP2DEC_motion_vectors(bits, 0, mb, ctx.f_code[0], false)) return false;
      bits.Skip(1);  // marker
    } else {
      // An intra macroblock without concealment vectors resets the vector predictions for those
      // that follow.
      for (auto& vectors : mb.PMV) vectors[0] = vectors[1] = {};
    }
    mb.coded_block_pattern = 63;
    return true;
  }

  if (type & kForward) {
    if (!MP2DEC_motion_vectors(bits, 0, mb, ctx.f_code[0], mb.dmv)) return false;
  } else if (ctx.is_p()) {
    assume_plain_motion(ctx, mb);
  }
  if ((type & kBackward) && !MP2DEC_motion_vectors(bits, 1, mb, ctx.f_code[1], false)) return false;
  bits.Refill();
  mb.coded_block_pattern = type & kPattern ? MP2DEC_get_cbp(bits) : 0;
  // DC prediction starts again at mid grey after a macroblock that isn't intra. Intra ones
  // returned above and keep the chain.
  std::ranges::fill(mb.dc_dct_pred, 0);
  return true;
}

[[gnu::always_inline]] inline std::array<uint8_t*, 6> block_corners(const MP2DEC_CTX& ctx, const Picture& picture,
                                                                    const MP2DEC_MB_INFO& mb) {
  const uint32_t* offset = picture.layouts[mb.dct_type].offset;
  uint8_t* const luma = ctx.cur_frame[0] + mb.y * picture.line + mb.x;
  // Half the lines at half the stride, hence a quarter.
  const size_t chroma = mb.y * picture.line / 4 + mb.x / 2;
  return {
      luma, luma + offset[1], luma + offset[2], luma + offset[3], ctx.cur_frame[1] + chroma, ctx.cur_frame[2] + chroma};
}

template <class Table>
[[gnu::always_inline]] inline void MP2DEC_intra_mb(MP2DEC_CTX& ctx, const Picture& picture, BitWindow& bits,
                                                   MP2DEC_MB_INFO& mb) {
#pragma GCC unroll 1
  for (int i = 0; i < 6; ++i) {
    // Blocks 0 to 3 give component 0, luma; 4 and 5 give 1 and 2, so each chroma plane has its own
    // DC prediction.
    MP2DEC_intra_block_vld<Table>(ctx, bits, std::max(i - 3, 0), mb.dc_dct_pred, ctx.block_buf + 64 * i);
  }
  ctx.simd_funcs.intra_idct(ctx.block_buf, block_corners(ctx, picture, mb).data(), picture.layouts[mb.dct_type].stride,
                            6);
}

[[gnu::always_inline]] inline void MP2DEC_inter_mb(MP2DEC_CTX& ctx, const Picture& picture, BitWindow& bits,
                                                   const MP2DEC_MB_INFO& mb) {
  // Comes first, because inter_idct adds the residue to what is there.
  MP2DEC_form_predictions(ctx, mb);
  const unsigned pattern = mb.coded_block_pattern;
  if (pattern == 0) return;

  const std::array<uint8_t*, 6> corners = block_corners(ctx, picture, mb);
  uint8_t* targets[6];
  uint32_t strides[6];
  int count = 0;
  for (int i = 0; i < 6; ++i) {  // without a branch: an uncoded block is overwritten by the next
    targets[count] = corners[i];
    strides[count] = picture.layouts[mb.dct_type].stride[i];
    // The highest of the six bits belongs to block 0. Pattern 33 = 100001 keeps corners 0 and 5 as
    // targets 0 and 1, with a count of 2.
    count += pattern >> (5 - i) & 1;
  }
#pragma GCC unroll 1
  for (int i = 0; i < count; ++i) MP2DEC_inter_block_vld(ctx, bits, ctx.block_buf + 64 * i);
  ctx.simd_funcs.inter_idct(ctx.block_buf, targets, strides, count);
}

// A row of macroblocks reads and writes too many lines at once for the processor to foresee. In memory the lines of a
// row follow each other, so each macroblock asks for its share of the row that comes.
[[gnu::always_inline]] inline void prefetch(const MP2DEC_CTX& ctx, const MP2DEC_MB_INFO& mb) {
  constexpr int kBytes = 16 * 16, kVectorReach = 8;
  const auto fetch = [&](const Planes& planes, int luma) __attribute__((always_inline)) {
    // Below the last row there is nothing to fetch.
    if (luma + kBytes + ctx.coded_width > ctx.coded_width * ctx.store_height) return;
    for (int i = 0; i < kBytes; i += 64) __builtin_prefetch(planes[0] + luma + i);
    __builtin_prefetch(planes[1] + luma / 4);
    __builtin_prefetch(planes[2] + luma / 4);
  };
  const int fields = ctx.is_frame() ? 1 : 2;
  for (int field = 0; field < fields; ++field) {
    // Each macroblock moves on by 16 * 16 = 256 bytes, so a row of them covers the 16 lines of the
    // next. At a width of 720, x = 32 and y = 0 give 11520 + 512 = 12032.
    const int share = ((mb.y + 16) * ctx.coded_width + 16 * mb.x) * fields + kBytes * field;
    fetch(ctx.cur_frame, share);
    if (ctx.is_p() || ctx.is_b()) fetch(ctx.fwd_ref_frame.planes, share + kVectorReach * ctx.coded_width);
    if (ctx.is_b()) fetch(ctx.bwd_ref_frame.planes, share + kVectorReach * ctx.coded_width);
  }
}

[[gnu::always_inline]] inline void move_on(const MP2DEC_CTX& ctx, MP2DEC_MB_INFO& mb) {
  // Works from the old position, so it must run before x and y change.
  prefetch(ctx, mb);
  mb.x += 16;
  if (mb.x < ctx.coded_width) return;
  mb.x = 0;
  mb.y += 16;
}

void skip_macroblocks(const MP2DEC_CTX& ctx, MP2DEC_MB_INFO& mb, int count) {
  std::ranges::fill(mb.dc_dct_pred, 0);
  // The macroblock type is left alone: in a B picture it still names the directions of the
  // macroblock before.
  assume_plain_motion(ctx, mb);
  for (; count > 0; --count) {
    MP2DEC_skip_mc(ctx, mb);
    move_on(ctx, mb);
  }
}

SliceEnd decode_slice(MP2DEC_CTX& ctx, const Picture& picture, const Unit& slice) {
  BitWindow bits(slice.payload);
  MP2DEC_slice_header(ctx, bits);
  const int column = MP2DEC_get_MBA_inc(bits) - 1;
  if (column < 0) return SliceEnd::kMoreToCome;
  // The slice code gives the row. With 45 macroblocks a row, the third slice code and an increment
  // of 1 give 2 * 45 + 0 = 90.
  int address = (slice.code - kFirstSlice) * ctx.mb_width + column;
  if (address >= ctx.mb_count) return SliceEnd::kPictureDone;

  MP2DEC_MB_INFO mb = {};
  mb.x = address % ctx.mb_width * 16;
  mb.y = address / ctx.mb_width * 16;
  // The rows above go out while they are still in the cache.
  MP2DEC_output_lines(ctx, ctx.is_frame() ? mb.y : 2 * mb.y);

  while (MP2DEC_decode_mb_info(ctx, bits, mb)) {
    if (!(mb.macroblock_type & kIntra)) {
      MP2DEC_inter_mb(ctx, picture, bits, mb);
    } else if (ctx.intra_vlc_format) {
      MP2DEC_intra_mb<TableOne>(ctx, picture, bits, mb);
    } else {
      MP2DEC_intra_mb<TableZero>(ctx, picture, bits, mb);
    }
    // Checked before another increment is read, so bits behind the last macroblock don't matter.
    if (++address == ctx.mb_count) return SliceEnd::kPictureDone;
    move_on(ctx, mb);

    const int skipped = MP2DEC_get_MBA_inc(bits) - 1;
    if (skipped < 0) break;
    if (skipped > 0) {
      // The limit keeps predictions inside the picture when the increment runs past its end.
      skip_macroblocks(ctx, mb, std::min(skipped, ctx.mb_count - address));
      address += skipped;
      if (address >= ctx.mb_count) return SliceEnd::kBeyondPicture;
    }
  }
  return SliceEnd::kMoreToCome;
}

}  // namespace

bool MP2DEC_decode_slices(MP2DEC_CTX& ctx) {
  const Picture picture = set_up_picture(ctx);
  SliceEnd end = SliceEnd::kMoreToCome;
  while (end == SliceEnd::kMoreToCome && ctx.bitstream.slice_follows()) {
    // slice_follows has just confirmed a unit, so the optional is dereferenced without a test.
    end = decode_slice(ctx, picture, *MP2DEC_next_start_code(ctx.bitstream));
  }
  return end != SliceEnd::kBeyondPicture;
}
