/*
 * Reads the movie header of an ISO file into a Movie. read_moov_box walks the boxes and lets a
 * TrackReader descend through each trak down to its sample tables; a track that fails is dropped
 * without failing the movie. ReadBox drives all these walks by cutting one box at a time off the
 * front of the bytes. LimitSamples and iso_get_frame_rate work on the counts that this leaves, so
 * they come afterwards.
 */
#include "demux/iso_demux/Boxes.h"

#include <algorithm>

#include "demux/iso_demux/IsoDemux.h"

namespace zelvo::iso {

namespace {

using Bytes = std::span<const uint8_t>;

// One track on its way into the movie.
struct TrackReader {
  Track* track;
  Movie* movie;
  // Whether a table may have fewer than 4 bytes behind its count.
  bool tables_may_be_empty;

  uint32_t read_trak_box(Bytes rest);
  uint32_t read_mdia_box(Bytes rest);
  uint32_t read_minf_box(Bytes rest);
  uint32_t read_stbl_box(Bytes rest);

  uint32_t read_mdhd_box(Bytes payload);
  uint32_t read_hdlr_box(Bytes payload);
  uint32_t read_stsd_box(Bytes payload);
  uint32_t read_stsz_box(Bytes payload);
  uint32_t read_stss_box(Bytes payload);
  uint32_t read_ctts_box(Bytes payload);
  uint32_t ReadTable(Bytes payload, uint32_t words, Table* table);
};

// The payload of the first child of that type.
bool FindChild(Bytes rest, uint32_t type, Bytes* payload) {
  for (Box box; ReadBox(&rest, &box);) {
    if (box.type != type) continue;
    *payload = box.payload;
    return true;
  }
  return false;
}

// Where a header box has the field behind its two times, which may be long.
ByteReader BehindTimes(Bytes payload) {
  ByteReader in(payload);
  // Version 1 has 4 bytes of version and flags and two times of 8, so the field is at 20;
  // otherwise the times have 4 bytes each and it is at 12.
  in.Seek(in.U8() == 1 ? 20 : 12);
  return in;
}

// A track without tkhd keeps the number that read_moov_box gave it, but one without mdia is
// refused.
uint32_t TrackReader::read_trak_box(Bytes rest) {
  Bytes header;
  if (FindChild(rest, FourCC("tkhd"), &header)) track->id = BehindTimes(header).U32Be();
  Bytes media;
  return FindChild(rest, FourCC("mdia"), &media) ? read_mdia_box(media) : kIsoFileFailure;
}

uint32_t TrackReader::read_mdia_box(Bytes rest) {
  uint32_t result = kIsoOk;
  // The children may come in any order; the first one that fails ends the walk and costs the whole
  // track.
  for (Box box; result == kIsoOk && ReadBox(&rest, &box);) {
    if (box.type == FourCC("mdhd")) result = read_mdhd_box(box.payload);
    if (box.type == FourCC("hdlr")) result = read_hdlr_box(box.payload);
    if (box.type == FourCC("minf")) result = read_minf_box(box.payload);
  }
  return result;
}

uint32_t TrackReader::read_minf_box(Bytes rest) {
  Bytes tables;
  return FindChild(rest, FourCC("stbl"), &tables) ? read_stbl_box(tables) : kIsoFileFailure;
}

uint32_t TrackReader::read_stbl_box(Bytes rest) {
  uint32_t result = kIsoOk;
  for (Box box; result == kIsoOk && ReadBox(&rest, &box);) {
    switch (box.type) {
      case FourCC("stsd"):
        result = read_stsd_box(box.payload);
        break;
      case FourCC("stts"):
        result = ReadTable(box.payload, 2, &track->durations);
        break;
      case FourCC("ctts"):
        result = read_ctts_box(box.payload);
        break;
      case FourCC("stss"):
        result = read_stss_box(box.payload);
        break;
      case FourCC("stsc"):
        result = ReadTable(box.payload, 3, &track->runs);
        break;
      case FourCC("stsz"):
        result = read_stsz_box(box.payload);
        break;
      case FourCC("stco"):
      case FourCC("co64"):
        // Entries of co64 are 64 bits, thus two words, and those of stco one; long_offsets keeps
        // which of them the table holds.
        track->long_offsets = box.type == FourCC("co64");
        result = ReadTable(box.payload, track->long_offsets ? 2 : 1, &track->chunks);
        break;
      default:
        break;
    }
  }
  return result;
}

uint32_t TrackReader::read_mdhd_box(Bytes payload) {
  ByteReader in(payload);
  const bool long_times = in.U8() == 1;
  in.Seek(long_times ? 20 : 12);
  track->timescale = in.U32Be();
  track->duration = long_times ? in.U64Be() : in.U32Be();
  return in.Ok() ? kIsoOk : kIsoParameter;
}

uint32_t TrackReader::read_hdlr_box(Bytes payload) {
  ByteReader in(payload);
  in.Skip(8);
  const uint32_t handler = in.U32Be();
  if (!in.Ok()) return kIsoParameter;
  // The order must be that of Kind, as the index found here is cast to it.
  constexpr uint32_t kHandlers[] = {FourCC("vide"), FourCC("soun"), FourCC("text"), FourCC("hint")};
  const auto* found = std::find(std::begin(kHandlers), std::end(kHandlers), handler);
  // A second hdlr in the same track is refused too, since kind is set by then.
  if (found == std::end(kHandlers) || track->kind != kKinds) return kIsoNotSupported;
  track->kind = static_cast<Kind>(found - kHandlers);
  return kIsoOk;
}

uint32_t TrackReader::read_stsd_box(Bytes payload) {
  ByteReader in(payload);
  in.Skip(4);
  const uint32_t count = in.U32Be();
  track->descriptions = {in.Rest(), count};
  // The first entry begins with its own size, which must fit into what is left: one of 100 bytes
  // with 90 left is refused.
  return ByteReader(in.Rest()).U32Be() <= in.Left() && in.Left() >= 4 ? kIsoOk : kIsoParameter;
}

uint32_t TrackReader::read_stsz_box(Bytes payload) {
  ByteReader in(payload);
  in.Skip(4);
  track->sample_size = in.U32Be();
  track->sample_count = in.U32Be();
  if (track->sample_size != 0) {
    // No table limits them: more than a week of frames can only be damage.
    constexpr uint32_t kMaxAlike = 1 << 24;
    track->sample_count = std::min(track->sample_count, kMaxAlike);
    return in.Ok() ? kIsoOk : kIsoParameter;
  }
  // Dividing the bytes that are left, instead of multiplying the count, keeps a huge count from
  // wrapping around.
  if (track->sample_count > in.Left() / 4 || (in.Left() < 4 && !tables_may_be_empty)) return kIsoParameter;
  track->sizes = Table(in.Rest(), track->sample_count, 1);
  return in.Ok() ? kIsoOk : kIsoParameter;
}

// A list that was cut short still tells the key frames that it holds. An empty one is that of a muxer to which all are.
uint32_t TrackReader::read_stss_box(Bytes payload) {
  ByteReader in(payload);
  in.Skip(4);
  // A count of 10 with 22 bytes left becomes 5.
  const uint32_t count = std::min(in.U32Be(), static_cast<uint32_t>(in.Left() / 4));
  if (!in.Ok()) return kIsoParameter;
  track->keys = Table(in.Rest(), count, 1);
  track->lists_keys = count > 0;
  return kIsoOk;
}

uint32_t TrackReader::read_ctts_box(Bytes payload) {
  ByteReader in(payload);
  in.Skip(4);
  // An empty list counts as none, whatever tables_may_be_empty says. Otherwise ReadTable starts
  // again at the front of the payload and reads the count itself.
  const bool is_empty = in.U32Be() == 0 && in.Ok();
  if (is_empty) return kIsoOk;
  movie->has_compositions = true;
  return ReadTable(payload, 2, &track->compositions);
}

uint32_t TrackReader::ReadTable(Bytes payload, uint32_t words, Table* table) {
  ByteReader in(payload);
  in.Skip(4);
  const uint32_t count = in.U32Be();
  // An entry takes 4 * words bytes: with 3 words and 30 bytes left, at most 2 entries are
  // accepted.
  if (!in.Ok() || count > in.Left() / (4 * words) || (in.Left() < 4 && !tables_may_be_empty)) return kIsoParameter;
  *table = Table(in.Rest(), count, words);
  return kIsoOk;
}

// What the samples of movie fragments have in common.
void read_mvex_box(Bytes rest, Movie* movie) {
  // The tracks are looked up by their id, so all trak boxes must have been read before. Defaults
  // for an id that no track has are ignored.
  for (Box box; ReadBox(&rest, &box);) {
    if (box.type != FourCC("trex")) continue;
    ByteReader in(box.payload);
    in.Skip(4);
    const uint32_t id = in.U32Be();
    in.Skip(4);
    for (Track& track : movie->tracks) {
      if (track.id != id) continue;
      track.fragment_duration = in.U32Be();
      track.fragment_size = in.U32Be();
      break;
    }
  }
}

}  // namespace

bool ReadBox(Bytes* rest, Box* box) {
  ByteReader in(*rest);
  const uint32_t size = in.U32Be();
  box->type = in.U32Be();
  // The size includes the header, so a smaller one is refused, among them 0 and 1, which have
  // special meanings in the standard. A box that passes moves rest forward, so the walks come to
  // an end; on failure rest stays where it was.
  if (!in.Ok() || size < Box::kHeader || size > rest->size() || box->type == FourCC("mdat")) return false;
  box->payload = rest->subspan(Box::kHeader, size - Box::kHeader);
  *rest = rest->subspan(size);
  return true;
}

bool IsKnown(Track& track) {
  SampleEntry entry;
  // Descriptions are counted from 1, and only the first one decides.
  return track.descriptions.get_sample_description(1, &entry) == kIsoOk && entry.codec != kIsoOther;
}

uint32_t read_moov_box(Bytes payload, bool tables_may_be_empty, Movie* movie) {
  *movie = {};
  // The loop uses up payload, and mvex has to be searched from the beginning.
  const Bytes boxes = payload;
  uint32_t result = kIsoFileFailure;
  for (Box box; movie->track_count < Movie::kMaxTracks && ReadBox(&payload, &box);) {
    if (box.type != FourCC("trak")) continue;
    // The count grows only behind a track that was read, so a failed one leaves its slot to the
    // next trak.
    Track* track = &movie->tracks[movie->track_count];
    track->id = movie->track_count + 1;
    result = TrackReader{track, movie, tables_may_be_empty}.read_trak_box(box.payload);
    // Time codes, subtitles and positions may come before the video.
    if (result != kIsoOk) {
      *track = {};
      continue;
    }
    // Behind the video may come pictures of its chapters, behind the sound the same in another codec.
    if (track->kind != kKinds && (!movie->Of(track->kind) || IsKnown(*track))) movie->track_of[track->kind] = track;
    // Tracks that were not chosen for their kind are counted too, which keeps their slot and lets
    // read_mvex_box find them.
    ++movie->track_count;
  }
  Bytes extension;
  movie->may_have_fragments = FindChild(boxes, FourCC("mvex"), &extension);
  if (movie->may_have_fragments) read_mvex_box(extension, movie);
  // One readable track is enough; without any, the result is that of the last trak, or
  // kIsoFileFailure if there was none.
  return movie->track_count > 0 ? kIsoOk : result;
}

void LimitSamples(uint64_t file_size, Movie* movie) {
  for (Track& track : movie->tracks) {
    // Allows one sample for every 4 bytes of the file: 4000 bytes limit a track to 1000. This also
    // bounds counts that came without a table of sizes.
    track.sample_count = static_cast<uint32_t>(std::min<uint64_t>(track.sample_count, file_size / sizeof(uint32_t)));
  }
}

// An average over the whole track: 250 samples with a duration of 128000 at a timescale of 12800
// are 10 seconds, thus 25 frames per second. It is 0 where no video or no time is known.
float iso_get_frame_rate(const Movie& movie) {
  const Track* video = movie.Of(kVideo);
  if (!video || video->duration == 0 || video->timescale == 0) return 0;
  const float seconds = static_cast<float>(video->duration) / static_cast<float>(video->timescale);
  return static_cast<float>(video->sample_count) / seconds;
}

}  // namespace zelvo::iso
