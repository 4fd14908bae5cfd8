/*
 * Simulates sources, splitter, decoders and renderers, so that player stages can run without real
 * media. A source hands four-byte frame numbers to its stage, the splitter gives each a type,
 * number and time, the decoder writes it into a picture, and the renderer reads it back and
 * reports it to Toy. Data is either pushed along through DoOutput, or pulled by a caller through
 * ReadData, SplitData and DecodeFrame with _MP_DATA_ arguments. The factories that Toy installs
 * hold a pointer to it, so a Toy must exist before modules are made and outlive them.
 */
#include "tests/manage_module/ToyPipeline.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "ZR_CrossPlatformLib/ZR_Timer.h"
#include "common/CallbackMark.h"

namespace {

constexpr uint32_t kFrameBytes = 4;
// A 16 by 16 picture in YV12 takes 256 bytes of brightness and 128 of colour, 384 in all.
constexpr uint32_t kPictureSize = 16 * 16 * 3 / 2;

// A file of frames, or a stream that the application pushes.
class ToySource final : public FakeSource {
 public:
  ToySource(Toy& toy, ISourceStage* stage, bool file) : toy_(toy), stage_(stage) {
    is_file = file;
    system_format = toy.is.format;
    for (uint32_t i = 0; i < toy.is.frames; ++i) file_.push_back(i);
    video_.last_frame = toy.is.NumberOf(toy.is.frames - 1);
    // This is the time at which the last frame starts: 100 frames of 40 ms without a gap give 99 *
    // 40 = 3960.
    video_.end_time = video_.last_frame * toy.is.interval;
    video_.format = kCodecH264;
  }
  uint32_t OpenFile(const char*, int* channels) override { return is_file ? Open(channels) : MP_E_NOT_SUPPORTED; }
  uint32_t OpenStream(const _MP_STREAM_DATA_* header, int* channels) override {
    return is_file || header->length != 40 ? MP_E_NOT_SUPPORTED : Open(channels);
  }
  uint32_t GetMediaInfo(_MP_MEDIA_INFO_* info) override {
    *info = {};
    info->system_format = system_format;
    info->video_count = 1;
    info->video[0] = &video_;
    info->audio_count = toy_.is.has_sound;
    return MP_OK;
  }
  int HasFileIndex() override { return is_file && toy_.is.has_index; }
  bool HasNumbers() override { return toy_.is.numbered; }
  int GetSmartH264orH265Flag() override { return toy_.is.smart; }

