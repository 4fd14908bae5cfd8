/*
 * A worker thread copies one picture at a time from the renderer's backup list, makes an
 * in-between picture from it and its predecessor where the two are fit for that, and queues the
 * result to the renderer's data list. Each pass holds the mutex to its end, so Forget can shut it
 * out. A picture that finds no room stays in hand for the next pass; once queued, it becomes the
 * predecessor of the one that follows.
 */
#include "src/ManageModule/FrameDoubler.h"

#include <new>
#include <utility>

#include "src/ManageModule/MotionFlow.h"
#include "src/ManageModule/Renderer.h"
#include "src/ToolModule/DataCtrl.h"

namespace {

constexpr int kNap = 10;  // ms

// Planar 4:2:0: the luma, then two chroma planes of a quarter each. For 640x480 they begin at 0,
// 307200 and 384000.
MotionFlowPlanes PlanesOf(std::vector<uint8_t>& picture, size_t luma) {
  return {{picture.data(), picture.data() + luma, picture.data() + luma + luma / 4}};
}

}  // namespace

// The handle is created inside memory_, so that vector may only be resized when a new handle is
// then created in it.
class FrameDoubler::Interpolator {
 public:
  // False when it refuses the size.
  bool Make(std::vector<uint8_t>& previous, std::vector<uint8_t>& current, uint32_t width, uint32_t height,
            std::vector<uint8_t>* between) {
    MotionFlowParameters parameters = {};
    parameters.width = width;
    parameters.height = height;
    parameters.pictures = 2;
    parameters.between = 1;
    if (width != width_ || height != height_) {
      MotionFlowMemory memory = {};
      if (MotionFlow_GetMemSize(&memory, &parameters, 0) != 1) return false;
      memory_.resize(memory.size / sizeof(std::max_align_t) + 1);
      width_ = width;
      height_ = height;
      memory.data = memory_.data();
      // The size is already remembered, so after a failure here the null handle refuses further
      // pictures of this size without another try.
      if (MotionFlow_Create(&memory, &parameters, 0, &handle_) != 1) handle_ = nullptr;
    }
    if (!handle_) return false;
    const size_t luma = size_t{width} * height;
    between->resize(current.size());
    const MotionFlowPlanes before = PlanesOf(previous, luma);
    const MotionFlowPlanes after = PlanesOf(current, luma);
    const MotionFlowPlanes output = PlanesOf(*between, luma);
    parameters.previous = &before;
    parameters.current = &after;
    parameters.output = &output;
    return MotionFlow_Process(handle_, &parameters) == 1;
  }
  void Reset() {
    if (handle_) MotionFlow_ResetParam(handle_);
  }

 private:
  uint32_t width_ = 0;
  uint32_t height_ = 0;
  std::vector<std::max_align_t> memory_;
  void* handle_ = nullptr;
};

FrameDoubler::FrameDoubler(CRenderer& renderer, std::function<bool()> may_double, std::function<void()> made_room)
    : renderer_(renderer),
      may_double_(std::move(may_double)),
      made_room_(std::move(made_room)),
      interpolator_(std::make_unique<Interpolator>()) {}

FrameDoubler::~FrameDoubler() {
  if (!thread_) return;
  // Cleared before the Notify, so that the woken thread finds it false. The members that the
  // thread uses must outlive it, hence the wait.
  run_ = false;
  wakeup_.Notify();
  ZR_WaitForThreadEnd(thread_);
  ZR_DestroyThread(thread_);
}

bool FrameDoubler::Start() {
  thread_ = ZR_StartThread<&FrameDoubler::Run>(this);
  return thread_ != nullptr;
}

// The lock goes to the caller, and no pass can run until it is released. A picture in hand is
// dropped without a commit: its node is still in the backup list.
FrameDoubler::Hold FrameDoubler::Forget() {
  Hold hold(mutex_);
  has_previous_ = has_current_ = false;
  return hold;
}

void FrameDoubler::Run() {
  while (run_) {
    const uint64_t seen = wakeup_.Changes();
    if (Pass()) {
      made_room_();
    } else {
      wakeup_.Sleep(kNap, seen);
    }
  }
}

