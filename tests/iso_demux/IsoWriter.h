#pragma once

#include <string>
#include <vector>

#include "tests/writers/Mp4.h"
#include "tests/writers/TemporaryFile.h"

// Builds files that no encoder would make.

using writers::Box;
using writers::Table;

struct IsoTrack {
  std::string handler = "vide";
  writers::ByteString entry = H264Entry();  // the sample description
  std::vector<writers::ByteString> samples;
  std::vector<uint32_t> durations = {};  // ms; 40 each without
  std::vector<uint32_t> keys = {1};      // none: the file lists no key frames
  std::vector<uint32_t> delays = {};     // ms from decoding to showing
  bool empty_lists = false;              // of key frames and delays, where there are none; else no lists
  bool one_chunk = false;                // all samples lie together; for a file with one track

  static writers::ByteString VideoEntry(const char* type, const writers::ByteString& configuration);
  static writers::ByteString H264Entry();  // with the parameter sets kSps and kPps
};

const writers::ByteString kSps = {0x67, 0x42, 0, 30};
const writers::ByteString kPps = {0x68, 0xCE, 0x3C, 0x80};

// Each unit behind its length, as samples hold them, or behind a start code, as decoders want them.
writers::ByteString Sample(std::initializer_list<writers::ByteString> units);
writers::ByteString Stream(std::initializer_list<writers::ByteString> units);

// The samples of all tracks in turn, each in a chunk of its own, behind or in front of the index.
writers::ByteString IsoFile(const std::vector<IsoTrack>& tracks, bool index_first = false,
                            const writers::ByteString& first_boxes = Box("ftyp", {'i', 's', 'o', 'm'}));

// Its samples lie behind a hole of that many bytes.
writers::FileWithHole HugeIsoFile(const IsoTrack& track, uint64_t hole);
