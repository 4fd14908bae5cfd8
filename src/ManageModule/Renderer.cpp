/*
 * Keeps what the application asks of the display and the sound, and hands it to renderers that are
 * made late, when a window is set or data arrives. Setters write to the kept RendererSettings,
 * pass the value to a living renderer, or both; ObtainVideo, ObtainAudio and SetVideoWindow replay
 * kept values on a new one. Data comes in through the pins, whose GetProxy call finds or makes the
 * renderer for the channel. Video needs a window set beforehand, null included, while audio does
 * not. Close returns the settings to their initial values apart from the two engine choices.
 */
#include "src/ManageModule/Renderer.h"

#include <algorithm>

namespace {

constexpr int kMaxEffect = 128;
constexpr int kMaxSharpen = 6;
// What stands for overlays without a kind of their own: the accumulated analysis record.
constexpr uint32_t kAnalysisRecord = 20;

// Queue lengths that the renderers accept, and what stands for any other.
constexpr uint32_t kMaxPictures = 50;
constexpr uint32_t kDefaultPictures = 6;
constexpr uint32_t kMaxSoundFrames = 25;
constexpr uint32_t kDefaultSoundFrames = 15;

// Slots in which a channel's registrations are kept. Draw callbacks take one slot for each region:
// with kDraw at 7, region 3 lands in slot 10.
enum RendererCallback : uint32_t {
  kDisplay,
  kDisplayInner,
  kWatermark,
  kIVSDraw,
  kDimension,
  kAdditionData,
  kRunTimeInfo,
  kDraw,  // and one further for each region: stays the last
};
static_assert(kDraw + kDisplayRegions <= kStageCallbacks);

// user is the stage.
uint32_t FrameRateCB(void*, void* user, int, uint32_t ms) {
  // A call without a stage is answered as done. The value is the time of one picture, so 40 means
  // 25 pictures a second.
  return user ? static_cast<CRenderer*>(user)->FPSChangeCB(ms) : MP_OK;
}

}  // namespace

// The pin's type picks the kind of renderer and its output index the channel. GetProxy may make
// the renderer right here, when the first data arrives.
uint32_t CRendererInput::InputData(uint8_t* data, uint32_t length, void* info) {
  const uint32_t kind = GetPinProp().type;
  if (kind != kPinAudio && kind != kPinVideo) return MP_E_PARAMETER;
  const CRenderer::ModulePtr module = owner_->GetProxy(kind, GetOutputIndex());
  // For video this also happens while no window was set, since ObtainVideo then has nothing to
  // make a renderer with.
  if (!module) return MP_E_ORDER;
  if (kind == kPinAudio) return module->InputData(data, length, info);
  if (!info) return MP_E_PARAMETER;
  // Every record that comes from a video decoder begins with its type.
  switch (*static_cast<const uint32_t*>(info)) {
    case kRenderPrivate:
      return module->InputPrivateData(data, length, static_cast<PRIVATE_DIS*>(info));
    case kRenderYv12:
    case kRenderSurface:
      return module->InputData(data, length, info);
    // Records of other types are dropped, yet the caller sees success.
    default:
      return MP_OK;
  }
}

CRenderer::CRenderer(IPlayerServices* player, int port)
    : player_(player), port_(port), inputs_(MakePins<CRendererInput>(this)) {}

CRenderer::~CRenderer() {
  Close();
}

// The second video stream shares the pin of the first, as it shares channel 0.
CBaseInput* CRenderer::GetInput(int index) {
  return PinAt(inputs_, index == static_cast<int>(kChannelSubVideo) ? static_cast<int>(kChannelVideo) : index);
}

uint32_t CRenderer::Close() {
  RendererSettings initial;
  // The application chooses engines for the player, not for what it plays.
  Kept([&](const RendererSettings& kept) {
    initial.video_engine = kept.video_engine;
    initial.audio_engine = kept.audio_engine;
  });
  // The engines must be read before this call, which replaces the settings.
  Clear(initial);
  ResetPins(inputs_);
  return MP_OK;
}

CRenderer::ModulePtr CRenderer::GetProxy(uint32_t kind, uint32_t channel) {
  // Checked here because ObtainVideo and ObtainAudio use channel as an array index without a check
  // of their own.
  if (channel >= kStageChannels) return nullptr;
  if (kind == kPinVideo) return ObtainVideo(channel);
  if (kind == kPinAudio) return ObtainAudio(channel);
  return nullptr;
}

