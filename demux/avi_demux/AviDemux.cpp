/*
 * Hands out the video and sound chunks of an AVI file one a call, in the order of its index.
 * AVIDEMUX_GetMemSize opens the file, reads header and index, and leaves a State in the parameters
 * along with the sizes of the two buffers the caller must provide. AVIDEMUX_Create moves that
 * State and the index into the caller's index memory, whose address becomes the handle.
 * AVIDEMUX_Process then optionally seeks, and fills the frame buffer with the next chunk that can
 * be handed out.
 */
#include "demux/avi_demux/AviDemux.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <new>
#include <string_view>

#include "common/ByteReader.h"
#include "common/InputFile.h"
#include "common/MediaTypes.h"
#include "demux/avi_demux/AviHeader.h"
#include "demux/payload/AdtsHeader.h"

namespace zelvo::avi {

namespace {

constexpr uint32_t kUsualFrame = 2 << 20;
constexpr uint32_t kLargestFrame = 64 << 20;  // no camera makes larger ones
// The index starts this many bytes into the caller's memory, behind the State; the assertion below
// keeps the two from overlapping.
constexpr uint32_t kMemoryForState = 880;

enum class Kind { kVideo, kAudio, kOther };

struct Entry {
  Kind kind;
  uint32_t offset;
  uint32_t size;
};

struct State {
  InputFile file;
  Header header;
  std::unique_ptr<uint8_t[]> own_index;  // until the caller has given memory for it
  // Refers to own_index at first and to the caller's memory after Create, so it must be set anew
  // before own_index is released.
  std::span<const uint8_t> index;
  uint32_t entries = 0;
  uint32_t last = 0;  // the last that can be handed out
  uint32_t next = 0;
  uint32_t video_frames = 0;  // before the next entry
  uint32_t audio_frames = 0;

