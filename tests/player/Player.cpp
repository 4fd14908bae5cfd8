/*
 * Wraps one port of the player library and keeps what its callbacks report: pictures as hashes and
 * checksums, sound as its bytes. The callbacks get the Player's address as their user value and
 * add to lists, which the getters copy or take under the same mutex, while the file's end and its
 * index are told by atomics that can be waited for. Collect() or Watch() has to be called before
 * play begins, or the first pictures are missed.
 */
#include "tests/player/Player.h"

#include <algorithm>
#include <random>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "tests/writers/PacketList.h"

namespace {

constexpr size_t kBmpHeader = 54;

size_t BitmapOf(char* data, int size, const FRAME_INFO& frame) {
  // Room for four bytes a pixel: 352x288 takes 54 + 405,504 bytes. The hash covers only the length
  // that was written.
  std::vector<char> bitmap(kBmpHeader + size_t{frame.width} * frame.height * 4);
  int length = 0;
  const int converted = Zelvo_ConvertToBmp(data, size, static_cast<int>(frame.width), static_cast<int>(frame.height), 3,
                                           bitmap.data(), static_cast<int>(bitmap.size()), &length);
  return converted ? HashOf(bitmap.data(), static_cast<size_t>(length)) : 0;
}

}  // namespace

size_t HashOf(const void* data, size_t length) {
  return std::hash<std::string_view>()({static_cast<const char*>(data), length});
}

Player::Player() {
  if (!Zelvo_GetPort(&port_)) throw std::runtime_error("no port");
}

Player::~Player() {
  // Runs before the members are destroyed, which the callbacks write to.
  Zelvo_FreePort(port_);
}

void Player::WatchEnd() {
  Zelvo_SetFileEndCallback(
      port_, [](int, void* user) { ++static_cast<Player*>(user)->ends_; }, this);
}

void Player::Collect(unsigned streams, bool with_bitmaps) {
  with_bitmaps_ = with_bitmaps;
  WatchEnd();
  Zelvo_SetDecCBStream(port_, streams);
  Zelvo_SetDecCallBackMend(port_, OnFrame, this);
}

void Player::Watch() {
  WatchEnd();
  Zelvo_SetDisplayCallBackEx(
      port_,
      [](DISPLAY_INFO* picture) {
        Player& player = *static_cast<Player*>(picture->user);
        // Hashed outside the lock, which is held just to add the result.
        const Shown shown{HashOf(picture->buffer, picture->size), picture->time_stamp, std::chrono::steady_clock::now(),
                          writers::SumOf({reinterpret_cast<const uint8_t*>(picture->buffer), picture->size}).checksum};
        std::lock_guard lock(player.mutex_);
        player.shown_.push_back(shown);
      },
      this);
}

void Player::OnFrame(int, char* buffer, int size, FRAME_INFO* frame, void* user, int) {
  constexpr uint32_t kSound = 101;
  Player& player = *static_cast<Player*>(user);
  const std::span<const uint8_t> data(reinterpret_cast<uint8_t*>(buffer), static_cast<size_t>(size));
  if (frame->type == kSound) {
    std::lock_guard lock(player.mutex_);
    player.sound_.Add(data);
    return;
  }
  // All sums come first, as the buffer is overwritten below.
  const Picture picture{writers::SumOf(data).checksum, HashOf(data.data(), data.size()),
                        player.with_bitmaps_ ? BitmapOf(buffer, size, *frame) : 0, frame->time_stamp};
  std::fill_n(buffer, size, '\x55');  // no later picture refers to it, and others that see it have their own
  std::lock_guard lock(player.mutex_);
  player.pictures_.push_back(picture);
}

void Player::Push(const writers::ByteString& stream, unsigned seed) {
  std::mt19937 random(seed);
  constexpr unsigned kMost[] = {50, 700, 20000};
  for (size_t at = 0; at < stream.size();) {
    // Two draws a chunk: its limit, then 1 to that many bytes, cut to what is left. The same seed
    // gives the same chunks.
    const unsigned most = kMost[random() % std::size(kMost)];
    const size_t size = std::min<size_t>(1 + random() % most, stream.size() - at);
    // A refused chunk is offered again unchanged; `at` moves on only once it is taken, so no byte
    // is lost or doubled.
    if (!WaitFor([&] { return Zelvo_InputData(port_, stream.data() + at, static_cast<unsigned>(size)) == 1; })) {
      throw std::runtime_error("the player takes no more data");
    }
    at += size;
  }
  Zelvo_InputData(port_, nullptr, 0xFFFFFFFF);
}

std::vector<Picture> Player::Pictures() const {
  std::lock_guard lock(mutex_);
  return pictures_;
}

std::vector<uint32_t> Player::Checksums() const {
  std::vector<uint32_t> checksums;
  // Pictures() locks for itself. Locking here too would hang, as the mutex isn't recursive.
  for (const Picture& picture : Pictures()) checksums.push_back(picture.checksum);
  return checksums;
}

writers::ByteString Player::Sound() const {
  std::lock_guard lock(mutex_);
  return sound_;
}

std::vector<Shown> Player::TakeShown() {
  std::lock_guard lock(mutex_);
  return std::exchange(shown_, {});
}

bool Player::OpenIndexed(const char* path) {
  // Cleared first, so that the wait below is for this file's index and not ended by an earlier
  // one.
  indexed_ = false;
  Zelvo_SetFileRefCallBack(
      port_, [](int, void* user) { static_cast<Player*>(user)->indexed_ = true; }, this);
  return Zelvo_OpenFile(port_, path) && WaitFor([this] { return indexed_.load(); });
}

size_t Player::Snapshot() const {
  int width = 0;
  int height = 0;
  Zelvo_GetPictureSize(port_, &width, &height);
  std::vector<uint8_t> bitmap(kBmpHeader + static_cast<size_t>(width) * static_cast<size_t>(height) * 4);
  unsigned length = 0;
  if (!Zelvo_GetBMP(port_, bitmap.data(), static_cast<unsigned>(bitmap.size()), &length)) return 0;
  return HashOf(bitmap.data(), length);
}