// Gives Obtain two steps: one makes the renderer, the other brings it up to the kept settings.
// Effects and picture parts are not among them; SetVideoWindow applies those for its region.
CRenderer::ModulePtr CRenderer::ObtainVideo(uint32_t channel) {
  bool is_new = false;
  const ModulePtr module = Obtain(
      channel, kPinVideo,
      [&]() -> ModulePtr {
        const RendererSettings kept = Kept(std::identity());
        // Takes the lowest region in use: with 1 and 3 marked, the renderer starts with the window
        // of region 1. With none marked no renderer is made, and the caller gets null.
        const auto used = std::find(kept.region_in_use.begin(), kept.region_in_use.end(), true);
        if (used == kept.region_in_use.end()) return nullptr;
        const auto region = static_cast<size_t>(used - kept.region_in_use.begin());
        return CreateRenderer(this, kPinVideo, channel, kept.channel[channel].region[region].window, port_);
      },
      [&](IRenderer& made, const RendererSettings& kept) {
        is_new = true;
        const RendererSettings::Channel& own = kept.channel[channel];
        if (kept.follow_frame_rate) made.RegisterInnerFrameRateCB(FrameRateCB, this, static_cast<int>(channel));
        if (own.buffer_value) made.SetBufferValue(own.buffer_kind, own.buffer_value);
        made.SetVideoEngine(kept.video_engine);
        made.SetStreamMode(kept.stream_mode);
        made.SetDecodeEngine(kept.decode_engine);
      });
  // The setup step sees the settings as const, so the flag is written once Obtain is done. The
  // renderer just made was set up with the earlier value; one made later registers FrameRateCB,
  // unless the flag was cleared in between.
  if (is_new) Keep(channel, [](RendererSettings& kept) { kept.follow_frame_rate = true; });
  return module;
}

CRenderer::ModulePtr CRenderer::ObtainAudio(uint32_t channel) {
  return Obtain(
      channel, kPinAudio,
      [&] {
        // Sound takes the window of the first video region whatever its own channel is, or null
        // when none was set.
        void* const window = Kept([](const RendererSettings& kept) { return kept.channel[0].region[0].window; });
        return CreateRenderer(this, kPinAudio, channel, window, port_);
      },
      [&](IRenderer& made, const RendererSettings& kept) {
        const RendererSettings::Channel& own = kept.channel[channel];
        if (own.buffer_value) made.SetBufferValue(own.buffer_kind, own.buffer_value);
        made.SetDisplayMode(own.display_mode);
        made.SetAudioEngine(kept.audio_engine);
        made.SetVolume(kept.volume);
        made.AdjustWaveAudio(kept.wave_adjustment);
        made.SyncToAudio(kept.sync_to_audio);
        made.SetStreamMode(kept.stream_mode);
      });
}

// Serves calls whose value has no place in RendererSettings. The null window marks region 0 as in
// use, which is what ObtainVideo looks for.
void CRenderer::EnsureVideo() {
  if (!ModuleAt(kChannelVideo)) SetVideoWindow(nullptr, 0, kChannelVideo);
}

// Makes the video renderer if need be and brings one region up to its kept settings. The window is
// stored and its region marked before ObtainVideo runs, as that searches the marks.
uint32_t CRenderer::SetVideoWindow(void* window, uint32_t region, uint32_t channel) {
  if (channel >= kStageChannels || region >= kDisplayRegions) return MP_E_PARAMETER;
  ModulePtr module = Keep(channel, [=](RendererSettings& kept) {
    kept.channel[channel].region[region].window = window;
    kept.region_in_use[region] = true;
  });
  if (!module) module = ObtainVideo(channel);
  if (!module) return MP_E_NO_MEMORY;

  const RendererSettings::Region view =
      Kept([=](const RendererSettings& kept) { return kept.channel[channel].region[region]; });
  const int index = static_cast<int>(region);
  const auto apply = [&](_MP_VIDEO_EFFECT_ effect) {
    const int value = view.effect[effect];
    // Neutral values are not sent: a brightness left at 64 is skipped, while 80 goes to the
    // module.
    if (value != RendererSettings::kNeutral[effect]) module->SetVideoEffect(effect, value, index);
  };
  // This filter decides how the display is made.
  apply(MP_EFFECT_DISPLAY_FILTER_16);
  module->SetVideoWindow(window, index);
  module->SetNeedDisplay(index, view.need_display);
  if (view.has_part) module->SetDisplayRegion(&view.part, index);
  for (const _MP_VIDEO_EFFECT_ effect :
       {MP_EFFECT_BRIGHTNESS, MP_EFFECT_CONTRAST, MP_EFFECT_SATURATION, MP_EFFECT_HUE, MP_EFFECT_SHARPEN,
        MP_EFFECT_DISPLAY_FILTER_8, MP_EFFECT_PICTURE_SIZE, MP_EFFECT_DISPLAY_FILTER}) {
    apply(effect);
  }
  // The window is set a second time, now that the other settings are in place, and this answer is
  // the one returned; those of the calls above are ignored.
  const uint32_t result = module->SetVideoWindow(window, index);
  if (!window && region > 0) module->DisableDisplayWindow(region);  // its last picture would stay
  // A kept addition data registration is repeated on the module after a window change.
  if (const auto tell = Registered(channel, kAdditionData)) tell(*module);
  return result;
}

