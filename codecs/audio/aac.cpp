// AAC, low complexity, in ADTS frames or behind an ADIF header.

#include <algorithm>
#include <cstring>
#include <new>

#include "codecs/audio/aac_filter_bank.h"
#include "codecs/audio/aac_syntax.h"
#include "codecs/audio/aac_tools.h"
#include "codecs/audio/audio_codecs.h"

namespace aac {

namespace {

// What VEK_AACDEC_GetMemSize asks for and VEK_AACDEC_Create insists on.
constexpr uint32_t kMemory = 20656;
constexpr uint32_t kAlignment = 128;
constexpr uint32_t kLowComplexity = 1;  // as profile
// In the order of the 4-bit rate index in the headers; the indices from 12 to 15 have no entry and
// are refused.
constexpr uint32_t kSampleRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000};
constexpr uint32_t kRates = std::size(kSampleRates);

// The values are the 3-bit ids in the stream, so the order matters.
enum ElementId : uint32_t { kSingle, kPair, kCoupling, kLowFrequency, kData, kProgram, kFill, kFinish };

// Keeps the state of one stream between calls. Decode settles the format on the first input, reads
// a header where one is due, and decodes one block in each call. With SetRawBlocks the caller
// supplies what a header would have said.
class Decoder {
 public:
  uint32_t Decode(std::span<const uint8_t> input, _AUDIO_DECODER_PROCESS_PARAM_STRU& frame) {
    if (format_ == kUnknown) {
      // Too little to tell the formats apart, so the format stays open for the next call.
      if (input.size() < 4) return kEnd;
      if (std::memcmp(input.data(), "ADIF", 4) == 0) {
        zelvo::BitReader in(input);
        const uint32_t result = raac_UnpackADIFHeader(in);
        if (result != kDone) return result;
        // The ADIF header comes once, and the first block follows it in the same input. Later
        // calls find format_ set and go straight to the block.
        return DecodeBlock(in, frame);
      }
      format_ = kAdts;
    }
    zelvo::BitReader in(input);
    // A header is due only when all blocks of the last frame are used up. After a header with
    // three blocks, the next two calls begin right at a block.
    if (format_ == kAdts && blocks_left_ == 0) {
      if (const uint32_t result = FindHeader(input, in); result != kDone) return result;
    }
    return DecodeBlock(in, frame);
  }

  const AacFrameInfo& LastFrame() const { return last_frame_; }
  // Takes note of a header that the caller reads himself.
  uint32_t ParseHeader(zelvo::BitReader& in);
  uint32_t SetRawBlocks(bool copy_last, uint32_t channels, uint32_t sample_rate, uint32_t profile);

 private:
  enum Format { kUnknown, kAdts, kAdif, kRawBlocks };

  uint32_t FindHeader(std::span<const uint8_t> input, zelvo::BitReader& in);
  uint32_t raac_UnpackADTSHeader(zelvo::BitReader& in, bool& is_header);
  uint32_t raac_UnpackADIFHeader(zelvo::BitReader& in);
  uint32_t DecodeBlock(zelvo::BitReader& in, _AUDIO_DECODER_PROCESS_PARAM_STRU& frame);
  // out: null only counts the channels.
  uint32_t ReadElements(zelvo::BitReader& in, uint8_t* out, uint32_t& channels);