  // Sends one frame per call. The frame is taken from the stream or file before it is pushed, so a
  // push that fails does not bring it back. The lock is released first, because Push runs the
  // stages behind it and may last as long as the decoder waits for room; InputData and SetPosition
  // can go on meanwhile.
  uint32_t OutputData(int) override {
    std::unique_lock lock(mutex_);
    if (!is_file) {
      // An empty stream is only at its end once InputData was called with null data; until then
      // more may come.
      if (stream_.empty()) return ended_ ? MP_E_END_OF_DATA : MP_E_NEED_MORE_DATA;
      uint32_t frame = stream_.front();
      stream_.pop_front();
      lock.unlock();
      return Push(frame);
    }
    if (position_ >= toy_.is.frames) return MP_E_END_OF_DATA;
    const uint32_t frame = position_++;
    lock.unlock();
    return Push(frame);
  }
  uint32_t InputData(const _MP_STREAM_DATA_* data, int) override {
    std::lock_guard lock(mutex_);
    if (!data->data) {
      ended_ = true;
      return MP_OK;
    }
    const uint32_t frames = data->length / kFrameBytes;
    // A block is taken whole or not at all: with 198 frames waiting, a block of three is refused
    // and none of it is queued.
    if (stream_.size() + frames > 200) return MP_E_NO_ROOM;
    // Data that comes after the end mark opens the stream again.
    ended_ = false;
    for (uint32_t i = 0; i < frames; ++i) {
      uint32_t frame;
      std::memcpy(&frame, data->data + i * kFrameBytes, kFrameBytes);
      stream_.push_back(frame);
    }
    return MP_OK;
  }
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) override {
    std::lock_guard lock(mutex_);
    *value = kind == MP_BUFFER_SOURCE ? 0x200000 : static_cast<uint32_t>(stream_.size()) * kFrameBytes;
    return MP_OK;
  }
  // The pull counterpart of OutputData. The caller reports in info->used how many bytes of the
  // last block it consumed, and only that moves the position; without it the same frames are
  // handed out again. The block points straight into file_, which stays valid because file_ does
  // not change after construction.
  uint32_t ReadData(_MP_DATA_* data, int) override {
    std::lock_guard lock(mutex_);
    const auto* info = static_cast<const PullRequest*>(data->info);
    position_ += info->used / kFrameBytes;
    if (info->action == PullRequest::kUse) return MP_OK;
    if (position_ >= toy_.is.frames) return MP_E_END_OF_DATA;
    data->data = reinterpret_cast<uint8_t*>(&file_[position_]);
    // At most seven frames at a time, so at position 95 of 100 the block has five frames, or 20
    // bytes.
    data->length = std::min(7u, toy_.is.frames - position_) * kFrameBytes;
    return MP_OK;
  }
  uint32_t SetPosition(_MP_POS_TYPE_ type, _MP_POS_INFO_ position) override {
    std::lock_guard lock(mutex_);
    if (!is_file) return MP_OK;
    if (type == MP_POS_RATIO) {
      // A ratio is not rounded down to a key frame: 0.55 of 100 frames lands inside a group, and
      // the decoder refuses frames until the next key frame if it was reset.
      position_ = static_cast<uint32_t>(position.ratio * static_cast<float>(toy_.is.frames));
    } else {
      position_ = KeyBefore(type, position.number);
    }
    return MP_OK;
  }
  uint32_t ClearBuffer(int) override {
    std::lock_guard lock(mutex_);
    stream_.clear();
    group_end_ = 0;
    return MP_OK;
  }
  uint32_t SetBackPlayStartFrame(_MP_POS_TYPE_ type, uint32_t value) override {
    std::lock_guard lock(mutex_);
    // group_start_ is the first frame that is not to be played. With 40 ms frames, time 400 gives
    // 400 / 40 + 1 = 11, so frame 10 is still included; a frame number is used as the limit as it
    // is.
    group_start_ = type == MP_POS_TIME ? value / toy_.is.interval + 1 : value;
    group_end_ = 0;
    return MP_OK;
  }
  // Groups from the last to the first, each forwards.
  uint32_t BackPlayReadData() override {
    uint32_t frame;
    {
      std::lock_guard lock(mutex_);
      // A zero group_end_ means that the next group has yet to be chosen. From a limit of 25 with
      // groups of ten, frames 20 to 24 come first, then 10 to 19, then 0 to 9; after that
      // group_start_ is 0 and the data ends.
      if (group_end_ == 0) {
        if (group_start_ == 0) return MP_E_END_OF_DATA;
        group_end_ = group_start_;
        // Subtracting one first keeps a limit that is itself a key frame out of its own group: 20
        // leads to 10, not to 20.
        position_ = group_start_ = (group_start_ - 1) / toy_.is.group * toy_.is.group;
      }
      frame = position_++;
      if (position_ == group_end_) group_end_ = 0;
    }
    return Push(frame);
  }
  uint32_t GetFileIndexInfo(_MP_POS_TYPE_ type, uint32_t value, FILEINDEX_INFO* info) override {
    // The answer is in the unit of the question. Without a gap, time 500 at 40 ms is frame 12,
    // whose key frame 10 starts at 400, which leaves 100 still to go.
    const uint32_t key = KeyBefore(type, value) * (type == MP_POS_TIME ? toy_.is.interval : 1);
    *info = {type, key, value - key};
    return 1;
  }