  Entry EntryAt(uint32_t number) const;
  uint32_t CodecOf(Kind kind) const { return kind == Kind::kVideo ? header.video_codec : header.audio_codec; }
  // Bytes that go in front of each chunk.
  uint32_t LeadOf(Kind kind) const { return CodecOf(kind) == kCodecAac ? kAdtsHeaderSize : 0; }
  // Added in 64 bits, since a size of 0xFFFFFFFF plus a lead would wrap to a small number in 32
  // and pass.
  bool CanBeHandedOut(const Entry& entry) const {
    return entry.kind != Kind::kOther && uint64_t{entry.size} + LeadOf(entry.kind) <= kLargestFrame &&
           PlaceOf(entry) + entry.size <= file.Size();
  }
  // An entry's offset names the chunk's own header, whose 8 bytes come before the data.
  uint64_t PlaceOf(const Entry& entry) const {
    constexpr uint32_t kChunkHeader = 8;
    return header.movi + entry.offset + kChunkHeader;
  }
  // Steps over the next entry and counts it.
  Entry Advance();
  uint32_t Locate(uint32_t frame);
};
static_assert(sizeof(State) <= kMemoryForState);

constexpr uint32_t kEntrySize = 16;

Entry State::EntryAt(uint32_t number) const {
  ByteReader in(index.subspan(size_t{number} * kEntrySize, kEntrySize));
  // The last two letters tell the kind, the first two number the stream.
  const uint32_t name = in.U32Le() >> 16;
  in.Skip(4);
  const uint32_t offset = in.U32Le();
  const uint32_t size = in.U32Le();
  // The shift drops the underscores as it drops the stream's number, so "00dc" and "01dc" both
  // match.
  constexpr uint32_t kCompressed = FourCC("__dc") >> 16;
  constexpr uint32_t kBitmap = FourCC("__db") >> 16;
  constexpr uint32_t kSound = FourCC("__wb") >> 16;
  const Kind kind = name == kCompressed || name == kBitmap ? Kind::kVideo
                    : name == kSound                       ? Kind::kAudio
                                                           : Kind::kOther;
  return {kind, offset, size};
}

Entry State::Advance() {
  const Entry entry = EntryAt(next++);
  if (entry.kind == Kind::kVideo) ++video_frames;
  if (entry.kind == Kind::kAudio) ++audio_frames;
  return entry;
}

// Counts from the first entry, as the index holds no frame numbers. In the order video, audio,
// video, frame 1 gives next = 2 with one video and one audio frame before it. When the frame isn't
// found, the position stays unchanged.
uint32_t State::Locate(uint32_t frame) {
  uint32_t video = 0, audio = 0;
  for (uint32_t i = 0; i < entries; ++i) {
    const Kind kind = EntryAt(i).kind;
    if (kind == Kind::kVideo && video == frame) {
      next = i;
      video_frames = video;
      audio_frames = audio;
      return kAviOk;
    }
    video += kind == Kind::kVideo ? 1 : 0;
    audio += kind == Kind::kAudio ? 1 : 0;
  }
  return kAviNoFrame;
}

// Where the index begins, among what lies behind the media data, or the file's size.
uint64_t FindIndex(const State& state) {
  constexpr std::string_view kName = "idx1";
  std::array<uint8_t, 16 << 10> piece;
  // Pieces overlap by three bytes, so a name cut by the end of one is whole in the next: one that
  // begins at 16382 is found at 1 after a step of 16381.
  for (uint64_t at = state.header.data_end; at < state.file.Size(); at += piece.size() - kName.size() + 1) {
    const size_t read = state.file.ReadAt(at, piece);
    const void* const found = memmem(piece.data(), read, kName.data(), kName.size());
    if (found) return at + static_cast<size_t>(static_cast<const uint8_t*>(found) - piece.data());
  }
  return state.file.Size();
}

uint32_t OpenFile(const _AVIDEMUX_PARAM_& param, State* state) {
  // 1900 MiB, so that sizes and places within the file fit in 32 bits.
  constexpr uint64_t kMaxFile = 1992294400;
  constexpr uint32_t kHead = (512 << 10) - kMemoryForState;
  // A path that fills the whole array has no terminating zero and can't be opened as a string.
  if (strnlen(param.path, sizeof param.path) == sizeof param.path) return kAviParameter;
  if (!state->file.Open(param.path) || state->file.Size() > kMaxFile) return kAviFileFailure;
  const std::unique_ptr<uint8_t[]> buffer(new (std::nothrow) uint8_t[kHead]);
  if (!buffer) return kAviNoMemory;
  const std::span<const uint8_t> head(buffer.get(), state->file.ReadAt(0, {buffer.get(), kHead}));
  if (const uint32_t result = ReadAviHeader(head, state->file.Size(), &state->header)) return result;
  return state->file.Size() > state->header.data_end ? kAviOk : kAviNoIndex;
}

// Some writers count the places of chunks from the start of the file. The first chunk tells.
bool CountsFromFileStart(const State& state) {
  ByteReader entry(state.index);
  const uint32_t name = entry.U32Le();
  entry.Skip(4);
  const uint32_t offset = entry.U32Le();
  const auto is_at = [&](uint64_t place) {
    uint8_t bytes[4] = {};
    return state.file.ReadAt(place, bytes) == sizeof bytes && ByteReader(bytes).U32Le() == name;
  };
  // Both tests must agree before the usual reading is given up. With movi at 2000, an offset of 4
  // is found at 2004 and stays relative; an offset of 2004 fails at 4004 but matches at 2004, so
  // it counts from the file's start.
  return !is_at(state.header.movi + offset) && is_at(offset);
}

uint32_t ReadIndex(State* state) {
  constexpr uint32_t kHeader = 8;
  const uint64_t begin = FindIndex(*state) + kHeader;
  uint8_t size_field[4] = {};
  state->file.ReadAt(begin - sizeof size_field, size_field);
  // Without an index, begin lies 8 bytes behind the file's end; the minimum then makes this 0
  // instead of letting it wrap. A size field that claims more than the file holds is cut to the
  // rest.
  const uint64_t left = state->file.Size() - std::min(begin, state->file.Size());
  const size_t size = std::min<uint64_t>(ByteReader(size_field).U32Le(), left);
  state->own_index.reset(new (std::nothrow) uint8_t[size]);
  if (!state->own_index) return kAviNoMemory;
  const std::span<uint8_t> index(state->own_index.get(), size);
  if (state->file.ReadAt(begin, index) != size) return kAviFileFailure;
  state->index = index;
  // All of them: headers often count fewer chunks than were written.
  state->entries = static_cast<uint32_t>(state->index.size() / kEntrySize);
  // With movi at 0, PlaceOf serves both ways of counting.
  if (state->entries > 0 && CountsFromFileStart(*state)) state->header.movi = 0;
  return kAviOk;
}

// What the buffer must hold for every chunk.
uint32_t FrameSize(const State& state) {
  uint32_t largest = kUsualFrame;
  for (uint32_t i = 0; i < state.entries; ++i) {
    const Entry entry = state.EntryAt(i);
    if (state.CanBeHandedOut(entry)) largest = std::max(largest, entry.size + state.LeadOf(entry.kind));
  }
  return largest;
}

uint32_t Create(_AVIDEMUX_PARAM_* param, State* state, void** handle) {
  const size_t size = state->index.size();
  if (!param->index_memory || !handle || param->index_memory_size < kMemoryForState + size) return kAviParameter;
  if (state->index.empty()) return kAviFileFailure;
  uint8_t* const memory = param->index_memory + kMemoryForState;
  std::copy_n(state->own_index.get(), size, memory);
  state->index = {memory, size};
  state->own_index.reset();
  // Entries may name the same bytes repeatedly. One pass may hand out at most kMostReadings times
  // the file's size; the entry that would exceed this and those behind it are cut off.
  uint64_t left = kMostReadings * state->file.Size();
  for (uint32_t i = 0; i < state->entries; ++i) {
    const Entry entry = state->EntryAt(i);
    if (!state->CanBeHandedOut(entry)) continue;
    if (entry.size > left) {
      state->entries = i;
      break;
    }
    left -= entry.size;
    state->last = i;
  }
  const Header& header = state->header;
  param->channels = header.channels;
  param->bits_per_sample = header.bits_per_sample;
  param->sample_rate = header.sample_rate;
  param->frame_rate = header.video.scale ? header.video.rate / header.video.scale : 0;
  param->width = header.width;
  param->height = header.height;
  *handle = new (param->index_memory) State(std::move(*state));
  return kAviOk;
}

// Entries that are skipped still count. If video frame 3 can't be handed out, the next one is
// numbered 4 and keeps its proper time.
uint32_t avi_get_one_frame(_AVIDEMUX_PARAM_* param, State& state) {
  Entry entry;
  do {
    if (state.next >= state.entries) return kAviNoFrame;
    entry = state.Advance();
  } while (!state.CanBeHandedOut(entry));

  param->codec = state.CodecOf(entry.kind);
  if (entry.kind == Kind::kVideo) {
    param->video_frame_number = state.video_frames - 1;
    param->time = state.header.video.TimeOf(param->video_frame_number);
  } else {
    param->audio_frame_number = state.audio_frames - 1;
    param->time = state.header.audio.TimeOf(param->audio_frame_number);
  }
  const uint32_t lead = state.LeadOf(entry.kind);
  if (lead > 0) {
    const uint32_t index = AacSampleRateIndex(state.header.sample_rate);
    WriteAdtsHeader(param->frame_buffer, AdtsVersion::kMpeg4, index, state.header.channels, entry.size);
  }
  // The position has already moved on, so after a failed read the next call tries the following
  // chunk.
  if (state.file.ReadAt(state.PlaceOf(entry), {param->frame_buffer + lead, entry.size}) != entry.size)
    return kAviFileFailure;
  // Replaces the buffer size that AVIDEMUX_GetMemSize gave here.
  param->frame_size = lead + entry.size;
  if (param->callback) param->callback(param->frame_buffer, param->frame_size, param->codec);
  // Compared with the last usable entry rather than the count: if 5 is the last, next is 6 after
  // it and the end is told at once, even with unusable entries behind.
  param->end = state.next > state.last ? 1 : 0;
  return kAviOk;
}

uint32_t avi_process(_AVIDEMUX_PARAM_* param, State& state) {
  switch (param->locate) {
    case kAviNextChunk:
      break;
    case kAviByTime:
      // The time becomes a frame number in the parameters, which the next case then looks up.
      if (!state.header.video.ChunkAt(param->locate_time, &param->frame_number)) return kAviNoFrame;
      [[fallthrough]];
    case kAviByNumber:
      if (const uint32_t result = state.Locate(param->frame_number)) return result;
      break;
    default:
      return kAviParameter;
  }
  return avi_get_one_frame(param, state);
}

}  // namespace

}  // namespace zelvo::avi

