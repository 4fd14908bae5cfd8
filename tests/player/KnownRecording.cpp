/*
 * Plays a file once as fast as it goes, with a player that lives just long enough to list the
 * hashes, time and checksum of each decoded picture, then opens it again with its index and pauses
 * on a picture of that list. What is on screen later is told by looking its hash up there, so the
 * number of a picture is its place in the order in which the first player gave it.
 */
#include "tests/player/KnownRecording.h"

#include <algorithm>
#include <stdexcept>

KnownRecording::KnownRecording(const std::string& name, Clock clock)
    : KnownRecording(name, ReadRecording(name), clock) {
  if (pictures_.size() != size_t{kPictures}) throw std::runtime_error(name + " lacks pictures");
}

KnownRecording::KnownRecording(const std::string& name, const writers::ByteString& file, Clock clock)
    : name_(name), file_(file) {
  const auto check = [&](int done) {
    if (!done) throw std::runtime_error(name + " doesn't play");
  };
  {
    Player first;
    check(Zelvo_OpenFile(first.Port(), file_.Path()));
    first.Collect(1);
    check(Zelvo_SetDecodeFrameType(first.Port(), ZELVO_DECODE_ALL_AT_ANY_SPEED));
    check(Zelvo_Play(first.Port(), nullptr));
    while (Zelvo_Fast(first.Port())) continue;
    check(first.WaitForEnd());
    pictures_ = first.Pictures();
    checksums_ = first.Checksums();
  }
  check(player_.OpenIndexed(file_.Path()));
  check(Zelvo_SetDisplayMode(Port(), static_cast<int>(clock)));
  player_.Watch();
  check(Zelvo_Play(Port(), nullptr));
  // A pause before this could leave the screen empty, and OnScreen() at -1.
  check(WaitFor([this] { return OnScreen() >= 0; }));
  check(Zelvo_Pause(Port(), 1));
}

int KnownRecording::OnScreen() const {
  return Find(&Picture::bitmap, player_.Snapshot());
}

std::vector<int> KnownRecording::TakeShown() {
  std::vector<int> pictures;
  for (const Shown& shown : player_.TakeShown()) pictures.push_back(Find(&Picture::planes, shown.planes));
  return pictures;
}

int KnownRecording::Find(size_t Picture::*hash, size_t value) const {
  const auto found =
      std::find_if(pictures_.begin(), pictures_.end(), [&](const Picture& picture) { return picture.*hash == value; });
  // Of pictures that look alike, the first is found.
  return found == pictures_.end() ? -1 : static_cast<int>(found - pictures_.begin());
}

// In the AVI file two empty chunks follow the first picture, which repeat it.
unsigned KnownRecording::NumberOf(int picture) const {
  // Picture 1 is number 3.
  return static_cast<unsigned>(name_ == "plain.avi" && picture > 0 ? picture + 2 : picture);
}
