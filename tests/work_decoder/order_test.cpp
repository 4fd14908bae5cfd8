/*
 * Checks in which order, and how late, CBFrameList lets decoded pictures go. Read makes a picture
 * from each word of a case, and Play gives it to a fresh list, drains the list after each picture
 * and writes down what came out. The full stops show which input released a picture, so a
 * comparison of strings covers delay as well as order.
 */
#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "src/WorkModule/Decoder/BFrameList.h"

namespace {

constexpr Reordering kStatedOne = {true, 1, 1};
constexpr Reordering kStatedTwo = {true, 2, 2};
// Differs from kUnstated in the first field alone, so cases with the two show what a stated zero
// changes.
constexpr Reordering kStatedNone = {true, 0, 3};
constexpr Reordering kUnstated = {false, 0, 3};

// A picture is written as its order count, with "@" and its time in frames unless that is half the count. In front: K a
// key frame, R one whose counts restart, N one that decoding begins anew with; s is a skipped picture.
DecodedPicture Read(const std::string& word, uint32_t* run) {
  DecodedPicture picture;
  std::istringstream in(word);
  const char mark = std::isalpha(in.peek()) ? static_cast<char>(in.get()) : ' ';
  int count = 0;
  // A skipped picture has no count in its word: s@11 leaves count at 0 and takes just the time 11.
  if (mark != 's') in >> count;
  int time = count / 2;
  if (in.get() == '@') in >> time;
  picture.order = {static_cast<uint32_t>(count), mark == 'R', mark == 's'};
  picture.frame_type = std::isupper(mark) ? kFrameI : kFrameP;
  picture.frame_interval = 40;
  picture.description.time_stamp = static_cast<uint32_t>(40 * time);
  // The run goes up at an N and stays for the words behind it: N24 26 N12 14 gives runs 1, 1, 2,
  // 2.
  picture.run = *run += mark == 'N';
  return picture;
}

// What comes out, with a full stop behind what each picture lets go.
std::string Play(const std::string& pictures, Reordering reordering, bool live) {
  CBFrameList list;
  list.SetLive(live);
  std::string out;
  uint32_t shown = 0;
  const auto show = [&](const DecodedPicture& picture) {
    // Pictures are numbered as they go in, yet must come out numbered without gaps in order of
    // display. Skipped ones use up a number too, so the check stands before the return.
    EXPECT_EQ(picture.description.frame_number, shown++);
    if (picture.order.skipped) return;
    const auto count = static_cast<int32_t>(picture.order.count);
    const int32_t time = static_cast<int32_t>(picture.description.time_stamp) / 40;
    if (!out.empty() && out.back() != '.') out += ' ';
    out += std::to_string(count) + (time == count / 2 ? "" : "@" + std::to_string(time));
  };
  std::istringstream words(pictures);
  uint32_t run = 0, number = 0;
  // The stop is written after the drain, so what Finish releases stands behind the last one. In
  // the pyramid case six pictures give six stops, and 8 10 follows them.
  for (std::string word; words >> word; out += '.') {
    DecodedPicture picture = Read(word, &run);
    picture.reordering = reordering;
    picture.description.frame_number = number++;
    // A picture that the list doesn't take is shown at once, ahead of what the list releases.
    if (!list.InputData(picture)) show(picture);
    while (const DecodedPicture* next = list.OutputData()) show(*next);
  }
  list.Finish();
  while (const DecodedPicture* next = list.OutputData()) show(*next);
  EXPECT_TRUE(list.IsEmpty());
  return out;
}

struct Case {
  const char* what;
  Reordering reordering;
  const char* in;
  const char* out;
};

// Stamps that rise in order of arrival are dealt out anew in order of display: 2@1 1@2 goes in,
// 1@1 2@2 comes out. In the last case a depth of 1 is too small: 4 leaves before 2 has come, and
// from then on two pictures are held.
TEST(OrderOfDisplay, OfARecording) {
  const Case cases[] = {
      {"pyramid", kStatedTwo, "R0 8 4 2 6 10", "..0.2.4.6.8 10"},
      {"B pictures behind their anchors", kStatedOne, "R0 6 2 4 8 10 K12", ".0.2.4.6.8.10.12"},
      {"unannounced, and no gap tells", kUnstated, "R0 2@1 1@2 3@3 4@4", "...0.1@1.2@2 3@3 4@4"},
      {"stamps that count frames", kStatedTwo, "R0@0 8@1 4@2 2@3 6@4", "..0.2.4.6 8"},
      {"equal stamps", kStatedOne, "R0@7 4@7 2@7", ".0@7.2@7.4@7"},
      {"a clock that is set back", kStatedTwo, "R0@50 2@51 4@0 6@1", "..0@50.2@51.4@0 6@1"},
      {"counts that restart", kStatedOne, "R0 4 2 R0@4 -2@3", ".0.2.4.-2@3.0@4"},
      {"counts that wrap", kStatedOne, "K2147483646@0 -2147483646@2 -2147483648@1",
       ".2147483646@0.-2147483648@1.-2147483646@2"},
      {"joined at a key frame", kStatedOne, "R0 4 2 K2@4 0@3", ".0.2.4.0@3.2@4"},
      {"entered at an open group", kStatedTwo, "N24@10 s@11 s@12 26", "....24 26"},
      {"groups in reverse", kStatedOne, "N24 26 N12 14", ".24.26.12.14"},
      {"headers that deny B pictures", kStatedNone, "R0 6 2 4 8", "0..2.4.6.8"},
      {"deeper than stated", kStatedOne, "R0 8 4 2 6 16 12 10 14", ".0.4..2.6.8.10.12.14 16"},
  };
  for (const Case& c : cases) EXPECT_EQ(Play(c.in, c.reordering, false), c.out) << c.what;
}

// Here a picture leaves at once until something tells of reordering. In "the stamps tell", 2@2
// lies two frames after 0 and is held, so 1@1 can still go first.
TEST(OrderOfDisplay, OfALiveStream) {
  const Case cases[] = {
      {"no sign, no delay", kUnstated, "R0 2 4 R0@3 2@4", "0.2.4.0@3.2@4."},
      {"nor with counts that rise by 1", kUnstated, "R0 1@1 2@2 3@3", "0.1@1.2@2.3@3."},
      {"nor for a pause where headers deny B pictures", kStatedNone, "R0 2@9 4@10", "0.2@9.4@10."},
      {"the headers tell", kStatedOne, "R0 2 4", ".0.2.4"},
      {"the counts tell", kUnstated, "R0@0 8@1 4@2 2@3 6@4", "0...2.4.6 8"},
      {"the stamps tell", kUnstated, "R0 2@2 1@1 4@4 3@3", "0..1@1.2@2.3@3.4@4"},
      {"the stamps tell of pictures before a key frame", kUnstated, "R0 R0@2 -2@1", "0..-2@1.0@2"},
      {"skipped pictures tell", kUnstated, "N6 s@1 s@2 8 10", "6....8.10"},
      {"wide counts mislead once", kUnstated, "R0 4@1 8@2 12@3 16@4 20@5", "0....4@1 8@2 12@3 16@4.20@5."},
      {"a low rate misleads once", kUnstated, "R0 2@5 4@10 6@15", "0..2@5 4@10.6@15."},
      {"and then the counts still tell", kUnstated, "R0 2@5 4@10 8@15 6@20", "0..2@5 4@10...6@15 8@20"},
      {"nothing told: late once, but shown", kUnstated, "R0 2@1 1@2 4@3 3@4", "0.2..1@2.3@3.4@4"},
  };
  for (const Case& c : cases) EXPECT_EQ(Play(c.in, c.reordering, true), c.out) << c.what;
}

}  // namespace
