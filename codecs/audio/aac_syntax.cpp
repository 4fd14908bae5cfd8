// individual_channel_stream and what stands before it, as in ISO/IEC 14496-3.

#include "codecs/audio/aac_syntax.h"

#include <algorithm>
#include <utility>

namespace aac {

namespace {

// Has 12 entries, so rate_index must lie between 0 and 11.
constexpr uint8_t kPredictedBands[] = {33, 33, 38, 40, 40, 40, 41, 41, 37, 37, 37, 34};

// Every later reader takes its sizes from here. The final check keeps max_sfb within the band
// table, and 4 bits for short windows mean at most 8 * 15 = 120 bands, the size of Channel's
// arrays.
uint32_t raac_DecodeICSInfo(zelvo::BitReader& in, uint32_t rate_index, IcsInfo& ics) {
  ics = {};
  in.Skip(1);
  ics.sequence = static_cast<uint8_t>(in.Read(2));
  ics.shape = static_cast<uint8_t>(in.Read(1));
  ics.groups = ics.group_length[0] = 1;
  if (ics.IsShort()) {
    ics.max_sfb = static_cast<uint8_t>(in.Read(4));
    for (int i = 1; i < kWindows; ++i) {
      // Window 0 opens the first group, so seven flags follow. 1, 1, 0, 1, 1, 1, 0 makes groups of
      // 3, 4 and 1 windows.
      const bool joins = in.Flag();
      if (!joins) ++ics.groups;
      ++ics.group_length[ics.groups - 1];
    }
  } else {
    ics.max_sfb = static_cast<uint8_t>(in.Read(6));
    if (in.Flag()) {  // prediction, which this profile doesn't use
      if (in.Flag()) in.Skip(5);
      in.Skip(std::min(ics.max_sfb, kPredictedBands[rate_index]));
    }
  }
  return ics.max_sfb <= ics.Bands(rate_index).count ? kDone : kInconsistent;
}

uint32_t ReadSections(zelvo::BitReader& in, Channel& channel) {
  const IcsInfo& ics = channel.ics;
  const unsigned bits = ics.IsShort() ? 3 : 5;
  const uint32_t more = (1u << bits) - 1;
  uint8_t* out = channel.codebook;
  for (uint32_t group = 0; group < ics.groups; ++group) {
    for (uint32_t band = 0; band < ics.max_sfb;) {
      const auto codebook = static_cast<uint8_t>(in.Read(4));
      uint32_t length = 0, part;
      do {
        // A part with all bits set means that another follows: for short windows 7 and then 2 make
        // a length of 9. The loop also ends once the length exceeds max_sfb.
        part = in.Read(bits);
        length += part;
      } while (part == more && length <= ics.max_sfb);
      // Checked before the fill, so that no section leaves its group. An empty section doesn't
      // move band on, hence the test for remaining input, without which the loop might not end.
      if (length > ics.max_sfb - band || (length == 0 && in.Left() == 0)) return kInconsistent;
      out = std::fill_n(out, length, codebook);
      band += length;
    }
  }
  return kDone;
}

// Scales, noise levels and intensity positions are three separate running sums, each continued
// from the last band of its own kind. Bands with kZero or kReserved take no bits and get 0.
void ReadScaleFactors(zelvo::BitReader& in, int global_gain, Channel& channel) {
  int scale = global_gain;
  int noise = global_gain - 346;
  int intensity = 0;
  bool first_noise = true;
  auto difference = [&] { return raac_DecodeHuffmanScalar(in, aac_codebooks[0]); };
  for (int i = 0; i < channel.ics.groups * channel.ics.max_sfb; ++i) {
    int value = 0;
    switch (channel.codebook[i]) {
      case kZero:
      case kReserved:
        break;
      case kNoise:
        // Only the first noise band has a plain 9-bit number: with a global gain of 200 and 300
        // read, the level is 200 - 346 + 300 = 154. Later ones have Huffman-coded differences.
        noise += std::exchange(first_noise, false) ? static_cast<int>(in.Read(9)) : difference();
        value = noise;
        break;
      case kIntensity:
      case kInPhase:
        value = intensity += difference();
        break;
      default:
        value = scale += difference();
    }
    channel.scale[i] = static_cast<int16_t>(value);
  }
}

// A count of 0 means no pulses, and the 2 bits plus 1 give 1 to 4, which fits the arrays.
// Positions depend on the band table and are checked in ApplyPulse.
void ReadPulse(zelvo::BitReader& in, Pulse& pulse) {
  pulse = {};
  if (!in.Flag()) return;
  pulse.count = static_cast<uint8_t>(in.Read(2) + 1);
  pulse.start_sfb = static_cast<uint8_t>(in.Read(6));
  for (int i = 0; i < pulse.count; ++i) {
    pulse.offset[i] = static_cast<uint8_t>(in.Read(5));
    pulse.amplitude[i] = static_cast<uint8_t>(in.Read(4));
  }
}

void ReadTns(zelvo::BitReader& in, bool is_short, Tns& tns) {
  tns = {};
  tns.present = in.Flag();
  if (!tns.present) return;
  // Filters and coefficients are packed across windows without gaps, so a reader has to walk them
  // in the same order. At most 3 * 31 = 93 coefficients come from a long window and 8 * 7 = 56
  // from short ones, within the 96 places.
  TnsFilter* filter = tns.filter;
  uint8_t stored = 0;
  for (int window = 0; window < (is_short ? kWindows : 1); ++window) {
    tns.filters[window] = static_cast<uint8_t>(in.Read(is_short ? 1 : 2));
    if (tns.filters[window]) tns.resolution[window] = static_cast<uint8_t>(in.Read(1) + 3);
    for (int i = 0; i < tns.filters[window]; ++i, ++filter) {
      filter->length = static_cast<uint8_t>(in.Read(is_short ? 4 : 6));
      filter->order = static_cast<uint8_t>(in.Read(is_short ? 3 : 5));
      filter->first = stored;
      if (!filter->order) continue;
      filter->downward = static_cast<uint8_t>(in.Read(1));
      const unsigned bits = tns.resolution[window] - in.Read(1);
      for (int k = 0; k < filter->order; ++k) {
        const auto value = static_cast<int>(in.Read(bits));
        // Two's complement of the given width: 6 in 3 bits has its top bit set and becomes 6 - 8 =
        // -2.
        tns.coefficients[stored++] = static_cast<int8_t>(value >> (bits - 1) ? value - (1 << bits) : value);
      }
    }
  }
}

// Gain control belongs to another profile.
void SkipGainControl(zelvo::BitReader& in, uint8_t sequence) {
  struct Widths {
    uint8_t windows, first, others;
  };
  // Indexed by the window sequence; the widths are added to 4 fixed bits. For kLongStart an
  // adjustment takes 8 bits in the first window and 6 in the second.
  constexpr Widths kWidths[] = {{1, 5, 5}, {2, 4, 2}, {8, 2, 2}, {2, 4, 5}};
  const Widths& widths = kWidths[sequence];
  for (uint32_t bands = in.Read(2); bands > 0; --bands) {
    for (uint32_t window = 0; window < widths.windows; ++window) {
      for (uint32_t left = in.Read(3); left > 0; --left) in.Skip(4u + (window ? widths.others : widths.first));
    }
  }
}

}  // namespace

// Has to run before raac_DecodeNoiselessData, which skips the ICS info of both channels when
// common_window is set and relies on the copy made here.
uint32_t ReadPair(zelvo::BitReader& in, uint32_t rate_index, Element& element) {
  element.is_pair = true;
  element.common_window = in.Flag();
  element.ms_present = 0;
  if (!element.common_window) return kDone;
  IcsInfo& ics = element.channel[0].ics;
  if (const uint32_t result = raac_DecodeICSInfo(in, rate_index, ics); result != kDone) return result;
  element.channel[1].ics = ics;
  element.ms_present = static_cast<uint8_t>(in.Read(2));
  std::ranges::fill(element.ms_mask, uint8_t{0});
  if (element.ms_present != 1) return kDone;
  for (uint32_t i = 0; i < uint32_t{ics.groups} * ics.max_sfb; ++i) {
    // Lowest bit first, as HasMs expects: band 10 is bit 2 of byte 1. Even 120 bands fit the 16
    // bytes.
    element.ms_mask[i / 8] |= static_cast<uint8_t>(in.Read(1) << i % 8);
  }
  return kDone;
}

// The order is that of the stream, and later steps use earlier results: sections decide which
// scale factors and coefficients are present, and the pulses are applied at the end of
// DecodeSpectrum.
uint32_t raac_DecodeNoiselessData(zelvo::BitReader& in, uint32_t rate_index, Element& element, int number) {
  Channel& channel = element.channel[number];
  const auto global_gain = static_cast<int>(in.Read(8));
  if (!element.common_window) {
    if (const uint32_t result = raac_DecodeICSInfo(in, rate_index, channel.ics); result != kDone) return result;
  }
  if (const uint32_t result = ReadSections(in, channel); result != kDone) return result;
  ReadScaleFactors(in, global_gain, channel);
  ReadPulse(in, channel.pulse);
  ReadTns(in, channel.ics.IsShort(), channel.tns);
  if (in.Flag()) SkipGainControl(in, channel.ics.sequence);
  if (const uint32_t result = DecodeSpectrum(in, rate_index, channel); result != kDone) return result;
  // The input's state is tested once, after all reads, so a contradiction found earlier is
  // reported as kInconsistent even if the input has run out.
  if (!in.Ok()) return kEnd;
  raac_Dequantize(rate_index, channel);
  return kDone;
}

}  // namespace aac
