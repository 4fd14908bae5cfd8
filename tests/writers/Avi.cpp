/*
 * Builds a small AVI file in memory from nested chunks. The headers describe one H.264 stream, the
 * movi list holds the frame once, and the index lists that one chunk count times.
 */
#include "tests/writers/Avi.h"

namespace writers {

namespace {

ByteString Chunk(const char* name, const ByteString& data) {
  return Text(name).Little(data.size(), 4).Add(data);
}

// The name of the list is part of its data, so the size counts those four bytes too.
ByteString List(const char* name, const ByteString& data) {
  return Chunk("LIST", Text(name).Add(data));
}

}  // namespace

ByteString WriteSharedChunk(uint16_t width, uint16_t height, const ByteString& frame, uint32_t count) {
  // 40000 microseconds a picture are 25 pictures a second, the same as rate 25 over scale 1 in the
  // stream header.
  const ByteString file = ByteString().Little(40000, 4).Fill(0, 12).Little(count, 4).Fill(0, 4).Little(1, 8);
  const ByteString main = ByteString(file).Little(width, 4).Little(height, 4).Fill(0, 16);
  const ByteString video = Text("vidsH264").Fill(0, 12).Little(1, 4).Little(25, 4).Fill(0, 4).Little(count, 4);
  const ByteString format = ByteString().Little(40, 4).Little(width, 4).Little(height, 4).Little(0x180001, 4);
  const ByteString stream =
      Chunk("strh", ByteString(video).Fill(0, 20)).Add(Chunk("strf", ByteString(format).Add(Text("H264")).Fill(0, 20)));
  ByteString index;
  // Offsets count from the word movi, so the chunk right behind it is at 4. Flag 16 marks a key
  // frame.
  for (uint32_t i = 0; i < count; ++i) index.Add(Text("00dc")).Little(16, 4).Little(4, 4).Little(frame.size(), 4);
  return Chunk("RIFF", Text("AVI ")
                           .Add(List("hdrl", Chunk("avih", main).Add(List("strl", stream))))
                           .Add(List("movi", Chunk("00dc", frame)))
                           .Add(Chunk("idx1", index)));
}

}  // namespace writers