// With a module, the part is tried there first and kept only if accepted. Without one it is kept
// unchecked until SetVideoWindow applies it.
uint32_t CRenderer::SetDisplayRegion(const _MP_RECT_* rect, uint32_t region, uint32_t channel) {
  if (channel >= kStageChannels || region >= kDisplayRegions) return MP_E_PARAMETER;
  const auto keep = [=](RendererSettings& kept) {
    RendererSettings::Region& view = kept.channel[channel].region[region];
    // A null rect means the whole picture; the old part stays stored but is ignored.
    view.has_part = rect != nullptr;
    if (rect) view.part = *rect;
  };
  const ModulePtr module = ModuleOrKeep(channel, keep);
  if (!module) return MP_OK;
  const int index = static_cast<int>(region);
  const uint32_t result = module->SetDisplayRegion(rect, index);
  if (result == MP_OK) {
    Keep(channel, keep);
  } else {
    // Before the first picture a module also remembers what it refuses.
    const RendererSettings::Region view =
        Kept([=](const RendererSettings& kept) { return kept.channel[channel].region[region]; });
    // Puts back what was in force before: the part kept earlier, or null if there was none.
    module->SetDisplayRegion(view.has_part ? &view.part : nullptr, index);
  }
  return result;
}

// Not kept: without a renderer the call has no effect and still answers MP_OK, so a renderer made
// later knows nothing of it.
uint32_t CRenderer::SetDisplayRegionOnWnd(const _MP_RECT_* rect, uint32_t region, uint32_t channel) {
  if (channel >= kStageChannels || region >= kDisplayRegions) return MP_E_PARAMETER;
  if (DecodesInHardware()) return MP_E_NOT_SUPPORTED;
  return Forward(channel, MP_OK, &IRenderer::SetDisplayRegionOnWnd, rect, static_cast<int>(region));
}

// Sharpness applies to the four regions together and must lie in 0 to 6. Effects numbered below it
// run from 0 to 128, and a value outside that is kept as neutral: 200 for brightness is stored as
// 64.
uint32_t CRenderer::SetVideoEffect(_MP_VIDEO_EFFECT_ effect, int value, uint32_t region, uint32_t channel) {
  if (channel >= kStageChannels || region >= kDisplayRegions) return MP_E_PARAMETER;
  if (DecodesInHardware() || effect >= RendererSettings::kEffects) return MP_E_NOT_SUPPORTED;
  const bool every_region = effect == MP_EFFECT_SHARPEN;
  if (every_region && (value < 0 || value > kMaxSharpen)) return MP_E_PARAMETER;
  const bool out_of_range = effect < MP_EFFECT_SHARPEN && (value < 0 || value > kMaxEffect);
  const ModulePtr module = Keep(channel, [=](RendererSettings& kept) {
    for (uint32_t i = 0; i < kDisplayRegions; ++i) {
      if (i != region && !every_region) continue;
      kept.channel[channel].region[i].effect[effect] = out_of_range ? RendererSettings::kNeutral[effect] : value;
    }
  });
  if (!module) return MP_OK;
  // The module gets the caller's own value, even where the kept one became neutral, and its answer
  // is returned.
  if (!every_region) return module->SetVideoEffect(effect, value, static_cast<int>(region));
  uint32_t result = MP_OK;
  for (uint32_t i = 0; i < kDisplayRegions; ++i) {
    // The answers are combined, so a refusal in one region shows in the result while the others
    // still get the value.
    result |= module->SetVideoEffect(effect, value, static_cast<int>(i));
  }
  return result;
}

