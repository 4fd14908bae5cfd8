#pragma once

#include <cstdint>
#include <span>

#include "ZelvoFile.h"
#include "common/InputFile.h"

// What the probes have found so far. A probe that declines may leave values behind, which the format that is
// recognised in the end completes: the codecs of a media header in front of other data, above all.
struct Inspection {
  MULTIMEDIA_INFO basic = {};
  MULTIMEDIA_INFO_V10 extended = {};
  bool wants_extended = false;  // some formats and checks are for that record only

  void SetVideo(uint32_t codec) {
    basic.video_codec = static_cast<uint16_t>(codec);
    extended.video_count = 1;
    extended.video[0].codec = codec;
  }
  void SetAudio(uint32_t codec) {
    basic.audio_codec = static_cast<uint16_t>(codec);
    extended.audio_count = 1;
    extended.audio[0].codec = basic.audio_codec;
  }
  void SetAudioFormat(uint32_t channels, uint32_t bits_per_sample, uint32_t sample_rate, uint32_t bit_rate) {
    extended.audio[0].channels = basic.channels = static_cast<uint8_t>(channels);
    extended.audio[0].bits_per_sample = basic.bits_per_sample = static_cast<uint8_t>(bits_per_sample);
    extended.audio[0].sample_rate = basic.sample_rate = sample_rate;
    extended.audio[0].bit_rate = basic.bit_rate = bit_rate;
  }
};

constexpr uint32_t kMakersOwn = 1;       // as producer
constexpr uint32_t kMarkedByTables = 3;  // a transport stream without the company's mark

// Each tells whether it recognised its format.
using Bytes = std::span<const uint8_t>;
bool ParseStreamAsVEKSystem(Bytes data, Inspection& found);
bool ParseProgramStream(Bytes data, Inspection& found);
bool ParseTransportStream(Bytes data, Inspection& found);
bool ParseStreamAsAVISystem(Bytes data, Inspection& found);
bool ParseStreamAsRTPSystem(Bytes data, Inspection& found);
bool ParseStreamAsMP4System(Bytes data, Inspection& found);
bool ParseFileAsTransportStream(const zelvo::InputFile& file, std::span<uint8_t> work, Inspection& found);
bool ParseFileAsMPEG4(const zelvo::InputFile& file, Inspection& found);
bool ParseJpeg(Bytes data, Inspection& found);
bool ParseFileMp3(const zelvo::InputFile& file, Inspection& found);
bool ParseFileAsAsfSystem(const zelvo::InputFile& file, Inspection& found);

// The codecs, formats and rates of a media header.
void TakeMediaHeader(Bytes data, Inspection& found);