  Format format_ = kUnknown;
  // Stays below kRates, since each place that sets it checks that first, so it can index
  // kSampleRates.
  uint32_t rate_index_ = 0;
  uint32_t channels_ = 0;  // 0: the header leaves it to the first frame
  // Blocks of the current ADTS frame still to come; at 0 the next call looks for a header.
  uint32_t blocks_left_ = 0;
  bool has_checksums_ = false;  // behind every block
  uint32_t noise_state_ = 0;
  AacFrameInfo last_frame_ = {};
  Element element_ = {};
  // One for each channel by its place in the output; what raac_IMDCT leaves here goes into the
  // next block.
  Overlap overlap_[kChannels] = {};
};
// The decoder is built in the caller's memory, so a state that outgrows kMemory must not compile.
static_assert(sizeof(Decoder) <= kMemory);

// --- Headers

// A pattern that begins like a header is passed over when it is none.
uint32_t Decoder::FindHeader(std::span<const uint8_t> input, zelvo::BitReader& in) {
  // Stays kEnd when no pattern turns up; otherwise it is the refusal of the last one.
  uint32_t result = kEnd;
  for (size_t at = 0; at + 1 < input.size(); ++at) {
    if (input[at] != 0xFF || input[at + 1] >> 4 != 15) continue;
    in = zelvo::BitReader(input);
    in.Skip(at * 8);
    bool is_header = true;
    result = raac_UnpackADTSHeader(in, is_header);
    // Goes on only past a pattern that proved to be no header. A real header that is refused, or
    // cut off by the end of the input, ends the search with its result.
    if (result == kDone || is_header) return result;
  }
  return result;
}

struct AdtsHeader {
  uint32_t profile;
  uint32_t rate_index;
  uint32_t channels;  // 0: the header leaves it to the first block
  uint32_t blocks;
  bool has_checksum;
  bool is_header = true;  // false: it only began like one
};

// Reads the 56 bits of the fixed part in one go and judges them afterwards.
uint32_t ReadAdtsHeader(zelvo::BitReader& in, AdtsHeader& header) {
  constexpr uint32_t kSync = 0xFFF, kShortest = 7;
  const bool is_synced = in.Read(12) == kSync;
  in.Skip(1);
  const uint32_t layer = in.Read(2);
  // The bit in the stream means the opposite: 0 says that there is a checksum.
  header.has_checksum = !in.Flag();
  header.profile = in.Read(2);
  header.rate_index = in.Read(4);
  in.Skip(1);
  header.channels = in.Read(3);
  in.Skip(4);
  const uint32_t length = in.Read(13);
  in.Skip(11);
  header.blocks = in.Read(2) + 1;
  // is_header is still true here, so FindHeader reports the end of the input and doesn't search
  // behind a header that is merely incomplete.
  if (!in.Ok()) return kEnd;
  header.is_header = is_synced && layer == 0 && header.rate_index < kRates && length >= kShortest;
  // Another profile is refused too, but is_header stays true, so the search ends there.
  if (!header.is_header || header.profile != kLowComplexity) return kAdtsRefused;
  // The places of the blocks, then the header's own checksum.
  if (header.has_checksum) in.Skip(16 * uint64_t{header.blocks});
  return kDone;
}

uint32_t Decoder::raac_UnpackADTSHeader(zelvo::BitReader& in, bool& is_header) {
  AdtsHeader header;
  const uint32_t read = ReadAdtsHeader(in, header);
  is_header = header.is_header;
  if (read != kDone) return read;
  const uint32_t channels = header.channels;
  // With a single block the checksum in the header is the only one, and nothing follows the block.
  has_checksums_ = header.has_checksum && header.blocks > 1;

  rate_index_ = header.rate_index;
  blocks_left_ = header.blocks;
  // A header with 0 leaves a count that is known from before as it is.
  if (channels) channels_ = channels;
  if (channels_ == 0 || channels_ > kChannels) {
    if (channels) return kDone;  // refused with the block
    // The first frame tells, in a trial that leaves the position where it is.
    zelvo::BitReader trial = in;
    uint32_t found = 0;
    // Without an output the elements are parsed but not filtered, so neither the overlap nor the
    // noise state moves on.
    if (const uint32_t result = ReadElements(trial, nullptr, found); result != kDone) return result;
    if (found == 0) return kNoChannels;
    channels_ = found;
  }
  return in.Ok() ? kDone : kEnd;
}

// Changes only last_frame_ and blocks_left_. What DecodeBlock works with, channels_ and
// rate_index_, is left to SetRawBlocks.
uint32_t Decoder::ParseHeader(zelvo::BitReader& in) {
  constexpr uint32_t kUnknownCount = 0xFFFFFFFF;
  // By the 3-bit channel code: 7 stands for eight channels, and 0 says nothing about the number.
  constexpr uint32_t kCount[] = {kUnknownCount, 1, 2, 3, 4, 5, 6, 8};
  AdtsHeader header;
  if (const uint32_t result = ReadAdtsHeader(in, header); result != kDone) return result;
  if (!in.Ok()) return kEnd;
  last_frame_ = {kCount[header.channels], kSampleRates[header.rate_index], header.profile};
  blocks_left_ = header.blocks;
  return kDone;
}

uint32_t Decoder::SetRawBlocks(bool copy_last, uint32_t channels, uint32_t sample_rate, uint32_t profile) {
  constexpr uint32_t kBadRate = 0x81000004, kBadParameters = 0x81000016;
  if (copy_last) {
    last_frame_.channels = channels_;
    last_frame_.sample_rate = kSampleRates[rate_index_];
  } else {
    // Looked up before anything is changed, so an unknown rate leaves the decoder as it was. The
    // channels aren't checked here; DecodeBlock refuses 0 or too many.
    const auto rate = std::find(std::begin(kSampleRates), std::end(kSampleRates), sample_rate);
    if (rate == std::end(kSampleRates)) return kBadRate;
    rate_index_ = static_cast<uint32_t>(rate - kSampleRates);
    channels_ = channels;
    last_frame_ = {channels, sample_rate, profile};
  }
  // With copy_last the profile is that of the last header or block, so it is refused before there
  // was one. The format changes only when all went well.
  if (last_frame_.profile != kLowComplexity) return kBadParameters;
  format_ = kRawBlocks;
  return kDone;
}

struct ProgramConfig {
  uint32_t profile;
  uint32_t rate_index;
  uint32_t channels;
  bool has_coupling;
};

ProgramConfig raac_DecodeProgramConfigElement(zelvo::BitReader& in) {
  ProgramConfig config{};
  in.Skip(4);
  config.profile = in.Read(2);
  config.rate_index = in.Read(4);
  // The braces make sure that the three counts are read from left to right.
  const uint32_t elements[] = {in.Read(4), in.Read(4), in.Read(4)};  // in front, beside and behind
  const uint32_t low_frequency = in.Read(2), data = in.Read(3), coupling = in.Read(4);
  if (in.Flag()) in.Skip(4);
  if (in.Flag()) in.Skip(4);
  if (in.Flag()) in.Skip(3);
  for (const uint32_t count : elements) {
    for (uint32_t i = 0; i < count; ++i) {
      // A pair counts twice. One single and one pair in front, one pair behind and one
      // low-frequency channel give 3 + 2 + 1 = 6.
      config.channels += in.Flag() ? 2 : 1;
      in.Skip(4);
    }
  }
  config.channels += low_frequency;
  config.has_coupling = coupling > 0;
  // Passes over the tags: 4 bits for each low-frequency and data element, 5 for each coupling
  // element.
  in.Skip(4 * uint64_t{low_frequency + data} + 5 * uint64_t{coupling});
  in.Align();
  // A comment ends the element, with its length in bytes in front.
  in.Skip(8 * uint64_t{in.Read(8)});
  return config;
}

uint32_t Decoder::raac_UnpackADIFHeader(zelvo::BitReader& in) {
  // The letters ADIF, which Decode has compared already.
  in.Skip(32);
  if (in.Flag()) in.Skip(72);
  in.Skip(2);
  const bool is_variable = in.Flag();
  in.Skip(23);
  const uint32_t elements = in.Read(4) + 1;
  uint32_t channels = 0;
  uint32_t rate_index = 0;
  for (uint32_t i = 0; i < elements; ++i) {
    // Only a stream of constant rate has this field in front of each program.
    if (!is_variable) in.Skip(20);
    const ProgramConfig config = raac_DecodeProgramConfigElement(in);
    if (i == 0) rate_index = config.rate_index;
    // All programs go into one output, so they must share one rate, and their channels add up.
    if (config.profile != kLowComplexity || config.has_coupling || config.rate_index != rate_index ||
        rate_index >= kRates) {
      return kAdifRefused;
    }
    channels += config.channels;
  }
  in.Align();
  if (!in.Ok()) return kEnd;
  // Nothing is stored before the whole header has been read, so a failed attempt leaves the format
  // open.
  format_ = kAdif;
  rate_index_ = rate_index;
  channels_ = channels;
  return kDone;
}

// --- Raw data blocks

uint32_t Decoder::ReadElements(zelvo::BitReader& in, uint8_t* out, uint32_t& channels) {
  // Goes from element to element up to the finishing one; input that ends earlier gives kEnd.
  // channels counts what was found, which may differ from channels_.
  channels = 0;
  while (in.Ok()) {
    const uint32_t id = in.Read(3);
    uint32_t count = 1;
    switch (id) {
      case kFinish:
        return in.Ok() ? kDone : kEnd;
      case kCoupling:
        return kInconsistent;
      case kData: {
        in.Skip(4);
        const bool aligned = in.Flag();
        uint32_t bytes = in.Read(8);
        // 255 announces a second byte to be added: 255 and 10 are 265 bytes.
        if (bytes == 255) bytes += in.Read(8);
        if (aligned) in.Align();
        in.Skip(8 * uint64_t{bytes});
        continue;
      }
      case kProgram:
        raac_DecodeProgramConfigElement(in);
        continue;
      case kFill: {
        uint32_t bytes = in.Read(4);
        // 15 announces another byte, and the sum is one less: 15 and 20 are 34 bytes.
        if (bytes == 15) bytes += in.Read(8) - 1;
        in.Skip(8 * uint64_t{bytes});
        continue;
      }
      case kPair:
        count = 2;
        break;
      default:
        break;
    }
    in.Skip(4);
    // element_ is used again for each element, so a single channel must not inherit the stereo
    // flags of a pair before it.
    element_.is_pair = element_.common_window = false;
    element_.ms_present = 0;
    if (id == kPair) {
      if (const uint32_t result = ReadPair(in, rate_index_, element_); result != kDone) return result;
    }
    // Keeps the index into overlap_ in range for both channels of a pair.
    if (channels + count > kChannels) return kChannelCount;
    // Both channels are read before any of them is processed, since the stereo step works on the
    // whole element.
    for (uint32_t i = 0; i < count; ++i) {
      const uint32_t result = raac_DecodeNoiselessData(in, rate_index_, element_, static_cast<int>(i));
      if (result != kDone) return result;
    }
    if (out) {
      raac_StereoProcess(rate_index_, element_);
      for (uint32_t i = 0; i < count; ++i) {
        raac_PNS(rate_index_, element_, static_cast<int>(i), noise_state_);
        raac_TNSFilter(rate_index_, element_.channel[i]);
        const uint32_t to = channels + i;
        int16_t samples[kFrame];
        // A channel beyond those of the header still goes through its overlap, but gets no samples
        // and isn't written, as the output has no room for it.
        raac_IMDCT(element_.channel[i], overlap_[to], to < channels_ ? samples : nullptr, 1);
        for (uint32_t n = 0; to < channels_ && n < kFrame; ++n) {
          // Channels are interleaved, two bytes a sample with the low one first: in stereo, sample
          // 1 of channel 1 starts at byte 2 * (1 * 2 + 1) = 6.
          uint8_t* sample = out + 2 * (size_t{n} * channels_ + to);
          sample[0] = static_cast<uint8_t>(samples[n]);
          sample[1] = static_cast<uint8_t>(samples[n] >> 8);
        }
      }
    }
    channels += count;
  }
  return kEnd;
}

uint32_t Decoder::DecodeBlock(zelvo::BitReader& in, _AUDIO_DECODER_PROCESS_PARAM_STRU& frame) {
  // Counted before decoding, so a broken block is used up as well and can't hold up the blocks or
  // headers after it.
  if (blocks_left_) --blocks_left_;
  last_frame_ = {channels_, kSampleRates[rate_index_], kLowComplexity};
  if (channels_ == 0 || channels_ > kChannels) return kChannelCount;
  const uint32_t length = channels_ * kFrame * 2;
  // The caller's buffer has to hold length bytes, two for each sample of each channel.
  std::fill_n(frame.output, length, uint8_t{0});  // for channels that the block doesn't have
  uint32_t found = 0;
  if (const uint32_t result = ReadElements(in, frame.output, found); result != kDone) return result;
  in.Align();
  // The checksum is passed over, not compared.
  if (format_ == kAdts && has_checksums_) in.Skip(16);
  if (!in.Ok()) return kEnd;
  // Counted from the start of the input, so bytes skipped in front of a header, and the header
  // itself, are included.
  frame.consumed = static_cast<uint32_t>(in.Position() / 8);
  frame.output_length = length;
  frame.channels = channels_;
  frame.sample_rate = kSampleRates[rate_index_];
  frame.profile = kLowComplexity;
  return kDone;
}

}  // namespace

}  // namespace aac