using namespace zelvo::avi;

uint32_t AVIDEMUX_GetMemSize(_AVIDEMUX_PARAM_* param) {
  if (!param) return kAviParameter;
  param->scratch = nullptr;
  std::unique_ptr<State> state(new (std::nothrow) State);
  if (!state) return kAviNoMemory;
  if (const uint32_t result = OpenFile(*param, state.get())) return result;
  if (const uint32_t result = ReadIndex(state.get())) return result;
  param->index_memory_size = static_cast<uint32_t>(state->index.size() + kMemoryForState);
  param->frame_size = FrameSize(*state);
  param->scratch = state.release();
  return kAviOk;
}

uint32_t AVIDEMUX_Create(_AVIDEMUX_PARAM_* param, void** handle) {
  if (!param || !param->scratch) return kAviParameter;
  // Owned from here on, so the State is freed even when Create refuses; another try needs
  // AVIDEMUX_GetMemSize again.
  const std::unique_ptr<State> state(static_cast<State*>(param->scratch));
  param->scratch = nullptr;
  return Create(param, state.get(), handle);
}

uint32_t AVIDEMUX_Process(_AVIDEMUX_PARAM_* param, void* handle) {
  if (!param || !handle || !param->frame_buffer) return kAviParameter;
  return avi_process(param, *static_cast<State*>(handle));
}

uint32_t AVIDEMUX_Detroy(void* handle) {
  if (!handle) return kAviParameter;
  // Only the destructor runs, because the memory is the caller's to free.
  static_cast<State*>(handle)->~State();
  return kAviOk;
}
