/*
 * Reads a macroblock's motion data from the variable-length codes of a slice. PartitionReader gets
 * reference indices, vector differences and sub-macroblock types through CavlcMotion, which works
 * on its own copy of the bit reader. Its destructor puts the copy back, after a failure too, so
 * ctx->bits.reader is out of date while coder lives.
 */
#include "codecs/avc/avc_partition.h"

namespace {

constexpr uint16_t AVCDEC_SUB_MB_CAVLD[17] = {
    // P: 8x8, 8x4, 4x8, 4x4
    0x1000, 0x1001, 0x1002, 0x1003,
    // B: direct; list 0, list 1 and both 8x8; list 0 8x4, 4x8; list 1; both; list 0, list 1 and both 4x4
    0x0800, 0x1000, 0x4000, 0x5000, 0x1001, 0x1002, 0x4001, 0x4002, 0x5001, 0x5002, 0x1003, 0x4003, 0x5003};

class CavlcMotion {
 public:
  explicit CavlcMotion(AVCDEC_CONTEXT* ctx) : ctx_(ctx), reader_(ctx->bits.reader) {}
  ~CavlcMotion() { ctx_->bits.reader = reader_; }
  CavlcMotion(const CavlcMotion&) = delete;
  CavlcMotion& operator=(const CavlcMotion&) = delete;

  int Index(int list, int) {
    // With two references the index is a single inverted bit: a 1 means index 0.
    return ctx_->num_ref_idx[list] == 2 ? 1 - static_cast<int>(reader_.Read(1)) : static_cast<int>(reader_.ReadUe());
  }
  template <int WIDTH, int HEIGHT>
  AVCDEC_MV Difference(int, int) {
    const auto x = static_cast<int16_t>(reader_.ReadSe());
    return {x, static_cast<int16_t>(reader_.ReadSe())};
  }
  int SubType() {
    const uint32_t type = reader_.ReadUe();
    // P types take entries 0 to 3, B types 4 to 16: B type 12 gives 0x5003.
    if (ctx_->num_lists == 1) return type < 4 ? AVCDEC_SUB_MB_CAVLD[type] : -1;
    return type < 13 ? AVCDEC_SUB_MB_CAVLD[4 + type] : -1;
  }
  void Direct(unsigned) {}

 private:
  AVCDEC_CONTEXT* ctx_;
  zelvo::BitReader reader_;
};

}  // namespace

int32_t AVCDEC_cavld_motion_vec(AVCDEC_CONTEXT* ctx) {
  CavlcMotion coder(ctx);
  if (!PartitionReader<CavlcMotion>(ctx, coder).Read()) return 0;
  AVCDEC_save_border_mv(ctx);
  return 1;
}
