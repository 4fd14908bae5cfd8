/*
 * Walks the boxes at the top level of a file, reading just their headers, and answers where the
 * first one of a wanted type lies.
 */
#include "demux/iso_demux/FindMovie.h"

#include "common/ByteReader.h"
#include "demux/iso_demux/Boxes.h"
#include "demux/iso_demux/IsoDemux.h"

namespace zelvo::iso {

namespace {

// The first one at the top level.
bool FindBox(const InputFile& file, uint32_t wanted, MoviePlace* place) {
  constexpr uint64_t kLongHeader = 16;
  for (uint64_t at = 0; at < file.Size();) {
    uint8_t header[kLongHeader];
    ByteReader in(header, file.ReadAt(at, header));
    uint64_t size = in.U32Be();
    const uint32_t type = in.U32Be();
    if (!in.Ok()) break;
    uint64_t least = Box::kHeader;
    if (size == 0) size = file.Size() - at;  // the last box
    if (size == 1) {
      size = in.U64Be();
      least = kLongHeader;
    }
    // A size below its own header would stall or misplace the walk, and comparing with what is
    // left keeps at + size from overflowing: with 100 bytes left, a size of 101 ends the search.
    if (size < least || size > file.Size() - at) break;
    if (type == wanted) {
      *place = {at, size};
      return true;
    }
    at += size;
  }
  return false;
}

}  // namespace

uint32_t get_moov_size(const InputFile& file, MoviePlace* movie) {
  return FindBox(file, FourCC("moov"), movie) ? kIsoOk : kIsoFileFailure;
}

bool HasFragments(const InputFile& file) {
  MoviePlace fragment;
  return FindBox(file, FourCC("moof"), &fragment);
}

}  // namespace zelvo::iso