// Answers from the kept settings without asking a module, so a brightness set to 200 reads back as
// 64. A region whose window is null counts as not ready.
uint32_t CRenderer::GetVideoEffect(_MP_VIDEO_EFFECT_ effect, int* value, uint32_t region, uint32_t channel) {
  if (channel >= kStageChannels || region >= kDisplayRegions || !value) return MP_E_PARAMETER;
  return Kept([=](const RendererSettings& kept) {
    const RendererSettings::Region& view = kept.channel[channel].region[region];
    if (!view.window) return MP_E_ORDER;
    if (effect > MP_EFFECT_SHARPEN) return MP_E_NOT_SUPPORTED;
    *value = view.effect[effect];
    return MP_OK;
  });
}

uint32_t CRenderer::SetNeedDisplay(uint32_t region, int on, uint32_t channel) {
  if (channel >= kStageChannels || region >= kDisplayRegions) return MP_E_PARAMETER;
  const ModulePtr module =
      Keep(channel, [=](RendererSettings& kept) { kept.channel[channel].region[region].need_display = on; });
  // MP_E_ORDER does not mean that the switch was lost: it is kept, and SetVideoWindow applies it.
  return module ? module->SetNeedDisplay(static_cast<int>(region), on) : MP_E_ORDER;
}

int CRenderer::GetNeedDisplay(uint32_t channel) {
  const ModulePtr module = ModuleAt(channel);
  return module ? module->GetNeedDisplay() : 0;
}

uint32_t CRenderer::SetDisplayFlag(int on) {
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::SetDisplayFlag, on);
}

uint32_t CRenderer::SetRotateAngle(uint32_t region, uint32_t angle) {
  if (DecodesInHardware()) return MP_E_NOT_SUPPORTED;
  // The angle is not among the kept settings, so a renderer has to exist to take it.
  EnsureVideo();
  return Forward(kChannelVideo, MP_E_ORDER, &IRenderer::SetRotateAngle, region, angle);
}

// The engine is set while a renderer is being made, so the choice must come before that;
// afterwards the answer is MP_E_ORDER.
uint32_t CRenderer::SetVideoEngine(_VIDEO_ENGINE_ engine) {
  const auto keep = [=](RendererSettings& kept) { kept.video_engine = engine; };
  return ModuleOrKeep(kChannelVideo, keep) ? MP_E_ORDER : MP_OK;
}

uint32_t CRenderer::GetVideoEngine(_VIDEO_ENGINE_* engine) {
  if (!engine) return MP_E_PARAMETER;
  *engine = Kept([](const RendererSettings& kept) { return kept.video_engine; });
  return MP_OK;
}

uint32_t CRenderer::SetAudioEngine(_AUDIO_ENGINE_ engine) {
  const auto keep = [=](RendererSettings& kept) { kept.audio_engine = engine; };
  return ModuleOrKeep(kChannelAudio, keep) ? MP_E_ORDER : MP_OK;
}

uint32_t CRenderer::GetAudioEngine(_AUDIO_ENGINE_* engine) {
  if (!engine) return MP_E_PARAMETER;
  *engine = Kept([](const RendererSettings& kept) { return kept.audio_engine; });
  return MP_OK;
}

uint32_t CRenderer::SetVolume(uint16_t volume) {
  // Kept even while a renderer plays, so that one made later starts at this volume.
  const ModulePtr module = Keep(kChannelAudio, [=](RendererSettings& kept) { kept.volume = volume; });
  return module ? module->SetVolume(volume) : MP_OK;
}

uint32_t CRenderer::GetVolume(uint16_t* volume) {
  if (!volume) return MP_E_PARAMETER;
  *volume = Kept([](const RendererSettings& kept) { return kept.volume; });
  // A module may replace the kept value just written, which stands if there is no audio renderer.
  return Forward(kChannelAudio, MP_OK, &IRenderer::GetVolume, volume);
}

uint32_t CRenderer::AdjustWaveAudio(long adjustment) {
  if (adjustment < -100 || adjustment > 100) return MP_E_PARAMETER;
  const ModulePtr module = Keep(kChannelAudio, [=](RendererSettings& kept) { kept.wave_adjustment = adjustment; });
  return module ? module->AdjustWaveAudio(adjustment) : MP_OK;
}

// Not kept: it needs a living audio renderer, and one made later does not learn of it.
uint32_t CRenderer::SetSoundMute(int mute) {
  return Forward(kChannelAudio, MP_E_ORDER, &IRenderer::PauseSound, mute);
}