 private:
  uint32_t Open(int* channels) {
    *channels = 1;
    std::lock_guard lock(mutex_);
    position_ = 0;
    stream_.clear();
    ended_ = false;
    const _PIN_PROP_ property = {system_format};
    return stage_->ConnectPin(0, &property);
  }
  uint32_t Push(uint32_t frame) {
    uint32_t left = 0;
    return stage_->DoOutput(0, reinterpret_cast<uint8_t*>(&frame), kFrameBytes, &left);
  }
  uint32_t KeyBefore(_MP_POS_TYPE_ type, uint32_t value) const {
    const uint32_t frame = toy_.is.FrameAt(type == MP_POS_TIME ? value / toy_.is.interval : value);
    // FrameAt turns a number into a place in the file, and the minimum keeps numbers past the end
    // on the last frame. With 100 frames in groups of ten and a gap of 30, number 60 is place 30,
    // a key frame; number 35 lies in the gap and goes to place 19, so to key frame 10.
    return std::min(frame, toy_.is.frames - 1) / toy_.is.group * toy_.is.group;
  }

  Toy& toy_;
  ISourceStage* const stage_;
  _MP_VIDEO_DESC_ video_ = {};
  std::vector<uint32_t> file_;
  std::mutex mutex_;
  uint32_t position_ = 0;
  uint32_t group_start_ = 0;
  uint32_t group_end_ = 0;
  std::deque<uint32_t> stream_;
  bool ended_ = false;
};

// Holds one cut frame at a time. In push mode SplitData cuts and OutputFrameData sends; in pull
// mode the other SplitData returns pointers to frame_ and record_, which the next cut overwrites.
class ToySplitter final : public FakeSplitter {
 public:
  ToySplitter(Toy& toy, ISplitterStage* stage) : toy_(toy), stage_(stage) {}

  // Consumes a single frame, so 28 bytes leave 24 remaining and the caller has to come back. Fewer
  // than four bytes are left untouched and reported as remaining.
  uint32_t SplitData(uint8_t* data, uint32_t length, uint32_t* remaining) override {
    *remaining = length - Cut(data, length);
    return has_frame_ ? MP_OK : MP_E_NEED_MORE_DATA;
  }
  uint32_t SplitData(_MP_DATA_* in, _MP_DATA_* out) override {
    if (!in->data) return MP_E_SPLIT;
    *static_cast<uint32_t*>(in->info) = Cut(in->data, in->length);
    if (!has_frame_) return MP_E_NEED_MORE_DATA;
    *out = {reinterpret_cast<uint8_t*>(&frame_), kFrameBytes, &record_};
    return MP_OK;
  }
  uint32_t OutputFrameData() override {
    if (!has_frame_) return MP_OK;
    // Cleared before the push, so a frame is sent once whatever the stage answers.
    has_frame_ = false;
    const uint32_t result = Push(kChannelVideo, kCodecH264, &record_);
    if (!toy_.is.has_sound || skips_sound_) return result;
    AUDIO_DEC_PARA sound = {};
    sound.time_stamp = frame_ * toy_.is.interval;
    const uint32_t sound_result = Push(kChannelAudio, kCodecPcm, &sound);
    // The sound is sent even if the picture failed, and the picture's error is the one that is
    // returned when both fail.
    return result ? result : sound_result;
  }
  uint32_t SetSkipType(_MP_SKIP_TYPE_ type, int on) override {
    if (type == MP_SKIP_AUDIO) skips_sound_ = on != 0;
    return MP_OK;
  }
  uint32_t OutPutLastFrame() override { return MP_E_SPLIT; }
  uint32_t InputDataToList() override { return MP_OK; }
  uint32_t ResetSplit() override {
    has_frame_ = false;
    return MP_OK;
  }

 private:
  uint32_t Push(StageChannel channel, uint32_t codec, void* record) {
    const _PIN_PROP_ property = {codec};
    const int pin = static_cast<int>(channel);
    stage_->ConnectPin(pin, &property);
    return stage_->DoOutput(pin, reinterpret_cast<uint8_t*>(&frame_), kFrameBytes, record);
  }
  uint32_t Cut(const uint8_t* data, uint32_t length) {
    has_frame_ = length >= kFrameBytes;
    if (!has_frame_) return 0;
    std::memcpy(&frame_, data, kFrameBytes);
    record_ = {};
    record_.frame_interval = toy_.is.interval;
    // The type follows the place in the file, not the number, so a gap does not shift the key
    // frames: with groups of ten they are 0, 10, 20 and so on.
    record_.frame_type = record_.frame.type = frame_ % toy_.is.group == 0 ? kFrameI : kFrameP;
    record_.frame.width = record_.frame.height = 16;
    // With a gap of 30, frame 25 gets number 55 and, at 40 ms, time 2200.
    const uint32_t number = toy_.is.NumberOf(frame_);
    // The decoder counts pictures even when the container gave them no numbers.
    record_.frame.frame_number = toy_.is.numbered ? number : counted_++;
    record_.frame.container_frame_number = toy_.is.numbered ? number : 0;
    record_.frame.time_stamp = number * toy_.is.interval;
    record_.frame.frame_rate = 1000.0f / static_cast<float>(toy_.is.interval);
    return kFrameBytes;
  }

