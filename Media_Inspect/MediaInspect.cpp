/*
 * Tells the container and codecs of a file or of a buffer in memory by asking format probes in a
 * fixed order until one recognises it. Each public function starts a fresh Inspection, has one of
 * the two base functions run the probes over it, and copies its basic or extended record to the
 * caller. The probes of a call share that Inspection, so what a failed one wrote may still be
 * there for the next. The extended calls then complete the long record from the short one where
 * the probes leave that to them.
 */
#include <algorithm>

#include "Media_Inspect/Inspection.h"
#include "common/MediaTypes.h"

static_assert(sizeof(MULTIMEDIA_INFO) == 24 && sizeof(MULTIMEDIA_INFO_V10) == 452);
static_assert(sizeof(VIDEO_INFO_V10) == 28 && sizeof(AUDIO_INFO_V10) == 20 && sizeof(PRIVATE_INFO_V10) == 4);

namespace {

enum Result : int {
  kRecognised = 0,
  kNotRecognised = 1,
  // The cast turns this and the next value into negative ints, so a caller sees errors below zero.
  kBadArguments = static_cast<int>(0x80000001),
  kNoFile = static_cast<int>(0x80000002),
};

// The formats that are told by their first bytes want to see enough of them.
constexpr uint32_t kSample = 1 << 20;
constexpr size_t kLeastOwn = 2048;
constexpr size_t kLeastOther = 1024;

bool ParseFileAsVEKSystem(Bytes sample, Inspection& found) {
  if (sample.size() < kLeastOwn) return false;
  if (!ParseStreamAsVEKSystem(sample, found)) {
    // The parser may have taken a format from a header before it failed. File_Inspect hands out
    // the basic record even when nothing matched, so that format must not stay.
    found.basic.system_format = kFormatNone;
    return false;
  }
  found.extended.producer = kMakersOwn;
  return true;
}

int File_Inspect_base(const char* path, uint8_t* work, uint32_t work_size, Inspection& found) {
  if (!path || !work || work_size == 0) return kBadArguments;
  zelvo::InputFile file;
  if (!file.Open(path)) return kNoFile;
  if (ParseFileAsMPEG4(file, found)) return kRecognised;
  const Bytes start(work, file.ReadAt(0, {work, std::min(work_size, kSample)}));
  // A work buffer below 1 MiB leaves the sample empty, which turns off the probes that need one.
  // The JPEG probe still gets whatever was read.
  const Bytes sample = work_size < kSample ? Bytes() : start;
  if (ParseFileAsVEKSystem(sample, found)) return kRecognised;
  // A sample of this length also proves that work has room for kSample bytes, which the transport
  // stream probe reads into.
  if (sample.size() >= kLeastOther &&
      (ParseProgramStream(sample, found) || ParseFileAsTransportStream(file, {work, kSample}, found) ||
       ParseStreamAsAVISystem(sample, found))) {
    return kRecognised;
  }
  // A basic call ends here, so it reports JPEG, MP3 and ASF files as not recognised.
  if (!found.wants_extended) return kNotRecognised;
  return ParseJpeg(start, found) || ParseFileMp3(file, found) || ParseFileAsAsfSystem(file, found) ? kRecognised
                                                                                                   : kNotRecognised;
}

int Stream_Inspect_base(const uint8_t* data, uint32_t length, Inspection& found) {
  if (!data || length == 0) return kBadArguments;
  const Bytes sample(data, length);
  return ParseStreamAsVEKSystem(sample, found) || ParseTransportStream(sample, found) ||
                 ParseProgramStream(sample, found) || ParseStreamAsAVISystem(sample, found) ||
                 ParseStreamAsRTPSystem(sample, found) || ParseStreamAsMP4System(sample, found)
             ? kRecognised
             : kNotRecognised;
}

// Both counts become 1 even where a codec is 0. The audio bit rate is not touched, so
// File_Inspect_v10 copies it itself.
void CompleteExtended(const MULTIMEDIA_INFO& basic, MULTIMEDIA_INFO_V10& extended) {
  extended.system_format = basic.system_format;
  extended.video_count = 1;
  extended.video[0].codec = basic.video_codec;
  extended.video[0].duration = 0;
  extended.video[0].frame_count = 0;
  extended.audio_count = 1;
  extended.audio[0].codec = basic.audio_codec;
  extended.audio[0].channels = basic.channels;
  extended.audio[0].bits_per_sample = basic.bits_per_sample;
  extended.audio[0].sample_rate = basic.sample_rate;
  extended.audio[0].duration = 0;
}

}  // namespace

int File_Inspect(const char* path, MULTIMEDIA_INFO* info, uint8_t* work, uint32_t work_size) {
  if (!info) return kBadArguments;
  Inspection found;
  const int result = File_Inspect_base(path, work, work_size, found);
  // A file that can't be opened still gives the caller a fresh record. Bad arguments leave the
  // caller's as it was.
  if (result != kBadArguments) *info = found.basic;
  return result;
}

int File_Inspect_v10(const char* path, MULTIMEDIA_INFO_V10* info, uint8_t* work, uint32_t work_size) {
  // Without a record the extended calls answer kNotRecognised, where the basic ones answer
  // kBadArguments.
  if (!info) return kNotRecognised;
  Inspection found;
  found.wants_extended = true;
  const int result = File_Inspect_base(path, work, work_size, found);
  // The probes of all other files fill the record themselves.
  if (result == kRecognised && TraitsOfContainer(found.extended.system_format).IsStream()) {
    CompleteExtended(found.basic, found.extended);
    found.extended.audio[0].bit_rate = found.basic.bit_rate;
  }
  if (result != kBadArguments) *info = found.extended;
  return result;
}

int Stream_Inspect(const uint8_t* data, uint32_t length, MULTIMEDIA_INFO* info) {
  if (!info) return kBadArguments;
  Inspection found;
  const int result = Stream_Inspect_base(data, length, found);
  if (result != kBadArguments) *info = found.basic;
  return result;
}

int Stream_Inspect_v10(const uint8_t* data, uint32_t length, MULTIMEDIA_INFO_V10* info) {
  if (!info) return kNotRecognised;
  Inspection found;
  found.wants_extended = true;
  const int result = Stream_Inspect_base(data, length, found);
  if (result == kRecognised) CompleteExtended(found.basic, found.extended);
  *info = found.extended;
  return result;
}
