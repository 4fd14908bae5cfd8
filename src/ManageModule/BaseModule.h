#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <new>
#include <tuple>
#include <type_traits>
#include <utility>

#include "common/Stages.h"

// What the stages and their work modules may ask of the player that owns them.
struct IPlayerServices {
  // The handle that callbacks get.
  virtual void* GetPlayHandle() = 0;
  virtual bool IsLive() const { return false; }
  // A live stream goes on while its view stands still: what finds no room is left out.
  virtual bool IsFlooded() const { return false; }
  // A window, a display callback or a fisheye view.
  virtual bool HasViewer() const { return true; }
  // The video renderer found another frame interval in the stream.
  virtual uint32_t SetTimePerFrame(uint32_t ms) = 0;
  // A decode module asks for another engine (0 software, 1 hardware) for the whole player.
  virtual uint32_t SwitchDecodeEngine(uint32_t engine) = 0;
  // Whether surfaces of the second video stream are given back once they were displayed.
  virtual uint32_t ReturnVsubSurfaceFlag(uint32_t flag) = 0;

 protected:
  ~IPlayerServices() = default;
};

class CBasePin {
 public:
  explicit CBasePin(uint32_t index) : index_(index) {}
  virtual ~CBasePin() = default;
  CBasePin(const CBasePin&) = delete;
  CBasePin& operator=(const CBasePin&) = delete;

  void SetPinProp(const _PIN_PROP_* property) { type_ = property->type; }
  _PIN_PROP_ GetPinProp() const { return {type_}; }
  uint32_t GetOutputIndex() const { return index_; }

 private:
  const uint32_t index_;
  std::atomic<uint32_t> type_ = 0;
};

class CBaseInput : public CBasePin {
 public:
  using CBasePin::CBasePin;
  virtual uint32_t InputData(uint8_t* data, uint32_t length, void* info) = 0;
};

class CBaseOutput : public CBasePin {
 public:
  using CBasePin::CBasePin;
  void SetConnectedInput(CBaseInput* input) { input_ = input; }
  virtual uint32_t OutputData(uint8_t* data, uint32_t length, void* info) {
    return data ? Push(data, length, info) : MP_E_PARAMETER;
  }

 protected:
  uint32_t Push(uint8_t* data, uint32_t length, void* info) {
    CBaseInput* const input = input_;
    return input ? input->InputData(data, length, info) : MP_E_ORDER;
  }

 private:
  std::atomic<CBaseInput*> input_ = nullptr;
};

// The part of a stage that connects it to the next one. Pins live as long as their stage: threads that push
// may still hold one while the stage closes.
class CBaseModule : public virtual IModule {
 public:
  uint32_t RenderOutput(CBaseOutput* pin) override;
  uint32_t ConnectPin(int index, const _PIN_PROP_* property) override;
  uint32_t DoOutput(int index, uint8_t* data, uint32_t length, void* info) override;
  void SetNextModule(IModule* next) override { next_ = next; }

 protected:
  // One pin a channel, each made with its owner, where it has one, and its index.
  template <class Pin>
  using Pins = std::array<Pin, kStageChannels>;
  template <class Pin, class... Owner>
  static Pins<Pin> MakePins(Owner*... owner) {
    return [&]<uint32_t... i>(std::integer_sequence<uint32_t, i...>) {
      return Pins<Pin>{Pin(owner..., i)...};
    }
    (std::make_integer_sequence<uint32_t, kStageChannels>());
  }
  template <class Pin>
  static Pin* PinAt(Pins<Pin>& pins, int index) {
    return static_cast<uint32_t>(index) < kStageChannels ? &pins[static_cast<uint32_t>(index)] : nullptr;
  }
  template <class Pin>
  static void ResetPins(Pins<Pin>& pins) {
    const _PIN_PROP_ none;
    for (Pin& pin : pins) {
      pin.SetPinProp(&none);
      if constexpr (std::is_base_of_v<CBaseOutput, Pin>) pin.SetConnectedInput(nullptr);
    }
  }

 private:
  std::atomic<IModule*> next_ = nullptr;
};

constexpr uint32_t kStageCallbacks = 11;  // the most that a channel of any stage has

// Gives a module a callback of the application. Unlike std::function it never allocates: a failure while a module
// is being made would cost pictures, and nobody would be told.
template <class Module>
class Teller {
 public:
  Teller() = default;
  template <class Tell>
  Teller(Tell tell)
      : call_([](const void* kept, Module& module) { return (*static_cast<const Tell*>(kept))(module); }) {
    static_assert(sizeof(Tell) <= sizeof(kept_) && std::is_trivially_copyable_v<Tell>);
    new (kept_) Tell(tell);
  }
  explicit operator bool() const { return call_; }
  uint32_t operator()(Module& module) const { return call_(kept_, module); }

 private:
  uint32_t (*call_)(const void* kept, Module& module) = nullptr;
  alignas(void*) unsigned char kept_[32] = {};
};