  Toy& toy_;
  ISplitterStage* const stage_;
  std::atomic<bool> skips_sound_ = false;
  bool has_frame_ = false;
  uint32_t frame_ = 0;
  uint32_t counted_ = 0;
  VIDEO_DEC_PARA record_ = {};
};

// Keeps at most one decoded picture, has_picture_, until the stage behind takes it. Calls share
// mutex_, which is also held during DoOutput; only the wait in Output lets it go, and that is
// where ResetDecode can break in.
class ToyDecoder final : public FakeDecoder {
 public:
  ToyDecoder(Toy& toy, IDecoderStage* stage) : toy_(toy), stage_(stage) {}

  uint32_t DecodeFrame(uint8_t* data, uint32_t, void* record) override {
    std::unique_lock lock(mutex_);
    // Null data brings nothing new and only offers the held picture again.
    if (!data) return Output(lock);
    // The held picture has to leave first, since Decode writes into the same buffer. If it finds
    // no room, the call returns before the new data is decoded.
    if (has_picture_) {
      if (const uint32_t result = Output(lock)) return result;
    }
    if (const uint32_t result = Decode(data, static_cast<VIDEO_DEC_PARA*>(record))) return result;
    return Output(lock);
  }
  uint32_t DecodeFrame(_MP_DATA_* in, _MP_DATA_* out) override {
    std::unique_lock lock(mutex_);
    if (const uint32_t result = Decode(in->data, static_cast<VIDEO_DEC_PARA*>(in->info))) return result;
    // The picture goes to the caller through out, so it must not be pushed as well. out->data
    // points to picture_ and is good until the next decode.
    has_picture_ = false;
    *static_cast<RENDER_PARA*>(out->info) = description_;
    out->data = picture_;
    out->length = kPictureSize;
    return MP_OK;
  }
  uint32_t DecodeOutputFrame(_MP_DATA_*) override { return MP_E_DECODE; }
  uint32_t ResetDecode() override {
    std::lock_guard lock(mutex_);
    has_picture_ = false;
    // What follows a reset may come from elsewhere in the recording, so nothing decodes until a
    // key frame arrives.
    needs_key_ = true;
    up_to_ = UINT32_MAX;
    // The counter lets a waiting Output see that a reset took place; it then finds no picture and
    // returns MP_OK.
    ++resets_;
    changed_.notify_all();
    return MP_OK;
  }
  uint32_t SetAimFrameTime(uint32_t kind, uint32_t value, uint32_t extra) override {
    std::lock_guard lock(mutex_);
    // Sets the latest time that may be shown: value 400 and extra 40 let pictures up to 440 ms
    // through. Any other kind lifts the limit.
    up_to_ = kind == kUpToAim ? value + extra : UINT32_MAX;
    return MP_OK;
  }
  uint32_t PushRemainData() override {
    std::unique_lock lock(mutex_);
    return Output(lock) == MP_OK ? MP_OK : MP_E_END_OF_DATA;
  }
  uint32_t GetDataInDecode(int* empty) override {
    std::lock_guard lock(mutex_);
    *empty = !has_picture_;
    return MP_OK;
  }