uint32_t CRenderer::OpenSound(uint32_t channel) {
  return Forward(channel, MP_OK, &IRenderer::OpenSound);
}

uint32_t CRenderer::CloseSound(uint32_t channel) {
  return Forward(channel, MP_OK, &IRenderer::CloseSound);
}

uint32_t CRenderer::SyncToAudio(int on) {
  const ModulePtr module = Keep(kChannelAudio, [=](RendererSettings& kept) { kept.sync_to_audio = on; });
  return module ? module->SyncToAudio(on) : MP_OK;
}

// Lengths outside the accepted range are kept as defaults: 0 or 60 pictures become 6, and 30 sound
// frames become 15. Other kinds are kept unchecked.
uint32_t CRenderer::SetBufferValue(_MP_BUFFER_ kind, uint32_t value, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  uint32_t usable = value;
  if (kind == MP_BUFFER_VIDEO && (value == 0 || value > kMaxPictures)) usable = kDefaultPictures;
  if (kind == MP_BUFFER_AUDIO && (value == 0 || value > kMaxSoundFrames)) usable = kDefaultSoundFrames;
  // A channel has room for one kind, so a second call with another kind replaces the first.
  const ModulePtr module = Keep(channel, [=](RendererSettings& kept) {
    kept.channel[channel].buffer_kind = kind;
    kept.channel[channel].buffer_value = usable;
  });
  return module ? module->SetBufferValue(kind, value) : MP_OK;
}

uint32_t CRenderer::GetBufferValue(_MP_BUFFER_ kind, uint32_t* value, uint32_t channel) {
  if (channel >= kStageChannels || !value) return MP_E_PARAMETER;
  const ModulePtr module = ModuleAt(channel);
  // What follows answers when there is no module or its own answer fails.
  if (module && module->GetBufferValue(kind, value) == MP_OK) return MP_OK;
  switch (kind) {
    case MP_BUFFER_VIDEO:
      *value = Kept([=](const RendererSettings& kept) { return kept.channel[channel].buffer_value; });
      return MP_OK;
    case MP_BUFFER_AUDIO:
      *value = kDefaultSoundFrames;
      return MP_OK;
    case MP_BUFFER_VIDEO_WAITING:
    case MP_BUFFER_AUDIO_WAITING:
      *value = 0;
      return MP_OK;
    default:
      return MP_E_NOT_SUPPORTED;
  }
}

uint32_t CRenderer::InputAnalysis(uint8_t* data, uint32_t length, uint32_t time_stamp, uint32_t channel) {
  if (!data) return MP_OK;
  // Begins with its type, like the video records at the input pin. It lives on the stack, so the
  // module may use the pointer only during the call.
  PRIVATE_DIS record = {kRenderPrivate, kAnalysisRecord, time_stamp};
  return Forward(channel, MP_E_ORDER, &IRenderer::InputPrivateData, data, length, &record);
}

// Bypasses the pins: the record type is not looked at here and no renderer is made, so one must
// exist already.
uint32_t CRenderer::InputData(uint8_t* data, uint32_t length, RENDER_PARA* description, uint32_t channel) {
  return Forward(channel, MP_E_ORDER, &IRenderer::InputData, data, length, description);
}

uint32_t CRenderer::SetDisplayMode(int mode, uint32_t channel) {
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  const ModulePtr module =
      ModuleOrKeep(channel, [=](RendererSettings& kept) { kept.channel[channel].display_mode = mode; });
  return module ? module->SetDisplayMode(mode) : MP_OK;
}

uint32_t CRenderer::SetStreamMode(int mode) {
  const ModulePtr module = ModuleOrKeep(kChannelVideo, [=](RendererSettings& kept) { kept.stream_mode = mode; });
  return module ? module->SetStreamMode(mode) : MP_OK;
}

uint32_t CRenderer::SetDecodeEngine(uint32_t engine) {
  // Kept in both cases, because DecodesInHardware reads it from the settings to refuse effects,
  // rotation and regions on the window.
  const ModulePtr module = Keep(kChannelVideo, [=](RendererSettings& kept) { kept.decode_engine = engine; });
  return module ? module->SetDecodeEngine(engine) : MP_OK;
}

bool CRenderer::DecodesInHardware() const {
  return Kept([](const RendererSettings& kept) { return kept.decode_engine == 1; });
}

