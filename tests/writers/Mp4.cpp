/*
 * Builds small MP4 files out of nested boxes, from the inside out, because a box needs the size of
 * its finished payload. SharedSamples joins its tables into one index, which goes behind the data
 * in a file and in front of it in a stream.
 */
#include "tests/writers/Mp4.h"

#include "common/MediaTypes.h"
#include "tests/writers/OwnFormat.h"

namespace writers {

ByteString Box(const char* type, const ByteString& payload) {
  return ByteString().Big(payload.size() + 8, 4).Add(Text(type)).Add(payload);
}

// Eight bytes cover the zero version and flags and the 32-bit count behind them.
ByteString Table(const char* type, size_t count, const ByteString& entries) {
  return Box(type, ByteString().Big(count, 8).Add(entries));
}

ByteString Track(const char* handler, uint32_t time_scale, uint64_t duration, const ByteString& tables) {
  const ByteString header = ByteString().Fill(0, 12).Big(time_scale, 4).Big(duration, 4).Fill(0, 4);
  const ByteString kind = ByteString().Fill(0, 8).Add(Text(handler)).Fill(0, 13);
  return Box("trak", Box("mdia", Box("mdhd", header).Add(Box("hdlr", kind)).Add(Box("minf", Box("stbl", tables)))));
}

ByteString VideoEntry::Write(const char* type, const ByteString& configuration) const {
  const ByteString size = ByteString().Fill(0, 24).Big(width, 2).Big(height, 2);
  return Box(type, ByteString(size).Fill(0, 50 + padding).Add(configuration));
}

// Lengths in front of NAL units take four bytes (0xFF), and one sequence set follows (0xE1); an
// empty picture set is counted as none.
ByteString VideoEntry::WriteH264(const ByteString& sequence_set, const ByteString& picture_set) const {
  ByteString sets = ByteString{1, 66, 0, 30, 0xFF, 0xE1}.Big(sequence_set.size(), 2).Add(sequence_set);
  sets.Big(picture_set.empty() ? 0 : 1, 1);
  if (!picture_set.empty()) sets.Big(picture_set.size(), 2).Add(picture_set);
  return Write("avc1", Box("avcC", sets));
}

ByteString SharedSamples::Index() const {
  const ByteString sizes = Box("stsz", ByteString().Big(sample_size, 8).Big(samples, 4).Fill(0, 4));
  const ByteString tables = ByteString(descriptions).Add(durations).Add(keys).Add(runs).Add(sizes).Add(chunks);
  return Box("moov", Track("vide", time_scale, samples, tables).Add(other_tracks));
}

ByteString SharedSamples::File() const {
  // kData rests on these sizes: 16 bytes of ftyp, 8 + 40 of free and 8 in front of the mdat
  // payload make 72.
  const ByteString header = WriteMediaHeader({kFormatMp4, kCodecH264});
  return Box("ftyp", Text("isom").Fill(0, 4)).Add(Box("free", header)).Add(Box("mdat", data)).Add(Index());
}

ByteString SharedSamples::Stream() const {
  return WriteMediaHeader({kFormatMp4, kCodecH264}).Add(Index()).Add(Box("mdat", data));
}

}  // namespace writers