 private:
  uint32_t Decode(const uint8_t* data, const VIDEO_DEC_PARA* record) {
    uint32_t frame;
    std::memcpy(&frame, data, sizeof(frame));
    const bool key = record->frame_type == kFrameI;
    if (!toy_.is.decodes || (!key && needs_key_)) return MP_E_DECODE;
    // Frame 7 behind frame 5 still decodes but is counted, so that a test can tell that a frame
    // was lost on the way. A key frame may follow anything.
    if (!key && frame != last_ + 1) ++toy_.broken_references;
    needs_key_ = false;
    last_ = frame;
    description_ = record->frame;
    description_.type = kRenderYv12;
    description_.key_frame = key;
    // The number sits in the first four bytes of the picture, where ToyRenderer reads it back.
    std::memcpy(picture_, &frame, sizeof(frame));
    has_picture_ = true;
    return MP_OK;
  }
  // Takes the caller's lock, not a new one, because the wait below has to release it.
  uint32_t Output(std::unique_lock<std::mutex>& lock) {
    // A picture beyond the limit is dropped silently and counts as success, so decoding goes on.
    if (has_picture_ && description_.time_stamp > up_to_) has_picture_ = false;
    while (has_picture_) {
      const _PIN_PROP_ property = {kPinVideo};
      stage_->ConnectPin(0, &property);
      const uint32_t result = stage_->DoOutput(0, picture_, kPictureSize, &description_);
      // Only lack of room keeps the picture for another attempt; with any other result it is gone.
      if (result != MP_E_NO_ROOM) has_picture_ = false;
      if (result == MP_OK) break;
      if (!toy_.is.waits_for_room) return result == MP_E_NO_ROOM ? MP_E_VIDEO_PENDING : result;
      const uint64_t resets = resets_;
      // Nothing signals that room was made, so the wait ends after 2 ms to try again; a reset ends
      // it at once.
      changed_.wait_for(lock, std::chrono::milliseconds(2), [&] { return resets != resets_; });
    }
    return MP_OK;
  }

  Toy& toy_;
  IDecoderStage* const stage_;
  std::mutex mutex_;
  std::condition_variable changed_;
  uint64_t resets_ = 0;
  bool needs_key_ = true;
  uint32_t last_ = 0;
  uint32_t up_to_ = UINT32_MAX;
  bool has_picture_ = false;
  RENDER_PARA description_ = {};
  uint8_t picture_[kPictureSize] = {};
};

// Forwards, pictures go straight to queue_. Backwards, they gather in reverse_ until their group
// is complete, and TurnRound moves them to queue_. Where both locks are needed, render_ is taken
// before main_; the opposite order could deadlock.
class ToyRenderer final : public FakeRenderer {
 public:
  ToyRenderer(Toy& toy, IRendererStage* stage) : toy_(toy), stage_(stage) {
    queue_->Init();
    reverse_->Init();
  }