uint32_t VEK_AACDEC_GetMemSize(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, _AUDIO_DECODER_MEM_TAB_STRU* memory) {
  if (!create || !memory) return kAudioNull;
  *memory = {nullptr, aac::kMemory, aac::kAlignment, {}};
  return kAudioOk;
}

// Builds the decoder in the memory that VEK_AACDEC_GetMemSize described. It stays the caller's and
// has to outlast the decoder.
uint32_t VEK_AACDEC_Create(const _AUDIO_DECODER_CREATE_PARAM_STRU* create, const _AUDIO_DECODER_MEM_TAB_STRU* memory,
                           void** decoder) {
  if (!create || !memory || !decoder) return kAudioNull;
  if (!memory->memory || memory->size < aac::kMemory) return aac::kNoMemory;
  *decoder = new (memory->memory) aac::Decoder;
  return kAudioOk;
}

uint32_t VEK_AACDEC_Decode(void* decoder, _AUDIO_DECODER_PROCESS_PARAM_STRU* frame) {
  if (!decoder || !frame) return aac::kNoHandle;
  // Cleared first, so a call that fails reports nothing consumed and nothing written.
  frame->consumed = frame->output_length = 0;
  if (!frame->input || !frame->output) return aac::kEnd;
  return static_cast<aac::Decoder*>(decoder)->Decode({frame->input, frame->input_length}, *frame);
}

