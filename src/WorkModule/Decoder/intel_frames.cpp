/*
 * Parses the sections of analysis data that come beside the pictures into plain structs, one
 * function for each kind. The functions share no state, and each checks its input before it writes
 * the result, so a section that is refused leaves the caller's struct as it was. Byte order
 * differs by kind: text, motion and fisheye are little-endian, while device, picture info and
 * eagle eye are big-endian.
 */
#include "src/WorkModule/Decoder/intel_frames.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/ByteReader.h"

namespace {

using zelvo::ByteReader;

constexpr uint8_t kTextMagic[] = {'T', 'E', 'X', 'T'};

// Words and bytes of the header add up to one of its own words.
uint32_t TextCheckSum(std::span<const uint8_t> header) {
  // The width of each read matters, as the same bytes give another sum when added singly. The
  // fields are a word at 0, five half words from 4, bytes 14 to 27, two half words at 28 and three
  // words from 32, which ends at 44, just before the stored sum.
  ByteReader reader(header);
  uint32_t sum = reader.U32Le();
  for (int i = 0; i < 5; ++i) sum += reader.U16Le();
  while (reader.Position() < 28) sum += reader.U8();
  sum += reader.U16Le();
  sum += reader.U16Le();
  for (int i = 0; i < 3; ++i) sum += reader.U32Le();
  return sum;
}

bool SetLine(IntelTextLine* line, std::span<const uint8_t> text) {
  // A text may fill the whole field, and then no zero follows it.
  if (text.size() > sizeof(line->text)) return false;
  std::memset(line->text, 0, sizeof(line->text));
  std::copy(text.begin(), text.end(), line->text);
  return true;
}

// Lines with attributes, in units of the header's scales.
bool ReadScaledText(std::span<const uint8_t> frame, IntelText* text) {
  constexpr uint32_t kHeaderSize = 48;
  constexpr uint32_t kLineHeader = 32;
  if (frame.size() < kHeaderSize) return false;
  ByteReader reader(frame);
  text->magic = reader.U32Be();
  text->header[0] = reader.U16Le();
  reader.Skip(2);
  text->header[1] = reader.U16Le();
  text->header[2] = reader.U16Le();
  text->count = reader.U16Le();
  reader.Seek(28);
  text->header_end[0] = reader.U16Le();
  text->header_end[1] = reader.U16Le();
  text->x_scale = reader.U32Le();
  text->y_scale = reader.U32Le();
  const uint32_t length = reader.U32Le();
  // The length includes the header; below 48 the subtraction for the lines would wrap. The frame
  // may be longer, and the rest is ignored. The stored sum is read last, when the reader stands at
  // 44.
  if (text->count > ZELVO_MOST_TEXT_LINES || length < kHeaderSize || length > frame.size() ||
      reader.U32Le() != TextCheckSum(frame.first(kHeaderSize - 4))) {
    return false;
  }
  ByteReader lines(frame.subspan(kHeaderSize, length - kHeaderSize));
  // Here the bytes end the loop and not the count, so the end of the array needs its own test.
  for (IntelTextLine* line = text->line; lines.Left() > 0; ++line) {
    if (line == std::end(text->line)) return false;
    // Positions are thousandths of the scale: 500 with a scale of 1920 gives 960. The product can
    // exceed 32 bits.
    line->x = static_cast<uint32_t>(uint64_t{lines.U32Le()} * text->x_scale / 1000);
    line->y = static_cast<uint32_t>(uint64_t{lines.U32Le()} * text->y_scale / 1000);
    const uint32_t size = lines.U16Le();
    line->attribute = lines.U8();
    // 11 bytes of the line's header are read by now; this goes to its end.
    lines.Skip(kLineHeader - 11);
    // The size includes the line's header, so it must be tested before the subtraction.
    if (size < kLineHeader) return false;
    line->length = size - kLineHeader;
    if (!SetLine(line, lines.Take(line->length)) || !lines.Ok()) return false;
  }
  return true;
}

bool ReadPlainText(std::span<const uint8_t> frame, IntelText* text) {
  constexpr uint32_t kLineHeader = 16;
  ByteReader reader(frame);
  text->magic = ZELVO_PLAIN_TEXT;
  text->header[1] = reader.U16Le();
  text->header[2] = reader.U16Le();
  text->count = reader.U16Le();
  reader.Seek(20);
  text->x_scale = reader.U32Le();
  text->y_scale = reader.U32Le();
  // Unlike the scaled form, the stated length must match the frame exactly.
  if (text->count > ZELVO_MOST_TEXT_LINES || reader.U32Le() != frame.size()) return false;
  for (uint32_t i = 0; i < text->count; ++i) {
    IntelTextLine& line = text->line[i];
    line.x = reader.U32Le();
    line.y = reader.U32Le();
    const uint32_t size = reader.U16Le();
    reader.Skip(kLineHeader - 10);
    if (size < kLineHeader || !SetLine(&line, reader.Take(size - kLineHeader))) return false;
  }
  return reader.Ok();
}

}  // namespace