  uint32_t InputData(uint8_t* data, uint32_t length, void* record) override {
    std::lock_guard lock(main_);
    auto* const description = static_cast<RENDER_PARA*>(record);
    if (!backwards_) return queue_->InputMainData(data, length, nullptr, 0, kDataVideo, description);
    // A key frame opens the next group, so the one gathered so far is complete and must be turned
    // before this picture joins.
    if (description->key_frame) TurnRound();
    if (reverse_->GetSpareNodeCount() == 0) return MP_E_NO_ROOM;
    return reverse_->InputMainData(data, length, nullptr, 0, kDataVideo, description);
  }
  uint32_t DirectPlay(uint8_t* data, uint32_t length, RENDER_PARA* description) override {
    std::lock_guard lock(main_);
    return queue_->InputMainData(data, length, nullptr, 0, kDataVideo, description);
  }
  uint32_t PushRemainData() override {
    std::lock_guard lock(main_);
    if (!backwards_) return MP_E_ORDER;
    // No key frame follows the last group, so it has to be turned by this call.
    TurnRound();
    return MP_OK;
  }
  uint32_t NotifyUseBacSample(int on) override {
    std::lock_guard lock(main_);
    backwards_ = on != 0;
    // Pictures gathered for backward play would be in the wrong order afterwards, so they are
    // dropped.
    if (!on) reverse_->ClearBufferList();
    return 1;
  }
  uint32_t ClearBuffer(_MP_BUFFER_ kind) override {
    if (kind != MP_BUFFER_VIDEO) return MP_OK;
    // RenderData holds render_ until Toy::Show returns, so clearing waits for a picture that is
    // just being shown.
    CMPLock render(render_);
    std::lock_guard lock(main_);
    queue_->ClearBufferList();
    reverse_->ClearBufferList();
    return MP_OK;
  }
  uint32_t ClearHandNode() override {
    CMPLock render(render_);
    std::lock_guard lock(main_);
    has_shown_ = false;
    return MP_OK;
  }
  uint32_t RenderData(int) override {
    CMPLock render(render_);
    Shown shown;
    {
      std::lock_guard lock(main_);
      DATA_NODE* const node = queue_->GetDataNode();
      if (!node) return MP_OK;
      uint32_t number;
      std::memcpy(&number, node->data, sizeof(number));
      // All that is needed from the node is copied before CommitRead, which gives the node back
      // for new data.
      last_ = node->frame;
      has_shown_ = true;
      if (node->frame.key_frame) last_key_ = node->frame.time_stamp;
      shown = {number, node->frame.time_stamp, ZR_GetTickCount(), stage_->GetPlayHandle()};
      queue_->CommitRead();
    }
    // main_ is free by now, so the decoder can fill the queue while Show waits or a callback runs;
    // render_ still keeps pictures in order.
    toy_.Show(shown);
    return MP_OK;
  }
  uint32_t Refresh(int) override {
    ++toy_.refreshes;
    return MP_OK;
  }
  uint32_t ThrowOneFrameData() override {
    CMPLock render(render_);
    std::lock_guard lock(main_);
    if (queue_->GetDataNode()) queue_->CommitRead();
    return MP_OK;
  }
  uint32_t GetNodeCount(uint32_t* filled, uint32_t* free) override {
    *filled = queue_->GetDataNodeCount();
    *free = queue_->GetSpareNodeCount();
    return MP_OK;
  }
  uint32_t GetBufferValue(_MP_BUFFER_ kind, uint32_t* value) override {
    if (kind != MP_BUFFER_VIDEO_WAITING) return MP_E_PARAMETER;
    std::lock_guard lock(main_);
    *value = queue_->GetDataNodeCount() + reverse_->GetDataNodeCount();
    return MP_OK;
  }
  // Tells the time of the next picture to be shown, not of the last one. With an empty queue
  // time_stamp stays as it was.
  uint32_t GetTimeStamp(uint32_t& time_stamp) override {
    std::lock_guard lock(main_);
    DATA_NODE* const node = queue_->GetDataNode();
    if (node) time_stamp = node->frame.time_stamp;
    return node ? MP_OK : MP_E_NO_ROOM;
  }
  uint32_t GetSystemTime(_MP_SYSTEM_TIME_& time) override {
    uint32_t ms = 0;
    if (const uint32_t result = GetTimeStamp(ms)) return result;
    // The base lies two seconds before midnight on 28 February of a leap year, so adding 2000 ms
    // crosses into the 29th.
    time = {2024, 2, 0, 28, 23, 59, 58, 0};
    MakeGlobalTime(ms, &time);
    return MP_OK;
  }
  uint32_t GetLastKeyTimeStamp(uint32_t* time_stamp) override {
    std::lock_guard lock(main_);
    *time_stamp = last_key_;
    return MP_OK;
  }
  uint32_t GetCurrentFrameInfo(_MP_FRAME_INFO_* info) override {
    std::lock_guard lock(main_);
    if (!has_shown_) return MP_E_ORDER;
    *info = {};
    info->frame_number = last_.frame_number;
    info->absolute_frame_number = last_.container_frame_number;
    info->time_stamp = last_.time_stamp;
    info->key_frame = last_.key_frame;
    info->time_per_frame = toy_.is.interval;
    info->width = last_.width;
    info->height = last_.height;
    return MP_OK;
  }
  uint32_t GetOneFrameNeedDisplay() override { return queue_->GetDataNodeCount() > 0; }
  int GetNeedDisplay() override { return 1; }

