// Decodes the video of a recording without a player around it, and prints the pictures decoded in a second, beside
// those of ffmpeg on as many threads.
//   bench_speed FILE [TWIN]
// FILE is a transport or program stream, or of the own format. Where ffmpeg can't read it, TWIN holds the same pictures
// in a form that it can.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <stdexcept>
#include <thread>

#include "ZR_CrossPlatformLib/ZR_Memory.h"
#include "ZR_VDecode/VDecoder.h"
#include "ZelvoFile.h"
#include "bench/ffmpeg.h"
#include "bench/seconds.h"
#include "tests/work_splitter/SplitterStage.h"
#include "tests/writers/ElementaryStream.h"

namespace {

using Frames = std::vector<SplitterStage::Pushed>;

// Cuts the file into frames with the splitter and keeps those of the video. The result is never
// empty, which lets Decode and main look at frames[0].
Frames VideoOf(const char* path) {
  writers::ByteString file = writers::ReadFile(path);
  _VEK_MEDIAINFO_ header = {};
  // A file without such a header gets one, made from a look at its first 1 MiB and put in front.
  // From here on both kinds look alike to the splitter.
  if (!ReadMediaHeader(file, &header) || !header.Is("IMRZ")) {
    MULTIMEDIA_INFO found = {};
    Stream_Inspect(file.data(), static_cast<uint32_t>(std::min<size_t>(file.size(), 1 << 20)), &found);
    MakeMediaInfo(found, &header);
    uint8_t bytes[_VEK_MEDIAINFO_::kSize];
    WriteMediaHeader(header, bytes);
    file.insert(file.begin(), std::begin(bytes), std::end(bytes));
  }
  SplitterStage stage(header.system_format);
  if (!stage.splitter || header.system_format > kFormatTransportStream)
    throw std::runtime_error("not of such a format");
  constexpr size_t kPiece = 64 << 10;
  for (size_t at = 0; at < file.size(); at += kPiece) {
    // The last piece is shorter: subspan must not reach beyond the file.
    stage.Push(writers::ByteString().Add(std::span(file).subspan(at, std::min(kPiece, file.size() - at))));
  }
  // Asks for the frame that the splitter still holds back, before the frames are sorted out.
  stage.splitter->OutPutLastFrame();
  std::erase_if(stage.frames, [](const auto& frame) { return frame.pin != kChannelVideo; });
  if (stage.frames.empty()) throw std::runtime_error("no video");
  return stage.frames;
}

struct Run {
  unsigned pictures;
  Took took;
};

// The frames are a copy: some codecs change them.
Run Decode(Frames frames, unsigned threads) {
  struct Counts {
    // Only answers with a picture count here, while answers counts every call of the callback, and
    // so tells how many frames are done with.
    std::atomic<unsigned> pictures = 0;
    std::atomic<size_t> answers = 0;
  } counts;
  const auto count = [](int32_t output, const _ZR_VDEC_DECODE_OUTPUT_INFO_STR_*, void* user) {
    Counts& to = *static_cast<Counts*>(user);
    to.pictures += output == kVdecPicture;
    ++to.answers;
    to.answers.notify_one();
  };
  // Before the decoder is created, so setting it up and allocating the buffers count in the time.
  const Took start = {Seconds(CLOCK_MONOTONIC), Seconds(CLOCK_PROCESS_CPUTIME_ID)};
  const SplitterStage::Pushed& first = frames[0];
  void* decoder = nullptr;
  _ZR_VDEC_VIDEO_INFO_STR_ info = {};
  ZR_VDEC_CreateHandle(first.codec, &decoder);
  ZR_VDEC_CheckSpecData(decoder, first.data.data(), static_cast<uint32_t>(first.data.size()), &info);
  // The size that the decoder found in the first frame goes first; where it is 0, that of the
  // container is used.
  const _ZR_VDEC_INIT_INFO_STR_ init = {info.width ? info.width : first.video.frame.width,
                                        info.height ? info.height : first.video.frame.height, first.video.interlaced,
                                        0};
  if (ZR_VDEC_InitDecoder(decoder, &init, threads, count, &counts) != kVdecOk) throw std::runtime_error("no decoder");

  // Three pictures of 16-bit samples fit each.
  const uint64_t room = 6 * ZR_VDEC_PictureRoom(init.width, init.height);
  // Frames take the buffers in turn. Four threads have five of them, so frame 7 writes to buffer
  // 2; a single thread uses the same one again and again.
  std::vector<ZR_AlignedPtr<void>> outputs(threads > 1 ? threads + 1 : 1);
  for (auto& output : outputs) output.reset(ZR_Aligned_Malloc(room, 64));
  for (size_t i = 0; i < frames.size(); ++i) {
    _ZR_VDEC_DECODE_PROC_INFO_STR_ frame = {};
    frame.frame_type = frames[i].video.frame_type;
    frame.b_pictures = frames[i].video.b_picture_count;
    frame.stream = frames[i].data.data();
    frame.stream_length = static_cast<uint32_t>(frames[i].data.size());
    frame.output = static_cast<uint8_t*>(outputs[i % outputs.size()].get());
    // Bytes of a 4:2:0 picture with 8-bit samples: 1920 x 1080 gives 3110400.
    frame.picture_size = init.width * init.height * 3 / 2;
    frame.output_size = room;
    _ZR_VDEC_DECODE_OUTPUT_INFO_STR_ output;
    uint32_t pictures = 0;
    // Offers the frame until it is taken. With i frames taken and at least as many unanswered as
    // there are threads, say 6 taken, 2 answered and 4 threads, it sleeps until the next answer.
    // The count is read before the call: an answer that comes between call and wait has changed it
    // already, and the wait returns at once.
    for (size_t answers = counts.answers; ZR_VDEC_DecodeOneFrame(decoder, &frame, &output, &pictures) == kVdecNotTaken;
         answers = counts.answers) {
      // A thread is free a moment after its answer.
      if (i - answers >= threads) counts.answers.wait(answers);
      std::this_thread::yield();
    }
    // A decoder on one thread that never used the callback reports its pictures through the call
    // instead. Once there are answers, the callback's count stands alone, so nothing is counted
    // twice.
    if (counts.answers == 0 && threads == 1) counts.pictures += pictures;
  }
  // Threads first, then the handle, and only then the counts and clocks are read, so the winding
  // down is part of the time.
  ZR_VDEC_OperateDecodeThreads(decoder, kVdecDestroy);
  ZR_VDEC_DestroyHandle(decoder);
  return {counts.pictures,
          {Seconds(CLOCK_MONOTONIC) - start.clock, Seconds(CLOCK_PROCESS_CPUTIME_ID) - start.processor}};
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc < 2 || argc > 3) throw std::runtime_error("usage: bench_speed FILE [TWIN]");
  const Frames frames = VideoOf(argv[1]);
  const bool has_threads = frames[0].codec == kCodecH264 || frames[0].codec == kCodecHevc;
  constexpr int kRounds = 5;
  std::printf("pictures in a second: by processor time        by the clock\n");
  std::printf("threads pictures      ours   ffmpeg  ratio     ours   ffmpeg  ratio\n");
  for (const unsigned threads : {1u, 4u}) {
    // Other codecs get the line for one thread only.
    if (threads > 1 && !has_threads) break;
    // In turn, so that both meet the same machine; the best round counts.
    Took ours = {}, theirs = {};
    unsigned pictures = 0;
    const auto keep_best = [&](Took& rates, const Took& took) {
      // Turns seconds into pictures a second: ours and theirs hold rates, though their type is
      // that of times. With 500 pictures, 4 s become 125. The higher rate is kept for each measure
      // by itself.
      rates = {std::max(rates.clock, pictures / took.clock), std::max(rates.processor, pictures / took.processor)};
    };
    for (int round = 0; round < kRounds; ++round) {
      const Run run = Decode(frames, threads);
      pictures = run.pictures;
      keep_best(ours, run.took);
      // The last argument is the twin if there is one, else the file itself. As the rates use the
      // player's count, the twin has to hold the same pictures.
      if (const auto took = TimeFfmpeg(argv[argc - 1], threads)) keep_best(theirs, *took);
    }
    std::printf("%7u %8u ", threads, pictures);
    for (const auto measure : {&Took::processor, &Took::clock}) {
      // Without a result from ffmpeg its rates stay 0, and so does the ratio.
      const double ratio = theirs.*measure > 0 ? ours.*measure / theirs.*measure : 0;
      std::printf(" %8.1f %8.1f %6.2f", ours.*measure, theirs.*measure, ratio);
    }
    std::printf("\n");
  }
} catch (const std::exception& error) {
  std::fprintf(stderr, "%s\n", error.what());
  return 1;
}
