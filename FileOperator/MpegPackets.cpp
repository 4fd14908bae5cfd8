/*
 * Cuts program and transport streams into packets with the help of a demuxer, and picks the main
 * video out of their payloads. The constructor shows the demuxer the maps first, before any packet
 * is asked for. Next then offers it the buffered data again and again, and refills the buffer
 * whenever they hold no whole packet.
 */
#include "FileOperator/MpegPackets.h"

#include <algorithm>
#include <utility>

#include "common/MediaTypes.h"
#include "common/StartCode.h"

bool IsTransportVideo(uint32_t codec) {
  return IsVideoCodec(codec) && codec != kCodecHevc && codec != kCodecSvac;
}

void MainVideo::Take(const _MPEG2_DEMUX_OUTPUT_& payload, zelvo::FrameFinder::Place place) {
  left_.reset();
  if (payload.stream_key != stream_key_) {
    // The lowest stream id wins: while 0xE0 is followed, 0xE1 is passed over, but 0xE0 takes over
    // from 0xE1. The same id under a new key is a continuation, so the old finder is kept for its
    // last frame. The next call drops it, so frames must be fetched in between.
    if (stream_key_ && payload.stream_id > stream_id_) return;
    if (payload.stream_id == stream_id_) left_ = std::move(finder_);
    finder_ = {};
    stream_key_ = payload.stream_key;
    stream_id_ = payload.stream_id;
  }
  finder_.Add(payload, place);
}

MpegPackets::MpegPackets(const zelvo::InputFile& file, uint32_t system, uint64_t begin)
    : system_(system), buffer_(file, begin) {
  MPEG2_DEMUX_PARAM param = {};
  param.system = system;
  param.programs = kMpeg2Programs;
  param.streams = 16;
  MPEG2Demux_GetMemSize(&param);
  // Words of eight bytes keep the memory aligned, and the extra one makes up for the division: 20
  // bytes take 3 words.
  memory_.resize(param.memory_size / sizeof(uint64_t) + 1);
  param.memory = memory_.data();
  MPEG2Demux_Create(&param, &demux_);
  while (buffer_.Data().size() < kMpeg2MostBeforeMap && buffer_.Refill()) {
    if (MPEG2Demux_ReadMaps(buffer_.Data().data(), static_cast<uint32_t>(buffer_.Data().size()), demux_)) break;
  }
}

// Moves to the next start code of a program stream.
bool MpegPackets::FindPacket() {
  for (;;) {
    const auto data = buffer_.Data();
    for (const zelvo::Unit unit : zelvo::Units(data)) {
      if (unit[0] < 0xBA) continue;
      buffer_.Skip(unit.Offset());
      return true;
    }
    // The last three bytes stay, as a start code may be cut by the end of the block.
    buffer_.Skip(data.size() - std::min<size_t>(data.size(), 3));
    if (!buffer_.Refill()) return false;
  }
}

bool MpegPackets::Next(Packet* packet) {
  for (;;) {
    if (system_ == kMpeg2ProgramStream && !FindPacket()) return false;
    const auto data = buffer_.Data();
    // The jump is reported with the first data behind it. The buffer is empty right after a move,
    // and the mark would be lost on that call.
    MPEG2_DEMUX_PROCESS_PARAM process = {data.data(), static_cast<uint32_t>(data.size()), 0, nullptr,
                                         !data.empty() && std::exchange(jumped_, false)};
    MPEG2Demux_Process(&process, demux_);
    const size_t used = data.size() - process.remaining;
    const bool is_whole = system_ == kMpeg2ProgramStream || used >= kTransportPacket;
    if (used && is_whole) {
      // What was used may begin with damaged data; the packet is its last 188 bytes. With 200
      // used, it begins 12 bytes further on.
      const size_t size = system_ == kMpeg2ProgramStream ? used : kTransportPacket;
      *packet = {buffer_.Position() + used - size, data.subspan(used - size, size), process.output};
      buffer_.Skip(used);
      buffer_.Found();
      return true;
    }
    buffer_.Skip(used);
    if (!buffer_.Refill()) return false;
  }
}
