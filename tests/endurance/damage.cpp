// Plays recordings, media headers and session texts that were damaged at random, as files and as streams, while a user
// seeks, steps and plays backwards.
//   damage COUNT SEED [PROCESSES]
// Ends with 0 when no call took over 30 s, good data played again behind damaged data, every codec gave right pictures,
// every control and callback was reached, and threads, descriptors and memory went back. Else it names the seed; COUNT
// 1 plays only that one.
#include <Zelvoctl.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <map>
#include <thread>
#include <utility>

#include "tests/endurance/Controls.h"
#include "tests/endurance/Watchdog.h"
#include "tests/writers/PacketList.h"
#include "tests/writers/TemporaryFile.h"

namespace {

using namespace std::chrono_literals;
using writers::ByteString;

constexpr int kPort = 0;
constexpr auto kPatience = 30s;

std::atomic<long> g_callbacks;
long g_opened, g_recovered;

void Damage(ByteString& data, Random& random) {
  for (unsigned count = 1 + random.Below(8); count > 0 && !data.empty(); --count) {
    // Headers decide most, and indexes lie at the end.
    const size_t edge = random.Below(std::min<size_t>(data.size(), random.OneIn(2) ? 64 : 2048));
    const size_t at = random.OneIn(2) ? random.Below(data.size()) : random.OneIn(3) ? data.size() - 1 - edge : edge;
    const auto place = data.begin() + static_cast<long>(at);
    const long length = std::min<long>(1 + random.Below(random.OneIn(2) ? 4 : 300), data.end() - place);
    constexpr uint8_t kExtremes[] = {0, 0xFF, 0x7F, 0x80, '9'};
    switch (random.Below(12)) {
      case 0:
        std::generate_n(place, length, [&] { return static_cast<uint8_t>(random.Below(256)); });
        break;
      case 1:
        data.erase(place, place + length);
        break;
      case 2: {
        const ByteString copy(place, place + length);
        data.insert(data.begin() + random.Below(data.size()), copy.begin(), copy.end());
        break;
      }
      case 3:
        if (count == 1) data.resize(at);
        break;
      case 4:
      case 5:
      case 6:
        std::fill_n(place, std::min(length, 4L), random.Pick(kExtremes));
        break;
      default:
        *place ^= static_cast<uint8_t>(random.OneIn(2) ? 1 << random.Below(8) : 1 + random.Below(255));
    }
  }
}

// It stays a media header, so that its values are looked at.
ByteString DamagedHeader(ByteString header, Random& random) {
  for (unsigned count = 1 + random.Below(3); count > 0; --count) {
    header[4 + random.Below(22)] = static_cast<uint8_t>(random.Below(random.OneIn(2) ? 8 : 256));
  }
  constexpr const char* kOlder[] = {"4HRZ", "4MRZ", "4MSZ", "2MSZ"};
  if (random.OneIn(8)) std::copy_n(random.Pick(kOlder), 4, header.begin());
  return header;
}

std::vector<ByteString> DamagedPieces(Material material, Random& random) {
  if (!material.IsRtp()) Damage(material.bytes, random);
  std::vector<ByteString> pieces = Pieces(material, random);
  for (unsigned count = material.IsRtp() ? 1 + random.Below(4) : 0; count > 0; --count) {
    Damage(random.Pick(pieces), random);
    if (random.OneIn(4)) random.Pick(pieces) = ByteString(random.Pick(pieces));  // one is lost, another comes twice
  }
  return pieces;
}

bool Push(const ByteString& piece, std::chrono::milliseconds most) {
  const auto size = static_cast<unsigned>(piece.size());
  return size == 0 || WaitUntil([&] { return WATCH(Zelvo_InputData(kPort, piece.data(), size)) != 0; }, most);
}

// Until no callback comes any more, and not only because the machine is busy.
void LetPlay() {
  for (long seen = -1, rounds = 0; (std::exchange(seen, g_callbacks) != g_callbacks || OthersWork()) && rounds < 50;
       ++rounds) {
    std::this_thread::sleep_for(15ms);
  }
}

void Start(Random& random) {
  ++g_opened;
  if (!random.OneIn(8)) WATCH(Zelvo_SetSecretKey(kPort, 1, kKey, 128));
  ChooseOptions(kPort, random);
  RegisterSomeCallbacks(kPort, random);
  RegisterDecodeCallback(kPort);  // tells that it gets on
  WATCH(Zelvo_Play(kPort, nullptr));
  // Sound is decoded at normal speed only.
  for (int i = random.OneIn(4) ? 0 : 4; i > 0; --i) WATCH(Zelvo_Fast(kPort));
}

void UseControls(Random& random) {
  for (unsigned count = random.OneIn(2) ? random.Below(12) : 0; count > 0; --count) {
    UseAControl(kPort, random);
    if (random.OneIn(3)) std::this_thread::sleep_for(3ms);
  }
}

// As an application has kept it from the last time. Empty for a file that has none to keep.
ByteString DamagedIndex(const Material& material, Random& random) {
  const writers::TemporaryFile file(material.bytes);
  ByteString index(1 << 12);
  unsigned size = 0;
  RegisterIndexCallback(kPort);
  WATCH(Zelvo_OpenFile(kPort, file.Path()));
  const auto take = [&] { return WATCH(Zelvo_GetRefValue(kPort, index.data(), &(size = 1 << 12))) != 0; };
  index.resize(WaitUntil(take, 50ms) ? size : 0);
  WATCH(Zelvo_CloseFile(kPort));
  Damage(index, random);
  return index;
}

void PlayFile(Material material, Random& random) {
  ByteString index = random.OneIn(10) ? DamagedIndex(material, random) : ByteString();
  Damage(material.bytes, random);
  const writers::TemporaryFile file(material.bytes);
  if (index.empty() && !random.OneIn(4)) RegisterIndexCallback(kPort);
  if (!WATCH(Zelvo_OpenFile(kPort, file.Path()))) return;
  if (!index.empty()) WATCH(Zelvo_SetRefValue(kPort, index.data(), static_cast<unsigned>(index.size())));
  Start(random);
  LetPlay();
  UseControls(random);
}

void PlayStream(Material material, Random& random) {
  if (random.OneIn(4)) material.header = DamagedHeader(material.header, random);
  if (!material.session.empty() && random.OneIn(2)) {
    Damage(material.session, random);
    material.session.push_back('\n');
  }
  Zelvo_SetStreamOpenMode(kPort, random.Below(2));
  RegisterSomeCallbacks(kPort, random);
  if (!OpenStream(kPort, material, Opening::kAnyWay, random)) return;
  Start(random);
  for (const ByteString& piece : DamagedPieces(material, random)) {
    if (!Push(piece, 20ms)) break;
    if (random.OneIn(200)) Push(DamagedHeader(material.header, random), 0ms);
  }
  if (random.OneIn(2)) WATCH(Zelvo_InputData(kPort, nullptr, 0xFFFFFFFF));
  LetPlay();
  UseControls(random);
}

// A camera goes on sending after the damage, and all its pictures come again as another decoder has them. A false
// length may swallow much of what follows.
void Recover(const Material& material, Random& random) {
  constexpr size_t kMostSwallowed = 16 << 20;
  static const std::vector<uint32_t>* expected;
  static std::atomic<size_t> right;  // in a row
  expected = &material.pictures;
  right = 0;
  const auto judge = [](int, char* data, int size, FRAME_INFO*, void*, int) {
    Recognise(data, static_cast<size_t>(size));
    const uint32_t sum = writers::SumOf({reinterpret_cast<uint8_t*>(data), static_cast<size_t>(size)}).checksum;
    if (right < expected->size()) right = sum == (*expected)[right] ? right + 1 : sum == expected->front();
  };
  if (!OpenStream(kPort, material, Opening::kByHeader, random)) Fail(material.name + " doesn't open");
  ++g_opened;
  Zelvo_SetSecretKey(kPort, 1, kKey, 128);
  Zelvo_SetDisplayBuf(kPort, 1);
  Zelvo_SetDecCBStream(kPort, 1);
  Zelvo_SetDecCallBack(kPort, judge);
  WATCH(Zelvo_Play(kPort, nullptr));
  std::vector<ByteString> pieces = DamagedPieces(material, random);
  for (size_t pushed = 0; right < expected->size(); pushed += material.bytes.size()) {
    if (pushed > kMostSwallowed) Fail(material.name + " doesn't play again behind the damage");
    for (const ByteString& piece : pieces) {
      if (!Push(piece, kPatience)) Fail(material.name + " takes no more data");
    }
    WaitUntil([] { return Zelvo_GetSourceBufferRemain(kPort) < 1000; }, 10ms);
    pieces = Pieces(material, random);
  }
  ++g_recovered;
}

void Play(unsigned seed) {
  Random random(seed);
  const Material& material = PickMaterial(random, 30);
  if (!material.pictures.empty() && random.OneIn(6)) {
    Recover(material, random);
  } else if (!material.IsFile() || (material.IsStream() && random.OneIn(2))) {
    PlayStream(material, random);
  } else {
    PlayFile(material, random);
  }
  WATCH(Zelvo_FreePort(kPort));
}

// Plays count seeds from *seed on, which always names the one in work.
bool Search(unsigned* seed, unsigned count) {
  constexpr unsigned kFirst = 300;  // they make what is made once and kept
  StartWatchdog(kPatience);
  Resources before = {};
  for (unsigned i = 0; i < count; ++i, ++*seed) {
    if (i == kFirst) before = Resources::Now();
    Play(*seed);
  }
  std::printf("%u damaged, %ld opened, %ld played again, longest call %s\n", count, g_opened, g_recovered,
              LongestCall().c_str());
  if (count < 3 * kFirst) return true;
  const bool is_back = Resources::Now().AreBackTo(before);
  return ReportReach() && is_back;
}

}  // namespace

