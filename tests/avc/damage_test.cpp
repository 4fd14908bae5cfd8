// Damaged streams: nothing may be read or written where it shouldn't, which the sanitizers see, nothing may hang, and
// the next intact key frame plays. Each repetition goes on with new damage: --gtest_repeat=1000 searches for long.
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "tests/avc/avc_player.h"

using namespace avc_player;

namespace {

constexpr int kStreams = 120;
constexpr size_t kUnits = 12;  // of a stream

std::vector<Stream> load_all() {
  std::vector<std::filesystem::path> files;
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA_DIR "/avc"))
    if (entry.path().extension() == ".264") files.push_back(entry.path());
  // A directory is listed in no particular order. Seeds pick streams by index, so without sorting
  // a reported seed might not bring the same damage back.
  std::sort(files.begin(), files.end());
  std::vector<Stream> streams;
  for (const auto& file : files) streams.push_back(split(read_file(file)));
  return streams;
}

class Damage {
 public:
  // Draws the kind from random_, which therefore has to be declared before kind_. One object does
  // the same kind of damage to all units it is given.
  explicit Damage(unsigned seed) : random_(seed), kind_(Below(6)) {}

  // A limit of zero answers zero, so empty units need no check by the callers.
  size_t Below(size_t limit) { return limit ? random_() % limit : 0; }

  void Do(Bytes& unit, const Stream& other) {
    const size_t at = Below(unit.size());
    const auto place = unit.begin() + static_cast<ptrdiff_t>(at);
    // Ends the range at the unit's end at the latest; with 40 it covers 0 to 39 bytes.
    const auto behind = [&](size_t most) {
      return place + static_cast<ptrdiff_t>(std::min(Below(most), unit.size() - at));
    };
    switch (kind_) {
      case 0:  // anywhere
        for (size_t i = Below(4); i > 0; --i) Flip(unit, Below(unit.size()));
        break;
      case 1:  // in headers
        // Skips the three bytes 0, 0, 1 and hits one of the 14 behind them. Flip ignores places
        // past the end.
        for (size_t i = 1 + Below(3); i > 0; --i) Flip(unit, zelvo::FindStartCode(unit, at) + 3 + Below(14));
        break;
      case 2:
        unit.resize(at);
        break;
      case 3:
        unit.erase(place, behind(40));
        break;
      case 4:
        // Two bytes in three are random, the others 0x00 or 0xFF, since -1 cut to a byte is 0xFF.
        std::generate(place, behind(60), [this] { return static_cast<uint8_t>(Below(3) ? random_() : -Below(2)); });
        break;
      default:  // units in the wrong place
        const Bytes& stray = other.units[Below(other.units.size())];
        unit.insert(unit.begin(), stray.begin(), stray.end());
        break;
    }
  }

 private:
  void Flip(Bytes& unit, size_t at) {
    if (at < unit.size()) unit[at] ^= static_cast<uint8_t>(1 << Below(8));
  }

  std::mt19937 random_;
  const size_t kind_;
};

// Plays the units until the decoder refuses one. Answers how many it was given.
size_t play(Player& player, const std::vector<Bytes>& units, size_t from, Damage& damage) {
  // Counts the refused unit as given, so the caller's loop moves on and can't offer it forever.
  while (from < units.size() && player.Decode(units[from++]) != static_cast<int32_t>(kCodecFatal))
    if (damage.Below(20) == 0) player.Flush();
  return from;
}

class DamagedStreams : public testing::TestWithParam<uint32_t> {};

TEST_P(DamagedStreams, LeaveTheNextKeyFrameWhole) {
  static const std::vector<Stream> streams = load_all();
  // Shared by both thread counts: in a first run one gets seeds 1 to 120, the other 121 to 240.
  static unsigned seed = 0;
  for (int i = 0; i < kStreams; ++i) {
    SCOPED_TRACE(testing::Message() << "seed " << ++seed);
    Damage damage(seed);
    const Stream& stream = streams[damage.Below(streams.size())];
    // Copies, because the streams are kept for later rounds and must stay intact.
    std::vector<Bytes> units(stream.units.begin(),
                             stream.units.begin() + static_cast<ptrdiff_t>(std::min(kUnits, stream.units.size())));
    for (Bytes& unit : units)
      if (damage.Below(3) == 0) damage.Do(unit, streams[damage.Below(streams.size())]);

    Options options;
    options.threads = GetParam();
    options.watermark = true;
    // Declared before the player, whose destructor may still deliver pictures into it.
    std::vector<uint32_t> pictures;
    const Player::Sink sink = [&](Picture& picture) { pictures.push_back(crc32(planes(picture))); };
    auto player = std::make_unique<Player>(stream.format, options, sink);
    for (size_t at = 0; at < units.size();) {
      at = play(*player, units, at, damage);
      if (options.threads > 1) player = std::make_unique<Player>(stream.format, options, sink);
    }
    // Has to come before the clearing, or late pictures of damaged units would be taken for those
    // of the intact ones.
    player->Flush();
    pictures.clear();
    player->Decode(stream.units[0]);
    // A stream of a single unit plays that unit again, as 1 % 1 is 0.
    player->Decode(stream.units[1 % stream.units.size()]);
    player->Flush();
    const std::vector<uint32_t> after = std::move(pictures);
    pictures.clear();
    // The measure is a decoder that never saw damage: given the same two units, it must deliver
    // the same pictures in the same order.
    Player fresh(stream.format, options, sink);
    fresh.Decode(stream.units[0]);
    fresh.Decode(stream.units[1 % stream.units.size()]);
    fresh.Flush();
    EXPECT_EQ(after, pictures);
  }
}
INSTANTIATE_TEST_SUITE_P(, DamagedStreams, testing::Values(1, 3));

TEST(DamagedPictures, ShowNothingOfWhatTheMemoryHeld) {
  static const std::vector<Stream> streams = load_all();
  static unsigned seed = 0;
  for (int i = 0; i < kStreams; ++i) {
    Damage damage(++seed);
    const Stream& stream = streams[damage.Below(streams.size())];
    std::vector<Bytes> units;
    for (size_t k = 0; k < std::min(kUnits, stream.units.size()); ++k) {
      // Leaves out about one unit in six, so later ones may lack the pictures they refer to. The
      // first one is never left out, though it may be damaged.
      if (k > 0 && damage.Below(6) == 0) continue;
      units.push_back(stream.units[k]);
      if (damage.Below(3) == 0) damage.Do(units.back(), stream);
    }
    // Plays the same units with the decoder's memory filled with the given byte. A picture showing
    // memory that was never written would differ between the two fillings.
    const auto pictures_with = [&](uint8_t dirt) {
      std::vector<uint32_t> pictures;
      Player player(stream.format, {.dirt = dirt},
                    [&](Picture& picture) { pictures.push_back(crc32(planes(picture))); });
      for (const Bytes& unit : units) player.Decode(unit);
      return pictures;
    };
    EXPECT_EQ(pictures_with(0), pictures_with(0xDB)) << "seed " << seed;
  }
}

}  // namespace