// Gives the place of the first 12 set bits that start on a byte, or -1: for 00 FF F1 it is 1. The
// rest of the header isn't looked at.
int32_t AACFindSyncWord(const uint8_t* data, int32_t length) {
  if (!data) return static_cast<int32_t>(kAudioNull);
  for (int32_t at = 0; at + 1 < length; ++at) {
    if (data[at] == 0xFF && data[at + 1] >> 4 == 15) return at;
  }
  return -1;
}

void AACGetLastFrameInfo(const void* decoder, AacFrameInfo* info) {
  *info = decoder ? static_cast<const aac::Decoder*>(decoder)->LastFrame() : AacFrameInfo{};
}

// Reads a header at a bit position and moves the caller's three values behind it, but only on
// success. A header of 7 bytes in 80 bits moves data by 7 and leaves 24 bits.
uint32_t ParseADTSHeader(void* decoder, const uint8_t** data, int32_t* bit_offset, int32_t* bits_available) {
  if (!decoder) return aac::kNoHandle;
  if (!data || !*data || !bit_offset || !bits_available || *bit_offset < 0 || *bit_offset > 7 || *bits_available < 0) {
    return aac::kEnd;
  }
  const auto offset = static_cast<uint64_t>(*bit_offset);
  const uint64_t end = offset + static_cast<uint64_t>(*bits_available);
  // The reader gets whole bytes: offset 3 with 58 bits ends at bit 61 and takes 8 bytes. It could
  // thus run up to 7 bits past the end, which the look at the position below catches.
  zelvo::BitReader in(*data, (end + 7) / 8);
  in.Skip(offset);
  if (const uint32_t result = static_cast<aac::Decoder*>(decoder)->ParseHeader(in); result != aac::kDone) return result;
  in.Align();
  if (in.Position() > end) return aac::kEnd;
  *data += in.Position() / 8;
  *bit_offset = 0;
  *bits_available = static_cast<int32_t>(end - in.Position());
  return aac::kDone;
}

uint32_t raac_SetRawBlockParams(void* decoder, int32_t copy_last, int32_t channels, int32_t sample_rate,
                                int32_t profile) {
  if (!decoder) return aac::kNoHandle;
  // A negative number of channels becomes a huge one here, which DecodeBlock refuses.
  return static_cast<aac::Decoder*>(decoder)->SetRawBlocks(copy_last != 0, static_cast<uint32_t>(channels),
                                                           static_cast<uint32_t>(sample_rate),
                                                           static_cast<uint32_t>(profile));
}
