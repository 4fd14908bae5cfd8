/*
 * Answers where a frame lies, when it plays and which frame belongs to a time or file offset,
 * straight from the tables of a track. The tables store runs instead of single frames, so the
 * track remembers its last position in each: two value cursors for times, run_ for chunks and the
 * placed_ members for the offset within a chunk. Look-ups walk on or back from there, or start
 * anew when the beginning is nearer. They therefore change the track even when they fail, and
 * whoever needs run_ has to search for it first.
 */
#include "demux/iso_demux/SampleTables.h"

#include <algorithm>

namespace zelvo::iso {

void ValueCursor::Pass(const Table& table) {
  const uint64_t samples = table.Word(entry);
  first_sample += samples;
  sum += samples * table.Word(entry++, 1);
}

// The exact reverse of Pass. Callers stop in time: at entry 0 both sums are 0, and nothing is less
// than that.
void ValueCursor::GoBack(const Table& table) {
  const uint64_t samples = table.Word(--entry);
  first_sample -= samples;
  sum -= samples * table.Word(entry, 1);
}

bool ValueCursor::Find(const Table& table, uint64_t sample) {
  // Below half way the start is nearer: from sample 1000, a search for 400 begins afresh and one
  // for 600 goes back.
  if (sample < first_sample / 2) *this = {};
  while (sample < first_sample) GoBack(table);
  for (; entry < table.Count(); Pass(table)) {
    // Entries without samples never match and are passed over.
    if (sample - first_sample < table.Word(entry)) return true;
  }
  return false;
}

bool ValueCursor::FindTotal(const Table& table, uint64_t total) {
  if (total < sum / 2) *this = {};
  while (total < sum) GoBack(table);
  for (; entry < table.Count(); Pass(table)) {
    // Entries whose values are 0 add nothing and can't match, so the value of the entry found is a
    // divisor that callers can use.
    if (total - sum < uint64_t{table.Word(entry)} * table.Word(entry, 1)) return true;
  }
  return false;
}

uint32_t Track::Milliseconds(double ticks) const {
  // Times below 0, which a negative composition offset can bring about, become 0.
  return timescale ? static_cast<uint32_t>(std::clamp(ticks * 1000 / timescale, 0.0, 4294967295.0)) : 0;
}

uint32_t Track::LargestFrame() const {
  uint32_t largest = sample_size;
  for (uint32_t i = 0; i < sizes.Count(); ++i) largest = std::max(largest, sizes.Word(i));
  return largest;
}

uint64_t Track::SampleTicks() const {
  ValueCursor all;
  // No entry holds this sample, so the search runs through the whole table and leaves the total in
  // sum. The cursor is a separate one to keep the track's own position.
  all.Find(durations, UINT64_MAX);
  return all.sum;
}

bool Track::IsKeyFrame(uint32_t frame) const {
  if (!lists_keys) return true;
  uint32_t low = 0;
  // Finds the first listed number above frame, which is frame + 1 if that is a key frame. With
  // keys 1, 31 and 61, frame 30 leads to 31. The list has to rise for this.
  for (uint32_t high = keys.Count(); low < high;) {
    const uint32_t middle = low + (high - low) / 2;
    if (keys.Word(middle) <= frame) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low < keys.Count() && keys.Word(low) == frame + 1;
}

bool Track::ReadRun(uint32_t number, uint64_t first_sample) {
  if (number >= runs.Count()) return false;
  const uint32_t first = runs.Word(number);
  // Chunks are numbered from 1 in the table and from 0 here. With runs from 1 and 5 and 10 chunks,
  // the first run has chunks 0 to 3 and the last has 4 to 9.
  const uint32_t end = number + 1 < runs.Count() ? runs.Word(number + 1) : chunks.Count() + 1;
  const uint32_t samples = runs.Word(number, 1);
  // Rejecting runs without samples keeps samples_per_chunk fit for dividing by. After a failure
  // run_ still holds the run before.
  if (first == 0 || end < first || samples == 0) return false;
  run_ = {number, first - 1, end - first, samples, runs.Word(number, 2), first_sample};
  return true;
}

bool Track::ReadRunBefore() {
  const uint32_t number = run_.number - 1;
  // first_chunk + 1 is this run's first chunk as the table numbers it, so the difference is the
  // length of the run before. There must be one.
  const uint64_t samples = uint64_t{run_.first_chunk + 1 - runs.Word(number)} * runs.Word(number, 1);
  return ReadRun(number, run_.first_sample - samples);
}

bool Track::FindRunOfSample(uint64_t sample) {
  if ((run_.number == ChunkRun::kNone || sample < run_.first_sample / 2) && !ReadRun(0, 0)) return false;
  while (sample < run_.first_sample) ReadRunBefore();
  while (sample - run_.first_sample >= run_.Samples()) {
    if (!ReadRun(run_.number + 1, run_.first_sample + run_.Samples())) return false;
  }
  return true;
}

// Unlike samples, chunks may begin before the first run does. Going back then stops at run 0, and
// the last line answers false.
bool Track::FindRunOfChunk(uint32_t chunk) {
  if ((run_.number == ChunkRun::kNone || chunk < run_.first_chunk / 2) && !ReadRun(0, 0)) return false;
  while (chunk < run_.first_chunk && run_.number > 0) ReadRunBefore();
  while (chunk >= uint64_t{run_.first_chunk} + run_.chunks) {
    if (!ReadRun(run_.number + 1, run_.first_sample + run_.Samples())) return false;
  }
  return chunk >= run_.first_chunk;
}

uint64_t Track::get_chunk_offset(uint32_t chunk) const {
  return long_offsets ? uint64_t{chunks.Word(chunk)} << 32 | chunks.Word(chunk, 1) : chunks.Word(chunk);
}

bool Track::get_frame_info(uint32_t frame, FrameInfo* info) {
  if (frame >= Frames()) return false;
  if (IsChunkFramed()) {
    if (!FindRunOfChunk(frame)) return false;
    // Such a frame is the whole chunk: 800 samples of 1 byte make 800 bytes.
    const uint64_t size = uint64_t{run_.samples_per_chunk} * sample_size;
    *info = {get_chunk_offset(frame), static_cast<uint32_t>(size), run_.description};
    return size <= UINT32_MAX;
  }
  if (!FindRunOfSample(frame)) return false;
  const uint64_t in_run = frame - run_.first_sample;
  // With 3 samples in each chunk, the eighth sample of a run (in_run 7) is number 1 in the chunk 2
  // behind the run's first.
  const auto in_chunk = static_cast<uint32_t>(in_run % run_.samples_per_chunk);
  const auto chunk = static_cast<uint32_t>(run_.first_chunk + in_run / run_.samples_per_chunk);
  if (chunk >= chunks.Count()) return false;
  if (sample_size) {
    *info = {get_chunk_offset(chunk) + uint64_t{in_chunk} * sample_size, sample_size, run_.description};
    return true;
  }
  const uint32_t first = frame - in_chunk;
  // Sizes are added up from the latest frame, unless it lies in another chunk or the start of this
  // one is nearer. The chunk is compared first, because only within the same one is placed_frame_
  // not below first.
  if (chunk != placed_chunk_ || frame - first < (placed_frame_ - first) / 2) {
    placed_chunk_ = chunk;
    placed_frame_ = first;
    placed_offset_ = get_chunk_offset(chunk);
  }
  for (; placed_frame_ < frame; ++placed_frame_) placed_offset_ += sizes.Word(placed_frame_);
  while (placed_frame_ > frame) placed_offset_ -= sizes.Word(--placed_frame_);
  *info = {placed_offset_, sizes.Word(frame), run_.description};
  return true;
}

double Track::TicksPerSample() {
  if (!ticks_per_sample_) {
    // Stays 0 if the tables don't add up, so that they aren't searched again.
    ticks_per_sample_ = 0;
    if (!FindRunOfChunk(chunks.Count()) && run_.number != ChunkRun::kNone) {
      // The search ended at the last run.
      const uint64_t samples = run_.first_sample + run_.Samples();
      if (samples > 0) ticks_per_sample_ = static_cast<double>(SampleTicks()) / static_cast<double>(samples);
    }
  }
  return *ticks_per_sample_;
}

bool Track::get_timestamp_by_num(uint32_t frame, FrameTime* time) {
  if (frame >= Frames() || timescale == 0) return false;
  if (IsChunkFramed()) {
    const double ticks = TicksPerSample();
    // In this order, as TicksPerSample may move run_ to the end of the table.
    if (ticks == 0 || !FindRunOfChunk(frame)) return false;
    const uint64_t samples = run_.first_sample + uint64_t{frame - run_.first_chunk} * run_.samples_per_chunk;
    *time = {Milliseconds(static_cast<double>(samples) * ticks)};
    return true;
  }
  if (!duration_cursor_.Find(durations, frame)) return false;
  const uint32_t ticks = durations.Word(duration_cursor_.entry, 1);
  // In a run of 3000 ticks each from frame 0, frame 30 is decoded at 90000. With a timescale of
  // 90000 and an offset of 6000 it is shown at 1066 ms.
  auto shown = static_cast<int64_t>(duration_cursor_.sum + (frame - duration_cursor_.first_sample) * ticks);
  if (kind == kVideo && composition_cursor_.Find(compositions, frame)) {
    // Read as signed, since a frame may be shown earlier than its decoding time says.
    shown += static_cast<int32_t>(compositions.Word(composition_cursor_.entry, 1));
  }
  *time = {Milliseconds(static_cast<double>(shown)), ticks == 0};
  return true;
}

uint32_t Track::get_num_by_time(uint32_t ms) {
  const uint64_t target = uint64_t{timescale} * ms / 1000;
  if (IsChunkFramed()) {
    const double ticks = TicksPerSample();
    if (ticks == 0 || !FindRunOfSample(static_cast<uint64_t>(static_cast<double>(target) / ticks))) return Frames();
    const uint64_t in_run = static_cast<uint64_t>(static_cast<double>(target) / ticks) - run_.first_sample;
    return std::min(static_cast<uint32_t>(run_.first_chunk + in_run / run_.samples_per_chunk), Frames());
  }
  ValueCursor& at = duration_cursor_;
  if (!at.FindTotal(durations, target)) return Frames();
  // At 1000 ms and a timescale of 90000 the target is 90000; with 3000 ticks for each frame, frame
  // 30 plays and 31 is the answer. Composition offsets don't count here.
  const uint64_t frame = at.first_sample + (target - at.sum) / durations.Word(at.entry, 1) + 1;
  return static_cast<uint32_t>(std::min<uint64_t>(frame, Frames()));
}

uint32_t Track::FrameBehind(uint64_t offset) {
  for (uint32_t chunk = 0; chunk < chunks.Count(); ++chunk) {
    if (get_chunk_offset(chunk) <= offset) continue;
    if (IsChunkFramed()) return chunk;
    if (!FindRunOfChunk(chunk)) break;
    const uint64_t frame = run_.first_sample + uint64_t{chunk - run_.first_chunk} * run_.samples_per_chunk;
    return static_cast<uint32_t>(std::min<uint64_t>(frame, Frames()));
  }
  return Frames();
}

uint32_t Track::FrameBehindChunk(uint32_t frame) {
  if (IsChunkFramed()) return frame + 1;
  if (!FindRunOfSample(frame)) return Frames();
  // At place 7 of a run with 3 samples in each chunk, 3 - 7 % 3 = 2 frames lead to place 9, where
  // the next chunk begins.
  const uint64_t left = run_.samples_per_chunk - (frame - run_.first_sample) % run_.samples_per_chunk;
  return static_cast<uint32_t>(std::min<uint64_t>(frame + left, Frames()));
}

uint32_t Track::FrameReaching(uint64_t offset, uint32_t frame, const FrameInfo& info) {
  if (sample_size == 0) return frame + 1;
  // Rounds up, and needs an offset beyond the frame's own. From 1000 with samples of 100 bytes,
  // 1250 takes 3 steps to 1300, and 1200 takes 2 and is met exactly.
  const uint64_t passed = (offset - info.offset - 1) / sample_size + 1;
  return static_cast<uint32_t>(std::min<uint64_t>(frame + passed, FrameBehindChunk(frame)));
}

bool KeyWalk::Next(const Track& track) {
  while (entry < track.keys.Count()) {
    const uint32_t listed = track.keys.Word(entry++);
    // Skips repeated and falling numbers and those behind the last frame: 1, 31, 16, 61 yields 1,
    // 31, 61. A listed 0 is skipped too, as number starts at 0.
    if (listed <= number || listed > track.Frames()) continue;
    number = listed;
    return true;
  }
  return false;
}

}  // namespace zelvo::iso