uint32_t CRenderer::ReturnVsubSurfaceFlag(uint32_t flag) {
  return player_ ? player_->ReturnVsubSurfaceFlag(flag) : MP_E_ORDER;
}

uint32_t CRenderer::FPSChangeCB(uint32_t ms_per_frame) {
  return player_ ? player_->SetTimePerFrame(ms_per_frame) : MP_E_PARAMETER;
}

uint32_t CRenderer::SetInnerFrameRateCB(int number) {
  // Number 1 is channel 0. A 0 wraps to 4294967295 and fails the range check, as does a negative
  // number.
  const uint32_t channel = static_cast<uint32_t>(number) - 1;
  const ModulePtr module = Keep(channel, [](RendererSettings& kept) { kept.follow_frame_rate = true; });
  if (channel >= kStageChannels) return MP_E_PARAMETER;
  return module ? module->RegisterInnerFrameRateCB(FrameRateCB, this, number - 1) : MP_OK;
}

uint32_t CRenderer::DisableInnerFrameRateCB(int) {
  // ObtainVideo reads this flag while it sets up a renderer, so the change concerns the next one
  // made.
  Keep(0, [](RendererSettings& kept) { kept.follow_frame_rate = false; });
  return MP_OK;
}

uint32_t CRenderer::RegisterDisplayCB(MP_DisplayCB function, void* user, uint32_t region, uint32_t channel) {
  if (region >= kDisplayRegions) return MP_E_PARAMETER;
  // The values are captured by copy, since a kept registration can run after this call has ended.
  // The regions of a channel share this one slot.
  return Register(channel, kDisplay, function, [=](IRenderer& module) {
    return module.RegisterDisplayCB(function, user, static_cast<int>(region));
  });
}

uint32_t CRenderer::RegisterDisplayInnerCB(MP_DisplayInnerCB function, void* user, uint32_t region, uint32_t channel) {
  if (region >= kDisplayRegions) return MP_E_PARAMETER;
  return Register(channel, kDisplayInner, function, [=](IRenderer& module) {
    return module.RegisterDisplayInnerCB(function, user, static_cast<int>(region));
  });
}

uint32_t CRenderer::RegisterWatermarkCB(MP_WatermarkCB function, void* user, uint32_t channel) {
  return Register(channel, kWatermark, function,
                  [=](IRenderer& module) { return module.RegisterWatermarkCB(function, user); });
}

uint32_t CRenderer::RegisterDrawCB(MP_DrawCB function, void* user, uint32_t region, uint32_t channel) {
  if (region >= kDisplayRegions) return MP_E_PARAMETER;
  // Here the slot depends on the region, so the check above also keeps it in range: region 4 would
  // be slot 11.
  return Register(channel, kDraw + region, function, [=](IRenderer& module) {
    return module.RegisterDrawCB(function, user, static_cast<int>(region), static_cast<int>(channel));
  });
}

uint32_t CRenderer::RegisterIVSDrawCB(MP_IVSDrawCB function, void* user, uint32_t region, uint32_t channel) {
  if (region >= kDisplayRegions) return MP_E_PARAMETER;
  return Register(channel, kIVSDraw, function, [=](IRenderer& module) {
    return module.RegisterIVSDrawCB(function, user, static_cast<int>(region), static_cast<int>(channel));
  });
}

uint32_t CRenderer::RegisterVideoDimensionCB(MP_VideoDimensionCB function, void* user, uint32_t channel) {
  return Register(channel, kDimension, function, [=](IRenderer& module) {
    return module.RegisterVideoDimensionCB(function, user, static_cast<int>(channel));
  });
}

uint32_t CRenderer::RegisterAdditionDataCB(uint32_t type, MP_AdditionDataCB function, void* user, uint32_t region,
                                           uint32_t channel) {
  if (region >= kDisplayRegions) return MP_E_PARAMETER;
  // The type is part of the registration, not of the slot. SetVideoWindow runs the kept
  // registration again.
  return Register(channel, kAdditionData, function, [=](IRenderer& module) {
    return module.RegisterAdditionDataCB(type, function, user, static_cast<int>(region), static_cast<int>(channel));
  });
}

uint32_t CRenderer::RegisterRunTimeInfoCB(MP_RunTimeInfoCB function, void* user, uint32_t channel) {
  // The channel picks the renderer and the slot but is not passed on to the module.
  return Register(channel, kRunTimeInfo, function,
                  [=](IRenderer& module) { return module.RegisterRunTimeInfoCB(function, user); });
}