// A stage with a work module on each channel, and the settings that a module made later starts with.
//
// The application, the thread that pushes and the thread that displays all come here at once. The mutex guards
// slots and settings, and is never held while a module works: a module that is replaced lives on until the
// last call into it has returned.
template <class Module, class Settings>
class CModuleStage : public CBaseModule {
 public:
  using ModulePtr = std::shared_ptr<Module>;

 protected:
  struct Slot {
    ModulePtr module;
    uint32_t kind = 0;
  };

  ModulePtr ModuleAt(uint32_t channel) const {
    if (channel >= kStageChannels) return nullptr;
    std::lock_guard lock(mutex_);
    return slots_[channel].module;
  }

  // The module that Obtain would let go for one of that kind.
  ModulePtr ModuleOfOtherKind(uint32_t channel, uint32_t kind) const {
    if (channel >= kStageChannels) return nullptr;
    std::lock_guard lock(mutex_);
    return slots_[channel].kind != kind ? slots_[channel].module : nullptr;
  }

  // Calls an operation of the channel's module.
  template <class Operation, class... Arguments>
  uint32_t Forward(uint32_t channel, uint32_t no_module, Operation operation, Arguments&&... arguments) const {
    if (channel >= kStageChannels) return MP_E_PARAMETER;
    const ModulePtr module = ModuleAt(channel);
    return module ? std::invoke(operation, *module, std::forward<Arguments>(arguments)...) : no_module;
  }

  // Changes the settings and gives the module that is there, which has to be told too. One that is being made
  // at this moment gets them before anyone sees it.
  template <class Change>
  ModulePtr Keep(uint32_t channel, Change change) {
    std::lock_guard lock(mutex_);
    change(settings_);
    ++version_;
    return channel < kStageChannels ? slots_[channel].module : nullptr;
  }
  // For settings that go to the module when there is one, and are only kept for one made later when there isn't.
  template <class Change>
  ModulePtr ModuleOrKeep(uint32_t channel, Change change) {
    std::lock_guard lock(mutex_);
    if (!slots_[channel].module) {
      change(settings_);
      ++version_;
    }
    return slots_[channel].module;
  }

  // Tells the module that is there of a callback, and each that is made later unless the application took it back.
  // which names it among those of the channel.
  uint32_t Register(uint32_t channel, uint32_t which, bool is_set, const Teller<Module>& tell) {
    if (channel >= kStageChannels) return MP_E_PARAMETER;
    std::unique_lock lock(mutex_);
    callbacks_[channel][which] = is_set ? tell : Teller<Module>();
    ++version_;
    const ModulePtr module = slots_[channel].module;
    lock.unlock();
    return module ? tell(*module) : MP_OK;
  }
  Teller<Module> Registered(uint32_t channel, uint32_t which) const {
    std::lock_guard lock(mutex_);
    return callbacks_[channel][which];
  }

  template <class Get>
  auto Kept(Get get) const {
    std::lock_guard lock(mutex_);
    return get(settings_);
  }

  // The channel's module of that kind. One of another kind is let go; then create() makes a new one and
  // prepare(module, settings) gives it all that was kept but the callbacks, which it has by then.
  template <class Create, class Prepare>
  ModulePtr Obtain(uint32_t channel, uint32_t kind, Create create, Prepare prepare) {
    for (Slot& slot = slots_[channel];;) {
      std::unique_lock lock(mutex_);
      if (slot.module && slot.kind == kind) return slot.module;
      ModulePtr old = std::exchange(slot, {}).module;
      lock.unlock();
      old.reset();
      const ModulePtr made = create();
      if (!made) return nullptr;
      // Only now: however long that took, no change meanwhile is a reason to start over.
      const auto [settings, callbacks, version] =
          Kept([&](const Settings& kept) { return std::tuple(kept, callbacks_[channel], version_); });
      for (const Teller<Module>& tell : callbacks) {
        if (tell) tell(*made);
      }
      prepare(*made, settings);
      std::lock_guard again(mutex_);
      // Otherwise it is made anew: preparing it once more would leave it a callback that was taken back meanwhile.
      if (version == version_ && !slot.module) {
        slot = {made, kind};
        return made;
      }
    }
  }

  // Lets a module go unless another has taken its place.
  void Drop(uint32_t channel, const ModulePtr& module) {
    std::lock_guard lock(mutex_);
    if (slots_[channel].module == module) slots_[channel] = {};
  }

  // Lets every module go and returns to the settings given.
  std::array<Slot, kStageChannels> Clear(const Settings& settings) {
    std::lock_guard lock(mutex_);
    settings_ = settings;
    callbacks_ = {};
    ++version_;
    return std::exchange(slots_, {});
  }

  std::array<ModulePtr, kStageChannels> Modules() const {
    std::array<ModulePtr, kStageChannels> modules;
    std::lock_guard lock(mutex_);
    for (uint32_t i = 0; i < kStageChannels; ++i) modules[i] = slots_[i].module;
    return modules;
  }

 private:
  mutable std::mutex mutex_;
  std::array<Slot, kStageChannels> slots_;
  Settings settings_;
  std::array<std::array<Teller<Module>, kStageCallbacks>, kStageChannels> callbacks_;
  uint64_t version_ = 0;
};
