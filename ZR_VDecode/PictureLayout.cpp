/*
 * Closes decoded pictures up into one gapless block. PlanesInRoom hands a codec planes with room
 * for whole macroblocks; after decoding, PackPicture runs PackPlane over luma, Cr and Cb in turn,
 * each beginning where the last one ended. JoinPlanes instead sets the chroma planes where packing
 * would put them. ReadWatermark stands apart and only cuts the head off a record.
 */
#include "ZR_VDecode/PictureLayout.h"

#include <cstddef>
#include <cstring>

namespace {

struct PlanePart {
  const uint8_t* samples;
  size_t row;
  size_t rows;
  size_t left;
  size_t top;
  size_t width;
  size_t height;
};

// Every row moves towards the front, so that rows copied in order never overwrite one still to come.
uint8_t* PackPlane(const PlanePart& part, size_t fields, uint8_t* to) {
  const size_t lines = part.height / fields;
  for (size_t field = 0; field < fields; ++field) {
    // With stacked fields each field has half the rows and half the crop. At 1088 rows and a
    // height of 1080 the second field begins at row 544 and 540 lines of each are copied.
    const uint8_t* from = part.samples + (field * (part.rows / fields) + part.top / fields) * part.row + part.left;
    if (part.row == part.width) {
      if (to != from) std::memmove(to, from, lines * part.width);
      to += lines * part.width;
      continue;
    }
    for (size_t line = 0; line < lines; ++line, from += part.row, to += part.width) std::memmove(to, from, part.width);
  }
  return to;
}

}  // namespace

_VEK_VIDEO_DECODER_PICTURE_PLANES PlanesInRoom(uint8_t* room, uint32_t width, uint32_t height) {
  // For 1920x1080 this is 1920 * 1088 = 2088960, so Cr begins there and Cb at 2611200.
  const size_t luma = ((size_t{width} + 15) & ~size_t{15}) * ((size_t{height} + 15) & ~size_t{15});
  return {room, room + luma + luma / 4, room + luma};
}

void JoinPlanes(_VEK_VIDEO_DECODER_PICTURE_PLANES& planes, uint32_t width, uint32_t height) {
  planes.cr = planes.y + size_t{width} * height;
  planes.cb = planes.cr + size_t{width / 2} * (height / 2);
}

void PackPicture(const CodedPicture& coded, uint8_t* picture) {
  const PlanePart luma = {coded.planes.y, coded.row, coded.rows, coded.left, coded.top, coded.width, coded.height};
  PlanePart chroma = {nullptr,      luma.row / 2,   luma.rows / 2,  luma.left / 2,
                      luma.top / 2, luma.width / 2, luma.height / 2};
  uint8_t* to = PackPlane(luma, coded.fields, picture);
  chroma.samples = coded.planes.cr;
  to = PackPlane(chroma, coded.fields, to);
  chroma.samples = coded.planes.cb;
  PackPlane(chroma, coded.fields, to);
}

// The payload points into the record and lives no longer than it; a foreign magic or a bare head
// gives an empty one.
WatermarkPayload ReadWatermark(const uint8_t* record, int32_t length) {
  constexpr int32_t kHead = 6;  // magic and payload length
  if (!record || length <= kHead) return {};
  if (std::memcmp(record, "ZWMI", 4) != 0 && std::memcmp(record, "UWMI", 4) != 0) return {};
  return {record + kHead, static_cast<uint32_t>(length - kHead)};
}