 private:
  // The group that was gathered is whole: its last picture comes first.
  void TurnRound() {
    reverse_->SwitchHT();
    // Moves only as many pictures as queue_ has room for: a group of ten meets an empty queue of
    // six, and four stay in reverse_.
    while (queue_->GetSpareNodeCount() > 0 && reverse_->GetDataNode()) {
      DATA_NODE* const node = reverse_->GetDataNode();
      queue_->InputMainData(node->data, node->data_length, nullptr, 0, kDataVideo, &node->frame);
      reverse_->CommitRead();
    }
  }

  Toy& toy_;
  IRendererStage* const stage_;
  CMPMutex render_;
  std::mutex main_;
  // Its size comes from toy_, which therefore has to be declared before it.
  const std::unique_ptr<CDataCtrl> queue_ = std::make_unique<CDataCtrl>(toy_.is.queue, kPictureSize, 0, 0, 0);
  const std::unique_ptr<CDataCtrl> reverse_ = std::make_unique<CDataCtrl>(100, kPictureSize, 1, 0, 2);
  bool backwards_ = false;
  bool has_shown_ = false;
  RENDER_PARA last_ = {};
  uint32_t last_key_ = 0;
};

// Keeps what the renderer had no room for, as the video decoder does.
class ToySoundDecoder final : public FakeDecoder {
 public:
  explicit ToySoundDecoder(IDecoderStage* stage) : stage_(stage) {}
  // New data is accepted in every case, even when MP_E_SOUND_PENDING is returned, so the caller
  // must not send it again; a call with null data retries what waits.
  uint32_t DecodeFrame(uint8_t* data, uint32_t, void* record) override {
    if (data) {
      uint32_t frame;
      std::memcpy(&frame, data, sizeof(frame));
      waiting_.push_back({frame, static_cast<AUDIO_DEC_PARA*>(record)->time_stamp});
    }
    const _PIN_PROP_ property = {kPinAudio};
    stage_->ConnectPin(kChannelAudio, &property);
    while (!waiting_.empty()) {
      _WAVE_INFO_TAG tag = {};
      tag.time_stamp = waiting_.front().second;
      const uint32_t result =
          stage_->DoOutput(kChannelAudio, reinterpret_cast<uint8_t*>(&waiting_.front().first), kFrameBytes, &tag);
      if (result == MP_E_NO_ROOM) return MP_E_SOUND_PENDING;
      waiting_.pop_front();
    }
    return MP_OK;
  }

 private:
  IDecoderStage* const stage_;
  std::deque<std::pair<uint32_t, uint32_t>> waiting_;
};

// A queue in front of a device that plays what it gets without a gap, and holds up to 16 frames.
class ToySound final : public FakeRenderer {
 public:
  explicit ToySound(Toy& toy) : toy_(toy) { queue_->Init(); }

  uint32_t InputData(uint8_t* data, uint32_t length, void* tag) override {
    std::unique_lock lock(mutex_);
    const uint32_t result =
        queue_->InputMainData(data, length, nullptr, 0, kDataAudio, static_cast<_WAVE_INFO_TAG*>(tag));
    // RenderData locks the same mutex, which is not recursive, so it has to be free before the
    // call.
    lock.unlock();
    if (!by_clock_) RenderData(0);
    return result;
  }
  uint32_t SyncToAudio(int on) override {
    by_clock_ = on != 0;
    return MP_OK;
  }
  uint32_t RenderData(int) override {
    std::lock_guard lock(mutex_);
    DATA_NODE* const node = queue_->GetDataNode();
    const int64_t now = ZR_GetTickCount();
    // The device is full while more than 15 frames lie ahead. At 40 ms, a free_at_ 600 ms from now
    // still takes one frame and moves to 640 ms; the next has to wait.
    if (!node || free_at_ > now + 15 * toy_.is.interval) return MP_OK;
    // Sound joins on to the frame before it, or starts now if the device has run dry.
    Shown heard = {0, node->wave.time_stamp, std::max(free_at_, now)};
    std::memcpy(&heard.number, node->data, sizeof(heard.number));
    free_at_ = heard.at + toy_.is.interval;
    queue_->CommitRead();
    toy_.Hear(heard);
    return MP_OK;
  }
  uint32_t PushRemainData() override {
    // Passes on one frame at most.
    RenderData(0);
    return MP_E_END_OF_DATA;
  }
  uint32_t ClearBuffer(_MP_BUFFER_) override {
    std::lock_guard lock(mutex_);
    // Only the queue is emptied; free_at_ stays, so what the device already has still plays out.
    queue_->ClearBufferList();
    return MP_OK;
  }
  uint32_t ThrowOneFrameData() override {
    std::lock_guard lock(mutex_);
    if (queue_->GetDataNode()) queue_->CommitRead();
    return MP_OK;
  }
  uint32_t GetTimeStamp(uint32_t& time_stamp) override {
    std::lock_guard lock(mutex_);
    DATA_NODE* const node = queue_->GetDataNode();
    if (node) time_stamp = node->wave.time_stamp;
    return node ? MP_OK : MP_E_NO_ROOM;
  }
  uint32_t GetNodeCount(uint32_t* filled, uint32_t* free) override {
    *filled = queue_->GetDataNodeCount();
    *free = queue_->GetSpareNodeCount();
    return MP_OK;
  }
  uint32_t GetBufferValue(_MP_BUFFER_, uint32_t* value) override {
    *value = queue_->GetDataNodeCount();
    return MP_OK;
  }