// A picture stays where it was until it is queued: whoever counts what is left to show finds it in one of the two.
bool FrameDoubler::Pass() {
  std::lock_guard lock(mutex_);
  std::shared_ptr<CDataCtrl> from;
  std::shared_ptr<CDataCtrl> to;
  if (renderer_.GetBackUpList(&from) != MP_OK || !from || renderer_.GetDataList(&to) != MP_OK || !to) return false;
  if (!has_current_) {
    if (!from->GetDataNode()) return false;
    try {
      Take(*from);
      has_between_ = Interpolate();
    } catch (const std::bad_alloc&) {
      // The picture is given up for want of memory. The next one must not be paired with the one
      // before it, across the gap.
      has_previous_ = false;
      from->CommitRead();
      return true;
    }
    has_current_ = true;
  }
  if (!Queue(*to)) return false;
  from->CommitRead();
  // Interpolate has already set has_previous_ for this picture, so only the buffers change places.
  std::swap(previous_, current_);
  has_current_ = false;
  return true;
}

void FrameDoubler::Take(CDataCtrl& from) {
  const DATA_NODE& node = *from.GetDataNode();
  const auto copy = [](std::vector<uint8_t>& out, const uint8_t* data, uint32_t length) {
    out.assign(data, data + (data ? length : 0));
  };
  copy(current_.data, node.data, node.data_length);
  copy(current_.analysis, node.extra, node.extra_length);
  copy(current_.watermark, node.watermark, node.watermark_length);
  current_.kind = node.kind;
  current_.description = node.frame;
  // Points at the copy, not into the node, and stays valid when the pictures are swapped.
  current_.description.watermark = current_.watermark.data();
}

bool FrameDoubler::MayDouble() const {
  const RENDER_PARA& picture = current_.description;
  // The size check keeps all three planes within the buffer: 704x576 needs 608256 bytes.
  return may_double_() && current_.kind == kDataVideo && picture.frame_rate >= 15.0f && picture.frame_rate <= 30.0f &&
         picture.width >= 353 && picture.width % 16 == 0 && picture.height >= 241 &&
         current_.data.size() >= uint64_t{picture.width} * picture.height * 3 / 2;
}

// Whether no picture is missing between the two. Many streams give their frames no numbers; what the decoder
// counts in their place jumps at key frames.
bool FrameDoubler::Follows(const RENDER_PARA& before, const RENDER_PARA& picture) {
  if (before.width != picture.width || before.height != picture.height) return false;
  if (picture.container_frame_number != 0) return before.frame_number + 1 == picture.frame_number;
  // At 25 pictures a second the limit is 3 * 40 / 2 = 60 ms: a step of 40 passes, one of 80
  // doesn't. A time that goes back wraps to a huge difference and fails too.
  return picture.time_stamp - before.time_stamp < 3 * MsPerFrame(picture.frame_rate) / 2;
}

// Makes the picture between the last one and this, when they follow each other.
bool FrameDoubler::Interpolate() {
  const bool had_previous = has_previous_;
  has_previous_ = MayDouble();
  if (!has_previous_) return false;
  RENDER_PARA& picture = current_.description;
  const bool follows = had_previous && Follows(previous_.description, picture);
  // Doubled only after Follows, which needs the true rate, but also where no picture is made
  // between.
  picture.frame_rate *= 2;
  if (follows) return interpolator_->Make(previous_.data, current_.data, picture.width, picture.height, &between_);
  interpolator_->Reset();
  return false;
}

bool FrameDoubler::Queue(CDataCtrl& to) {
  if (!to.GetSpareNode()) return false;
  const RENDER_PARA& picture = current_.description;
  // Cleared as it is read: if room runs out behind the in-between picture, the next try queues
  // only the picture itself.
  if (std::exchange(has_between_, false)) {
    // By whichever of its times it is shown.
    const RENDER_PARA& before = previous_.description;
    // The rate is doubled by now, say from 25 to 50, so this is 20 ms: behind a picture at 1000
    // the new one gets 1020.
    const uint32_t half = MsPerFrame(picture.frame_rate);
    RENDER_PARA between = picture;
    between.time_stamp = before.time_stamp + half;
    between.smart_time = before.smart_time + half;
    between.time = before.time;
    MakeGlobalTime(half, &between.time);
    to.InputMainData(between_.data(), static_cast<uint32_t>(between_.size()), nullptr, 0, current_.kind, &between);
    if (!to.GetSpareNode()) return false;
  }
  const std::vector<uint8_t>& analysis = current_.analysis;
  to.InputMainData(current_.data.data(), static_cast<uint32_t>(current_.data.size()),
                   analysis.empty() ? nullptr : analysis.data(), static_cast<uint32_t>(analysis.size()), current_.kind,
                   &picture);
  return true;
}
