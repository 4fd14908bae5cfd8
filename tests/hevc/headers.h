/*
 * Writes H.265 parameter sets and slices bit by bit, so that a test can set one syntax element and
 * leave the others ordinary. The elements are looked up by name in a map of values; an unnamed one
 * takes the default given where it is written. All methods append to one bit buffer, which
 * Finish() turns into a NAL unit and clears, so NALs are built one after another. A slice reads
 * the same values as the sets, which keeps its layout in step with them.
 */
#pragma once

#include <map>
#include <string>

#include "tests/analysis/BitString.h"
#include "tests/hevc/hevc_player.h"

// Small streams by hand, whose syntax elements have ordinary values unless a case names others.

namespace hevc_player {

using Values = std::map<std::string, int64_t>;

class Headers {
 public:
  explicit Headers(Values values = {}) : values_(std::move(values)) {}

  Nal Vps() {
    U("vps_id", 4), U("vps_reserved", 2, 3), U("", 6);
    const int64_t layers = U("vps_sub_layers", 3);
    U("", 17, 0x1FFFF), ProfileAndLevel(layers);
    U("", 1), Ue("vps_buffering", 2), Ue("vps_reorder"), Ue("");
    return Finish(kVps);
  }

  Nal Sps() {
    U("sps_vps_id", 4);
    const int64_t layers = U("sub_layers", 3);
    U("", 1), ProfileAndLevel(layers);
    Ue("sps_id"), Ue("chroma_format", 1), Ue("width", 48), Ue("height", 32);
    if (Has("crop_right")) Ue("crop_left"), Ue("crop_right"), Ue("crop_top"), Ue("crop_bottom");
    // The inner call runs first and writes the luma depth, whose value becomes the default for
    // chroma: depth 2 alone gives 2 and 2.
    Ue("chroma_depth", Ue("depth")), Ue("poc_bits");
    U("", 1), Ue("buffering", 2), Ue("reorder"), Ue("");
    Ue("min_cb"), Ue("more_cb", 1), Ue("min_tb"), Ue("more_tb", 2), Ue("tree_depth"), Ue("");
    if (Has("matrix_delta")) {
      U("", 1, 1), U("", 1), Ue("matrix_delta");
      for (int i = 1; i < 20; ++i) U("", 1), Ue("");
    }
    U("", 2);
    if (Has("pcm_chroma_depth")) U("", 4, 7), U("pcm_chroma_depth", 4), Ue(""), Ue("more_pcm"), U("", 1);
    // The flag has a width of i > 0, so the first set has no such bit and each later one has a
    // zero.
    for (int64_t i = 0, count = Ue("listed_sets"); i < count; ++i) U("", i > 0), ShortTermSet("listed_size", 1);
    if (Has("listed_long"))
      for (int64_t i = Ue("listed_long"); i > 0; --i) U("", 4), U("", 1, 1);
    U("", 2, 2), U("vui", 1), U("", 1);
    return Finish(kSps);
  }

  Nal Pps() {
    Ue("pps_id"), Ue("pps_sps_id"), U("", 2), U("extra_bits", 3), U("", 2), Ue("default_refs"), Ue(""), Se("init_qp");
    U("", 2);
    if (Has("qp_depth")) Ue("qp_depth");
    Se("cb_offset"), Se(""), U("", 1, 1), U("", 1, 1), U("", 2);
    const bool tiles = Has("tile_columns");
    U("wavefronts", 1);
    if (tiles) {
      Ue("tile_columns"), Ue("");
      // Columns are uniform unless a width is named; only then is the width written.
      if (!U("", 1, !Named("column_width"))) Ue("column_width");
      U("", 1);
    }
    U("", 1), U("", 3, 6), Se("beta"), Se(""), U("", 1), U("", 1, 1), Ue("merge_level"), U("", 1, 1), U("", 1);
    return Finish(kPps);
  }