uint32_t ReadMotion(std::span<const uint8_t> frame, _MOTION_DETECT_INFO* motion) {
  constexpr uint32_t kHeaderSize = 16;
  if (frame.size() < kHeaderSize) return MP_E_PARAMETER;
  ByteReader reader(frame);
  if (reader.U32Le() != kHeaderSize) return MP_E_DECODE;
  _MOTION_DETECT_INFO header;
  header.reference_width = reader.U16Le();
  header.reference_height = reader.U16Le();
  header.cell_width = reader.U16Le();
  header.cell_height = reader.U16Le();
  header.columns = reader.U16Le();
  header.rows = reader.U16Le();
  // One bit per column, in rows padded to 4 bytes: 88 columns give 119 / 8 = 14, rounded down to
  // 12 bytes, and 97 columns give 16.
  const uint32_t row_size = (header.columns + 31) / 8 & ~3u;
  if (row_size > ZELVO_MOTION_ROW_SIZE || header.rows > ZELVO_MOST_MOTION_ROWS) return MP_E_DECODE;
  if (reader.Left() < size_t{header.rows} * row_size) return MP_E_PARAMETER;
  // Rows lie closely packed in the frame but at a fixed distance in the struct, so what they don't
  // fill has to be zero.
  std::memset(header.row, 0, sizeof(header.row));
  for (uint32_t i = 0; i < header.rows; ++i) {
    const auto row = reader.Take(row_size);
    std::copy(row.begin(), row.end(), header.row[i]);
  }
  *motion = header;
  return MP_OK;
}

uint32_t ReadText(std::span<const uint8_t> frame, IntelText* text) {
  // Begins with the old contents, so fields that a form doesn't carry keep their values.
  IntelText read = *text;
  const bool is_scaled = frame.size() >= 4 && std::equal(kTextMagic, std::end(kTextMagic), frame.begin());
  if (!(is_scaled ? ReadScaledText(frame, &read) : ReadPlainText(frame, &read))) return MP_E_DECODE;
  *text = read;
  return MP_OK;
}

uint32_t ReadDevice(std::span<const uint8_t> frame, IntelDevice* device) {
  if (frame.size() < sizeof(IntelDevice)) return MP_E_ORDER;
  ByteReader reader(frame);
  IntelDevice read;
  read.type = reader.U16Be();
  read.length = reader.U16Be();
  // The length counts units of 8 bytes: a frame of 64 bytes has to say 8.
  if (read.length * 8u != frame.size()) return MP_E_NOT_SUPPORTED;
  for (uint32_t& value : read.value) value = reader.U32Be();
  for (uint8_t& byte : read.state) byte = reader.U8();
  for (uint8_t& byte : read.address) byte = reader.U8();
  *device = read;
  return MP_OK;
}

uint32_t ReadPictureInfo(std::span<const uint8_t> frame, IntelPictureInfo* info) {
  constexpr uint32_t kHeaderSize = 8;
  if (frame.size() < kHeaderSize) return MP_E_PARAMETER;
  info->value = static_cast<uint32_t>(frame[0] << 8 | frame[1]);
  info->type = frame[2] & 0x7F;
  // Sizes come in units of 4, so 44 means 176; the positions below are hundredths, so 50 means
  // 0.5.
  info->width = frame[5] * 4u;
  info->height = frame[6] * 4u;
  info->x = static_cast<float>(frame[3]) / 100.0f;
  info->y = static_cast<float>(frame[4]) / 100.0f;
  info->length = static_cast<uint32_t>(frame.size()) - kHeaderSize;
  return MP_OK;
}

uint32_t ReadFisheye(std::span<const uint8_t> frame, IntelCircle* circle) {
  ByteReader reader(frame);
  reader.Skip(2);
  const float width = reader.U16Le();
  const float height = reader.U16Le();
  const float x = static_cast<float>(reader.U16Le()) / 1000.0f * width;
  const float y = static_cast<float>(reader.U16Le()) / 1000.0f * height;
  const float radius = static_cast<float>(reader.U16Le()) / 1000.0f * width;
  if (!reader.Ok()) return MP_E_PARAMETER;
  // No circle is given, and the previous one stays. A width or height of 0 also ends here, since
  // it makes x or y 0, so the divisions below can't meet it.
  if (x == 0 || y == 0 || radius == 0) return MP_OK;
  *circle = {(x - radius) / width,  (x + radius) / width,         (y - radius) / height,
             (y + radius) / height, static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
  return MP_OK;
}

uint32_t ReadEagleEye(std::span<const uint8_t> frame, IntelEagleEye* eagle_eye) {
  constexpr size_t kViewSize = 20;
  ByteReader reader(frame);
  const uint32_t first = reader.U32Be();
  const uint32_t second = reader.U32Be();
  if (!reader.Ok()) return MP_E_PARAMETER;
  eagle_eye->value[0] = first;
  eagle_eye->value[1] = second;
  for (auto& view : eagle_eye->view) {
    // A shorter frame simply holds fewer views; the others keep their values.
    if (reader.Left() < kViewSize) break;
    view.value[0] = static_cast<float>(reader.U32Be());
    for (int i = 1; i < 5; ++i) {
      // Signed thousandths: 0xFFFFFE0C is -500 and gives -0.5. Without the cast to int32_t it
      // would become a huge positive number.
      view.value[i] = static_cast<float>(static_cast<int32_t>(reader.U32Be())) / 1000.0f;
    }
  }
  return MP_OK;
}
