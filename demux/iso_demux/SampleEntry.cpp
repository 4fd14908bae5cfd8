/*
 * Reads the sample descriptions of a track: the codec, the picture or sound format, and the head
 * for key frames. get_sample_description is the way in and calls Read only when the entry holds
 * another number. Read steps from box to box as far as it must, has get_media_param parse the
 * description once and keeps the outcome. The readers for video fill the head through AddHead, and
 * SortHead then indexes it, which IsInHead relies on.
 */
#include "demux/iso_demux/SampleEntry.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/ByteReader.h"
#include "common/StartCode.h"
#include "demux/iso_demux/IsoDemux.h"
#include "demux/payload/AdtsHeader.h"

namespace zelvo::iso {

namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint8_t kStartCode[] = {0, 0, 0, 1};

// The payload of a configuration box. Searched for, because QuickTime puts it at different depths.
Bytes FindConfiguration(Bytes entry, uint32_t type) {
  constexpr size_t kHeader = 8;
  // Tries every byte position, as the boxes around the wanted one aren't parsed. The first match
  // of the type counts.
  for (size_t at = kHeader; at + kHeader < entry.size(); ++at) {
    ByteReader in(entry.subspan(at));
    const uint32_t size = in.U32Be();
    if (in.U32Be() != type) continue;
    // A size below 8 gives an empty payload, and one that is too large ends with the entry.
    // Callers take an empty payload for a missing box.
    return in.Rest().first(std::min<size_t>(in.Left(), std::max<uint32_t>(size, kHeader) - kHeader));
  }
  return {};
}

// Each set has a 16-bit length in front, which a start code replaces in the head. A set that is
// cut short or doesn't fit fails the whole description.
uint32_t AddSets(ByteReader& in, uint32_t count, SampleEntry* out) {
  for (uint32_t i = 0; i < count; ++i) {
    const Bytes set = in.Take(in.U16Be());
    if (!in.Ok() || !out->AddHead(kStartCode, set)) return kIsoBadSize;
  }
  return kIsoOk;
}

uint32_t ReadH264(Bytes entry, SampleEntry* out) {
  const Bytes configuration = FindConfiguration(entry, FourCC("avcC"));
  if (configuration.empty()) return kIsoFileFailure;
  ByteReader in(configuration);
  in.Skip(5);
  // The count of sequence sets is in the low five bits; that of picture sets, read next, takes the
  // whole byte.
  if (const uint32_t result = AddSets(in, in.U8() & 31, out)) return result;
  return AddSets(in, in.U8(), out);
}

uint32_t ReadH265(Bytes entry, SampleEntry* out) {
  const Bytes configuration = FindConfiguration(entry, FourCC("hvcC"));
  if (configuration.empty()) return kIsoFileFailure;
  // Its arrays come in any order, or not at all, but each kind of set refers to the one before.
  for (const uint32_t wanted : {32, 33, 34}) {
    // Each round reads the arrays from the beginning and keeps one type, so the head gets video,
    // sequence and picture sets in this order.
    ByteReader in(configuration);
    in.Skip(22);
    for (uint32_t arrays = in.U8(); arrays > 0 && in.Ok(); --arrays) {
      const uint32_t type = in.U8() & 63;
      uint32_t count = in.U16Be();
      if (type != wanted) {
        // Sets of other types are stepped over. Without the check of the reader, a wrong count
        // would go on long after the data has ended.
        for (; count > 0 && in.Ok(); --count) in.Skip(in.U16Be());
      } else if (const uint32_t result = AddSets(in, count, out)) {
        return result;
      }
    }
  }
  return kIsoOk;
}

// Enters the descriptor that is next, if it has that tag.
Bytes EnterDescriptor(Bytes data, uint8_t tag) {
  ByteReader in(data);
  if (in.U8() != tag) return {};
  // Seven bits of the length come with each byte, and the high bit says that another follows: 0x81
  // 0x05 is 1 << 7 | 5 = 133.
  uint32_t length = 0;
  for (int i = 0; i < 4; ++i) {
    const uint8_t byte = in.U8();
    length = length << 7 | (byte & 0x7F);
    if (!(byte & 0x80)) break;
  }
  return in.Take(length);
}

Bytes FindDecoderInformation(Bytes esds) {
  constexpr uint8_t kStream = 3;
  constexpr uint8_t kDecoder = 4;
  constexpr uint8_t kInformation = 5;
  ByteReader box(esds);
  box.Skip(4);
  ByteReader stream(EnterDescriptor(box.Rest(), kStream));
  stream.Skip(2);
  const uint8_t flags = stream.U8();
  // Three optional fields, each announced by a flag, lie in front of the decoder's descriptor. The
  // second has its own length in its first byte.
  if (flags & 0x80) stream.Skip(2);
  if (flags & 0x40) stream.Skip(stream.U8());
  if (flags & 0x20) stream.Skip(2);
  ByteReader decoder(EnterDescriptor(stream.Rest(), kDecoder));
  decoder.Skip(13);
  const Bytes information = EnterDescriptor(decoder.Rest(), kInformation);
  if (!information.empty()) return information;

  // Some recorders write lengths that lead nowhere.
  ByteReader in(esds);
  // So the first byte with the value of the tag is taken for the descriptor, and padding of 0x80
  // in front of its length is skipped.
  while (in.Left() > 0 && in.U8() != kInformation) {
  }
  uint8_t length = in.U8();
  while (length == 0x80) length = in.U8();
  return in.Take(length);
}

uint32_t ReadMpeg4Video(Bytes entry, SampleEntry* out) {
  const Bytes information = FindDecoderInformation(FindConfiguration(entry, FourCC("esds")));
  if (information.size() < 2) return kIsoFileFailure;
  // No start code is added: the information goes into the head as it stands.
  return out->AddHead({}, information) ? kIsoOk : kIsoBadSize;
}

uint32_t ReadAac(Bytes entry, SampleEntry* out) {
  const Bytes information = FindDecoderInformation(FindConfiguration(entry, FourCC("esds")));
  if (information.size() < 2) return kIsoFileFailure;
  // The rate index straddles the two bytes: 0x12 0x10 gives 2 << 1 | 0 = 4, and 0x10 >> 3 gives 2
  // channels.
  out->rate_index = (information[0] & 7u) << 1 | information[1] >> 7;
  out->channels = information[1] >> 3 & 15;
  out->sample_rate = AacSampleRate(out->rate_index);
  return kIsoOk;
}

void ReadPictureSize(Bytes entry, SampleEntry* out) {
  ByteReader in(entry);
  in.Seek(32);
  out->width = in.U16Be();
  out->height = in.U16Be();
}

void ReadSoundFormat(Bytes entry, SampleEntry* out) {
  ByteReader in(entry);
  in.Seek(24);
  out->channels = in.U16Be();
  in.Skip(6);
  // The rate is a 16.16 fixed-point number, of which the first half is the whole hertz.
  out->sample_rate = in.U16Be();
}

// entry: with its size and type.
uint32_t get_media_param(Bytes entry, SampleEntry* out) {
  ByteReader in(entry);
  in.Skip(4);
  switch (in.U32Be()) {
    case FourCC("avc1"):
    case FourCC("avc3"):
      out->codec = kIsoH264;
      ReadPictureSize(entry, out);
      return ReadH264(entry, out);
    case FourCC("hvc1"):
    case FourCC("hev1"):
      out->codec = kIsoH265;
      ReadPictureSize(entry, out);
      return ReadH265(entry, out);
    case FourCC("mp4v"):
      out->codec = kIsoMpeg4;
      ReadPictureSize(entry, out);
      return ReadMpeg4Video(entry, out);
    case FourCC("mp4a"):
      out->codec = kIsoAac;
      return ReadAac(entry, out);
    case FourCC("alaw"):
      out->codec = kIsoG711A;
      ReadSoundFormat(entry, out);
      return kIsoOk;
    case FourCC("ulaw"):
      out->codec = kIsoG711U;
      ReadSoundFormat(entry, out);
      return kIsoOk;
    case FourCC("text"):
      out->codec = kIsoText;
      return kIsoOk;
    case FourCC("rtp "):
      out->codec = kIsoVehicleData;
      return kIsoOk;
    // An unknown codec is no failure; its samples go through restoring unchanged.
    default:
      out->codec = kIsoOther;
      return kIsoOk;
  }
}

}  // namespace

