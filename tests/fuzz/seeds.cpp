// fuzz_seeds OUT [FOLDER...]: writes the seeds of each search into a folder of its name below OUT. They are made of the
// test data, of the files in those further folders, and of what the writers write.

#include "tests/fuzz/Seeds.h"

#include <fstream>

#include "common/IntelInfo.h"
#include "tests/fuzz/Options.h"
#include "tests/support/Md5.h"
#include "tests/writers/ElementaryStream.h"

namespace fuzz {
namespace {

// main sets this before it calls a writer; WriteSeed puts each search's folder below it.
std::filesystem::path g_out;

}  // namespace

void WriteSeed(const std::string& search, writers::ByteString seed, Bytes options) {
  // The cut comes before the options are added, so they stay whole at the end of even the longest
  // seed.
  seed.resize(std::min(seed.size(), kLargestSeed));
  seed.Add(options);
  std::filesystem::create_directories(g_out / search);
  // The name is the hash of the content, so equal seeds fall into one file.
  std::ofstream out(g_out / search / Md5(seed), std::ios::binary);
  out.write(reinterpret_cast<const char*>(seed.data()), static_cast<std::streamsize>(seed.size()));
  // A failed open, write or flush all leave the stream in a failed state, so this one check covers
  // the three.
  if (!out.flush()) throw std::runtime_error("cannot write below " + g_out.string());
}

// Goes by the name alone: a file that fits none of the patterns leaves the list of codecs empty,
// and nothing is written.
void WriteAudioSeeds(const std::filesystem::path& file) {
  const std::string name = file.filename();
  std::vector<uint32_t> codecs;
  uint8_t kilobits = 16;
  if (name.ends_with(".aac")) codecs.assign({kAdecAac});
  if (name.ends_with(".mp2") || name.ends_with(".mp3")) codecs.assign({kAdecMpegAudio, kAdecMpegAudioPaced});
  if (name.ends_with(".al")) codecs.assign({kAdecG711A, kAdecG711U});
  if (name.starts_with("g722") && name.ends_with(".bin")) codecs.assign({kAdecG722});
  if (name.starts_with("g726_") && name.ends_with(".bin")) {
    codecs.assign({kAdecG726, kAdecG726_16});
    // The digit behind "g726_" sets the rate: '4' gives 32.
    kilobits = static_cast<uint8_t>(8 * (name[5] - '0'));
  }
  for (const uint32_t codec : codecs) {
    const writers::ByteString sound = writers::ReadFile(file);
    for (const size_t piece : {80, 700}) {
      writers::ByteString seed;
      // At most six pieces go in and the last may be short: 200 bytes of sound become 80, 80 and
      // 40.
      for (size_t at = 0; at < std::min(sound.size(), 6 * piece); at += piece) {
        seed.Add(Bytes(sound).subspan(at, std::min(piece, sound.size() - at))).Add(kSeparator);
      }
      WriteSeed("audio", seed, AudioOptions{IndexOf(kAudioCodecs, codec), kilobits});
    }
  }
}

// The records are short and their parsers forgiving: from a good beginning the search finds the rest.
void WriteAnalysisSeeds() {
  using writers::ByteString;
  const ByteString beginnings[] = {
      {0, 2},
      {0xFF, 0xFF, 4, 0, 2},
      {1, 2, 0, 16, 0, 3, 0, 0, 2, 1},
      {1, 2, 0, 16, 0, 4, 0, 0, 2, 1},
      {'T', 'E', 'X', 'T'},
      ByteString().Little(1, 2).Little(2, 2).Little(1, 2).Fill(0, 14).Little(10, 4).Little(20, 4).Little(52, 4),
      ByteString().Little(16, 4).Little(352, 2).Little(288, 2).Little(16, 2).Little(16, 2).Little(22, 2).Little(18, 2),
  };
  for (uint8_t kind = 0; kind < std::size(kAnalysisKinds); ++kind) {
    for (const ByteString& beginning : beginnings) {
      for (const uint8_t filling : {0x00, 0x23}) {
        // The size counts the beginning and its filling, not the two bytes in front. Zeros fill up
        // to 100 bytes and 0x23 up to 700, but type 0x102 gets just the size of its record.
        const size_t size = kAnalysisKinds[kind].type == 0x102 ? sizeof(_INTEL_INFO::thermal) : filling ? 700 : 100;
        WriteSeed("analysis", ByteString{kind, 1}.Add(beginning).Fill(filling, size - beginning.size()),
                  AnalysisOptions{});
      }
    }
  }
}

}  // namespace fuzz

int main(int argc, char** argv) try {
  if (argc < 2) throw std::runtime_error("usage: fuzz_seeds OUT [FOLDER...]");
  fuzz::g_out = argv[1];
  std::vector<std::filesystem::path> folders(argv + 2, argv + argc);
  folders.insert(folders.begin(), TEST_DATA_DIR);
  for (const auto& folder : folders) {
    std::vector<std::filesystem::path> files(std::filesystem::recursive_directory_iterator(folder), {});
    // Folders are listed in no fixed order. WriteVideoSeeds hands out features and threads by a
    // count that runs on from file to file, so without sorting the seeds could differ between
    // runs.
    std::ranges::sort(files);
    for (const auto& file : files) {
      fuzz::WriteVideoSeeds(file);
      fuzz::WriteAudioSeeds(file);
      fuzz::WriteContainerSeeds(file);
    }
  }
  fuzz::WriteRecordedSeeds();
  fuzz::WriteAnalysisSeeds();
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