 private:
  Toy& toy_;
  std::mutex mutex_;
  const std::unique_ptr<CDataCtrl> queue_ = std::make_unique<CDataCtrl>(15, kFrameBytes, 0, 0, 0);
  int64_t free_at_ = 0;
  std::atomic<bool> by_clock_ = true;  // else a frame is played as it comes
};

}  // namespace

Toy::Toy(Recording recording) : is(recording) {
  // The factories are global, so a second Toy would replace those of the first.
  g_factories.file_source = [this](ISourceStage* stage) { return std::make_shared<ToySource>(*this, stage, true); };
  g_factories.stream_source = [this](ISourceStage* stage) { return std::make_shared<ToySource>(*this, stage, false); };
  g_factories.splitter = [this](ISplitterStage* stage, uint32_t) {
    return std::make_shared<ToySplitter>(*this, stage);
  };
  g_factories.decoder = [this](IDecoderStage* stage, uint32_t, uint32_t channel) -> std::shared_ptr<IDecoder> {
    if (channel == kChannelAudio) return std::make_shared<ToySoundDecoder>(stage);
    return std::make_shared<ToyDecoder>(*this, stage);
  };
  g_factories.renderer = [this](IRendererStage* stage, uint32_t kind, void*) -> std::shared_ptr<IRenderer> {
    if (kind == kPinAudio) return std::make_shared<ToySound>(*this);
    return std::make_shared<ToyRenderer>(*this, stage);
  };
}

Toy::~Toy() {
  // The lambdas hold this, so they must not outlive the object.
  g_factories = {};
}

void Toy::Show(const Shown& shown) {
  const auto may_show = [this, self = std::this_thread::get_id()] {
    // Read once, so that both comparisons see the same value even if a test changes it meanwhile.
    // The empty id lets every thread through.
    const std::thread::id only = only_from;
    return only == std::thread::id() || only == self;
  };
  Until(may_show);
  {
    std::lock_guard lock(mutex_);
    // Recorded before the callback and with the lock released again, so on_display can call
    // ShownCount or TakeShown and finds this picture there.
    shown_.push_back(shown);
  }
  if (!on_display) return;
  CallbackMark mark(CallbackKind::kOther);
  on_display(shown);
}

std::vector<Shown> Toy::TakeShown() {
  std::lock_guard lock(mutex_);
  // Leaves an empty list behind, so each picture is returned once.
  return std::exchange(shown_, {});
}

void Toy::Hear(const Shown& heard) {
  std::lock_guard lock(mutex_);
  heard_.push_back(heard);
}

std::vector<Shown> Toy::TakeHeard() {
  std::lock_guard lock(mutex_);
  return std::exchange(heard_, {});
}

size_t Toy::ShownCount() {
  std::lock_guard lock(mutex_);
  return shown_.size();
}

std::vector<uint32_t> Toy::TakeShownNumbers() {
  std::vector<uint32_t> numbers;
  for (const Shown& shown : TakeShown()) numbers.push_back(shown.number);
  return numbers;
}
