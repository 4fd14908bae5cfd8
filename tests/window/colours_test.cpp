// Streams name how their samples stand for colours. ffmpeg made these from the same picture.
#include <Zelvoctl.h>
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>

#include "tests/support/VirtualScreen.h"
#include "tests/support/WaitFor.h"
#include "tests/writers/MpegSystems.h"
#include "tests/writers/TemporaryFile.h"

namespace {

constexpr int kWidth = 160, kHeight = 96;
// The two darkest lie below 16, where black begins in limited range. Full range taken for limited
// would turn 0x0F into 0, well beyond the rounding allowed.
constexpr uint32_t kStripes[] = {0x040404, 0x0F0F0F, 0xC02020, 0x20A040, 0x283CC8};
constexpr int kCount = std::size(kStripes);

int Difference(uint32_t a, uint32_t b) {
  int most = 0;
  // The largest difference of a channel counts, not the sum: 0x040404 and 0x0F0F0F are 11 apart.
  // The casts keep a negative difference from wrapping.
  for (const int shift : {0, 8, 16}) most = std::max(most, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
  return most;
}

// A recorder's, of the same picture again and again.
writers::ByteString JpegRecording() {
  std::ifstream file(TEST_DATA_DIR "/window/colours_picture.jpg", std::ios::binary);
  writers::ByteString picture;
  picture.assign(std::istreambuf_iterator<char>(file), {});
  writers::MakerInfo info;
  info.width = kWidth;
  info.height = kHeight;
  // 0xE0 has to be the number of the packets written below, since the map is what ties them to
  // their codec.
  const writers::ByteString map =
      writers::WriteProgramMap(writers::DeviceDescriptors(info), {{0xB1, 0xE0, 0, writers::VideoDescriptor(info)}});
  writers::ByteString out;
  for (uint32_t i = 0; i < 5; ++i) {
    // The clock has 90000 ticks a second, so 3600 make 40 ms, or 25 pictures a second.
    const uint64_t time = 90000 + i * 3600;
    out.Add(writers::WritePack(time, i)).Add(map);
    out.Add(writers::WritePes(0xE0, picture, {.pts = time, .frame_end = true}));
  }
  return out;
}

TEST(Colours, AreThoseThatTheStreamNames) {
  constexpr int kRounding = 4;  // levels, of samples and of quantisers
  VirtualScreen& screen = VirtualScreen::Shared();
  const writers::TemporaryFile jpeg(JpegRecording());
  const std::string folder = TEST_DATA_DIR "/window/colours_";
  void* const window = screen.Open(10, 10, kWidth, kHeight);
  int port = -1;
  ASSERT_TRUE(Zelvo_GetPort(&port));
  for (const std::string& path :
       {folder + "untagged.mp4", folder + "full.mp4", folder + "hd.mp4", folder + "hevc_full.mp4",
        folder + "hevc_wide.mp4", folder + "mpeg2.ts", std::string(jpeg.Path())}) {
    SCOPED_TRACE(path);
    ASSERT_TRUE(Zelvo_OpenFile(port, path.c_str()));
    ASSERT_TRUE(Zelvo_Play(port, window));
    // The window shows nothing until playing has begun, so the shot waits for the third frame. The
    // JPEG recording has five.
    ASSERT_TRUE(WaitFor([&] { return Zelvo_GetPlayedFrames(port) > 2; }));
    const auto shot = screen.Look(window);
    for (int i = 0; i < kCount; ++i) {
      // The middle of each stripe, away from blurred edges: in a shot 160 wide these are columns
      // 16, 48, 80, 112 and 144.
      const uint32_t seen = shot.Rgb((2 * i + 1) * shot.width / (2 * kCount), shot.height / 2);
      EXPECT_LE(Difference(seen, kStripes[i]), kRounding) << std::hex << seen << " for " << kStripes[i];
    }
    Zelvo_CloseFile(port);
  }
  Zelvo_FreePort(port);
  screen.Close(window);
}

}  // namespace