  // A whole picture that refers to those before it. Its data is noise, which decodes like any other.
  Nal Slice(int type, int64_t poc) {
    const bool idr = type == kIdr;
    // In an IDR picture these elements lose their names and take defaults, so a test value strikes
    // the second picture and leaves the key frame whole.
    const auto later = [&](const char* name) { return idr ? "" : name; };
    U("", 1, 1), U("", type >= kBla), Ue(later("slice_pps_id"), Value("pps_id")), U("", Value("extra_bits"));
    const bool intra = Ue(later("slice_type"), idr ? 2 : 1) == 2;
    if (!idr) {
      U("poc", 4, poc % 16);
      int64_t total = 1;
      if (Has("set_index")) {
        U("set_index", 2);
      } else {
        U("", Value("listed_sets") > 0), total = ShortTermSet("set_size", 1);
      }
      if (Named("listed_long")) {
        if (Value("listed_long") > 0 && Ue("", Named("long_index"))) {
          Ue(""), U("long_index", 2), U("", 1), ++total;
        } else {
          // The upper bound keeps a huge count from writing entries for ages: 0xFFFFFFFE is
          // written as the count, but the loop ends at once.
          for (int64_t i = Ue("unused_long"); i > 0 && i < 40; --i) U("", 4, 9), U("", 2);
        }
      }
      U("", 1, 1);
      if (!intra) InterFields(total);
    }
    Se(later("qp_delta")), Se(later("slice_cb_offset")), Se("");
    if (Has("slice_tc")) U("", 1), Se(""), Se("slice_tc");
    if ((Named("tile_columns") || Value("wavefronts")) && Ue("entry_points") > 0) {
      const int64_t length = Ue("offset_len", 31) + 1;
      // Written in two parts because a bad offset_len of 32 asks for 33 bits, more than one 32-bit
      // value holds.
      for (int64_t i = Value("entry_points"); i > 0; --i) U("", 1, 1), U("", length - 1, -1);
    }
    for (int64_t i = Ue("extension"); i > 0 && i < 300; --i) U("", 8);
    Nal nal = Finish(type);
    nal.push_back(static_cast<uint8_t>(Value("first_byte", 1)));
    // The bytes run from 1 to 251 and are never zero, so this data, added after Finish(), needs no
    // escaping.
    for (unsigned i = 1; i < 4000; ++i) nal.push_back(static_cast<uint8_t>(i * i % 251 + 1));
    return nal;
  }

  AccessUnit KeyFrame() { return {{Vps(), Sps(), Pps(), Slice(kIdr, 0)}}; }

 private:
  bool Named(const char* name) const { return values_.contains(name); }
  int64_t Value(const char* name, int64_t usual = 0) const { return Named(name) ? values_.at(name) : usual; }

  int64_t U(const char* name, int64_t count, int64_t usual = 0) {
    bits_.Put(static_cast<uint32_t>(Value(name, usual)), static_cast<unsigned>(count));
    return Value(name, usual);
  }
  int64_t Ue(const char* name, int64_t usual = 0) {
    bits_.Ue(static_cast<uint32_t>(Value(name, usual)));
    return Value(name, usual);
  }
  // Maps signed to unsigned as the standard does: 3 becomes 5, -3 becomes 6, 0 stays 0.
  void Se(const char* name) { Ue("", Value(name) > 0 ? 2 * Value(name) - 1 : -2 * Value(name)); }
  // The flag that announces an element.
  bool Has(const char* name) { return U("", 1, Named(name)); }

  void ProfileAndLevel(int64_t layers) {
    U("", 32, 0x01600000), U("", 32), U("", 32, Value("level", 120));
    if (layers) U("", 16);
  }

  // One picture is used, the others are only kept.
  int64_t ShortTermSet(const char* size, int64_t usual) {
    const int64_t count = Ue(size, usual);
    const int64_t ahead = Ue("set_ahead");
    // A distance is stored less one: 0 means the picture just before, 2 the one three back.
    for (int64_t i = 0; i < count + ahead; ++i) Ue(i == 0 ? "distance" : ""), U("", 1, i == 0);
    return count > 0;
  }

  void InterFields(int64_t total) {
    const int64_t refs = 1 + (Has("refs") ? Ue("refs") : Value("default_refs"));
    U("", total > 1);
    if (refs > 1) Ue("collocated");
    Ue("denominator"), Se("chroma_denominator");
    // Luma flags come first, then chroma, with only entry 0 set in each: two references give 1, 0,
    // 1, 0.
    for (int64_t i = 0; i < 2 * std::min<int64_t>(refs, 20); ++i) U("", 1, i % refs == 0);
    Se("weight"), Se("offset"), Se(""), Se("chroma_offset"), Se(""), Se("");
    Ue("fewer_merge");
  }

  Nal Finish(int type) {
    Nal nal = {{static_cast<uint8_t>(type << 1), 1}};
    for (const uint8_t byte : bits_.Put(1, 1).Align().Data()) {
      // Escapes the payload: 00 00 01 becomes 00 00 03 01, so no start code appears inside. The
      // two header bytes make looking back by two valid from the start.
      if (byte <= 3 && nal.back() == 0 && nal.end()[-2] == 0) nal.push_back(3);
      nal.push_back(byte);
    }
    bits_ = {};
    return nal;
  }

  Values values_;
  BitString bits_;
};

}  // namespace hevc_player