bool SampleEntry::AddHead(Bytes start, Bytes bytes) {
  // The head never grows beyond kMaxHead, so the subtraction can't wrap. Nothing is added when the
  // two parts don't fit together.
  if (start.size() + bytes.size() > kMaxHead - head_.size()) return false;
  head_.insert(head_.end(), start.begin(), start.end());
  head_.insert(head_.end(), bytes.begin(), bytes.end());
  return true;
}

// To be called once for each head, as it appends to units_. Places are offsets and not spans, so
// they stay valid when an entry is copied.
void SampleEntry::SortHead() {
  for (const Unit unit : Units(head_)) {
    // The same set may end with the first zeros of the next start code.
    const size_t size = std::min(unit.WithStartCode().size(), unit.Rest().size());
    units_.push_back({static_cast<uint32_t>(unit.Offset() + Unit::kStartCode), static_cast<uint32_t>(size)});
  }
  std::ranges::sort(units_, std::ranges::lexicographical_compare, [&](Place place) { return At(place); });
}

// Those that begin with the unit stand together, and in front of all that are greater.
bool SampleEntry::IsInHead(Bytes unit) const {
  // A stored set that begins with the unit is never less than it, so the first one not less
  // decides: 67 42 finds 67 42 00.
  const auto found = std::ranges::lower_bound(units_, unit, std::ranges::lexicographical_compare,
                                              [&](Place place) { return At(place); });
  if (found == units_.end()) return false;
  const Bytes stored = At(*found);
  return stored.size() >= unit.size() && std::memcmp(stored.data(), unit.data(), unit.size()) == 0;
}