int main(int argc, char** argv) {
  const auto number = [&](int i) { return i < argc ? static_cast<unsigned>(std::atoi(argv[i])) : 1; };
  const unsigned count = number(1), processes = number(3);
  if (argc < 3 || count == 0 || processes == 0) {
    std::fprintf(stderr, "usage: damage COUNT SEED [PROCESSES]\n");
    return 2;
  }
  setenv("ALSOFT_DRIVERS", "null", 1);  // takes sound at its pace, and nobody hears it
  g_on_callback = [](int) { ++g_callbacks; };
  // However a process ends, its seed can still be read here.
  auto* const seeds = static_cast<unsigned*>(
      mmap(nullptr, processes * sizeof(unsigned), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  std::map<pid_t, unsigned*> running;
  for (unsigned i = 0, done = 0; i < processes; ++i) {
    const unsigned share = (count - done) / (processes - i);
    seeds[i] = number(2) + done;
    done += share;
    const pid_t child = fork();
    if (child < 0) Fail("no process");
    if (child == 0) return Search(&seeds[i], share) ? 0 : 1;
    running[child] = &seeds[i];
  }
  bool is_clean = true;
  for (int status = 0, child; (child = wait(&status)) > 0; is_clean &= status == 0) {
    if (status != 0) std::fprintf(stderr, "FAILED at seed %u\n", *running[child]);
  }
  constexpr unsigned kEnoughForAllCodecs = 200;
  is_clean &= ReportCodecs() || count < kEnoughForAllCodecs;
  std::printf("%s: %u damaged inputs\n", is_clean ? "passed" : "FAILED", count);
  return is_clean ? 0 : 1;
}
