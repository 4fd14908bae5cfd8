// The small player, as a script uses it: by its status and its last line.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <cstdio>
#include <string>

namespace {

// Runs the player through a shell and judges it from outside, by its exit status and what it
// prints. The helper changes to the test data first, so the arguments are relative paths, and it
// captures standard output alone. Where messages matter, the arguments send standard error there
// too; where samples are counted, they throw it away.
struct Outcome {
  int status;
  std::string output;
};

Outcome Shell(const std::string& arguments) {
  const std::string command = "cd '" TEST_DATA_DIR "/player' && '" ZELVOPLAY "' " + arguments;
  std::FILE* pipe = popen(command.c_str(), "r");
  std::string output;
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  const int status = pclose(pipe);
  // A process that was ended by a signal gives -1, which no case expects, so a crash can't pass
  // for an ordinary failure.
  return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, output};
}

TEST(Zelvoplay, SaysWhatItPlayedOrWhyNot) {
  const struct {
    const char* arguments;
    int status;
    const char* line;
  } cases[] = {
      {"--pictures /dev/null plain.mp4", 0, "pictures 50 352x288, sound 0 ms\n"},
      {"--stream --pictures /dev/null reordered.ts", 0, "pictures 50 352x288, sound 0 ms\n"},
      {"--pictures /dev/null ../order/ten_bits.mp4", 1,
       "frames were lost: the video can't be decoded at 0 ms\nnothing in ../order/ten_bits.mp4 could be decoded\n"},
      {"--pictures /dev/null none", 1, "cannot read none\n"},
      {"--stream --pictures /dev/null .", 1, "cannot read .\n"},
      {"--pictures /dev/null make.sh", 1, "cannot open make.sh: its format is not supported\n"},
      {"--stream --pictures /dev/null make.sh", 1, "nothing in make.sh could be decoded\n"},
      {"--pictures /dev/full plain.mp4", 1, "cannot write\n"},
  };
  for (const auto& c : cases) {
    const Outcome outcome = Shell(std::string(c.arguments) + " 2>&1");
    EXPECT_EQ(outcome.status, c.status) << c.arguments;
    // Compares the end of the output, so lines printed earlier don't matter.
    EXPECT_TRUE(outcome.output.ends_with(c.line)) << c.arguments << ": " << outcome.output;
  }
}

TEST(Zelvoplay, WritesPicturesAndSoundToStandardOutput) {
  const size_t sound = Shell("--stream --sound - plain.ts 2>/dev/null").output.size();
  const Outcome both = Shell("--stream --pictures - --sound - plain.ts 2>/dev/null");
  EXPECT_EQ(both.status, 0);
  EXPECT_GT(sound, 0u);
  // Both outputs share one pipe, so their sizes add up: 50 pictures of 352 * 288 * 3 / 2 = 152064
  // bytes, and the sound as measured alone.
  EXPECT_EQ(both.output.size(), size_t{50} * 352 * 288 * 3 / 2 + sound);
}

}  // namespace