uint32_t SampleDescriptions::FirstType() const {
  ByteReader in(bytes_);
  in.Skip(4);
  return in.U32Be();
}

SampleEntry SampleDescriptions::Read(uint32_t number) {
  SampleEntry missing;
  missing.result = kIsoParameter;
  // The first description is tried even when the table claims to have none.
  if (number > std::max(count_, 1u)) return missing;
  while (found_.size() < number) {
    const Bytes next = ByteReader(rest_).Take(ByteReader(rest_).U32Be());
    // A box is at least as long as its size and type. This also ends the walk at the end of the
    // data and keeps a size of 0 from repeating it forever.
    if (next.size() < 8) return missing;
    found_.push_back({next, {}});
    rest_ = rest_.subspan(next.size());
  }
  auto& [bytes, entry] = found_[number - 1];
  // The number is set even when parsing fails, so a bad description isn't parsed again.
  if (entry.number == SampleEntry::kNone) {
    SampleEntry read;
    read.number = number;
    read.result = get_media_param(bytes, &read);
    read.SortHead();
    entry = std::move(read);
  }
  // The caller gets a copy, so marking it as superseded leaves the one kept here as it was.
  return entry;
}

uint32_t SampleDescriptions::get_sample_description(uint32_t number, SampleEntry* entry) {
  if (number != entry->number) {
    *entry = Read(std::max(number, 1u));
    // Read may answer with number 1 for 0, or with none at all. Storing the number asked for lets
    // the next call with it return at once, with the same result.
    entry->number = number;
  }
  return entry->result;
}

}  // namespace zelvo::iso
