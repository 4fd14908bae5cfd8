/*
 * Improves planar pictures in place through an optional library whose modules are switched by a
 * bit mask. Switching one on loads the library, but the instance is made with the first picture,
 * which gives its size. Until then parameters collect in a pending list; afterwards they go
 * straight to the instance. A picture, or the chosen region of it, is processed into a separate
 * buffer and copied back. One mutex guards this state, and a mask of 0 means off.
 */
#include "src/WorkModule/Renderer/ImageEnhancer.h"

#include <mutex>
#include <new>

#include "ZR_CrossPlatformLib/ZR_Library.h"

namespace {

constexpr int kAllModules = 255;
constexpr uint32_t kByKey = 2;
constexpr size_t kAlignment = 128;
// The library is told sizeof this record with each configuration call, so its layout must not
// change.
static_assert(sizeof(_IPG_KEY_PARAM_LIST_) == 2052);

// A module's parameter: its key in the library, its place in the application's record.
struct Parameter {
  uint32_t module;
  uint32_t key;
  uint32_t place;
  int32_t least;
  int32_t most;
  int32_t usual;
};
// Keys and places don't run in step: key 3 belongs to place 2, key 2 to place 1. Bit 0x40 has no
// row, so that module can be switched but has no parameters.
constexpr Parameter kParameters[] = {
    {0x01, 1, 0, -255, 255, 0},     {0x01, 3, 2, -256, 255, 0},     {0x01, 2, 1, -256, 255, 0},
    {0x04, 513, 7, 0, 255, 220},    {0x04, 514, 9, -255, 255, 0},   {0x04, 515, 8, 0, 255, 26},
    {0x02, 257, 3, 0, 100, 25},     {0x02, 258, 4, -256, 255, 0},   {0x02, 259, 5, -255, 255, 0},
    {0x02, 260, 6, -256, 255, 0},   {0x08, 769, 10, 0, 255, 60},    {0x10, 1281, 11, 0, 255, 80},
    {0x10, 1282, 12, 1, 15, 2},     {0x10, 1283, 13, 0, 255, 5},    {0x20, 1025, 14, 0, 100, 50},
    {0x80, 1537, 15, -256, 255, 0}, {0x80, 1538, 16, -256, 255, 0},
};

// Callers begin with an empty list and add at most one entry per row of kParameters, which limits
// the count to 17.
void Append(_IPG_KEY_PARAM_LIST_* list, uint32_t key, int32_t value) {
  list->param[list->count++] = {key, value};
}

_IPG_KEY_PARAM_LIST_ UsualValues(uint32_t modules) {
  _IPG_KEY_PARAM_LIST_ list = {};
  for (const Parameter& parameter : kParameters) {
    if (modules & parameter.module) Append(&list, parameter.key, parameter.usual);
  }
  return list;
}

// The pointer leads into the list itself, so a caller can change the value through it. Null when
// the key isn't there.
int32_t* FindValue(_IPG_KEY_PARAM_LIST_* list, uint32_t key) {
  for (uint32_t i = 0; i < list->count; ++i) {
    if (list->param[i].key == key) return &list->param[i].value;
  }
  return nullptr;
}

// Copies the part of a plane into a packed one, or back.
void CopyPart(uint8_t* plane, uint32_t stride, uint8_t* packed, const _MP_RECT_& part, bool back) {
  const auto width = static_cast<size_t>(part.right - part.left);
  // With stride 1920, top 16 and left 32 the first byte is 16 * 1920 + 32 = 30752.
  uint8_t* line = plane + static_cast<size_t>(part.top) * stride + part.left;
  for (int32_t row = part.top; row < part.bottom; ++row, line += stride, packed += width) {
    if (back) {
      ZR_MemoryCopy(line, packed, width);
    } else {
      ZR_MemoryCopy(packed, line, width);
    }
  }
}

void CopyPicturePart(uint8_t* picture, uint32_t width, uint32_t height, uint8_t* packed, const _MP_RECT_& part,
                     bool back) {
  const _MP_RECT_ half = {part.left / 2, part.top / 2, part.right / 2, part.bottom / 2};
  const size_t luma = size_t{width} * height;
  const size_t part_luma = static_cast<size_t>(part.right - part.left) * static_cast<size_t>(part.bottom - part.top);
  CopyPart(picture, width, packed, part, back);
  CopyPart(picture + luma, width / 2, packed + part_luma, half, back);
  // The second chroma plane follows the first, which takes a quarter of the luma size. A packed
  // part of 64 x 32 has luma at 0, chroma at 2048 and 2560, and ends at 3072.
  CopyPart(picture + luma + luma / 4, width / 2, packed + part_luma + part_luma / 4, half, back);
}

MP_VIE_PICTURE Describe(uint8_t* picture, uint32_t width, uint32_t height) {
  constexpr uint32_t kPlanar = 2;
  const size_t luma = size_t{width} * height;
  return {kPlanar, width, height, {width, width / 2, width / 2}, {picture, picture + luma, picture + luma + luma / 4},
          {0, 0}};
}

}  // namespace

std::shared_ptr<const VIE_FUNCTIONS> LoadEnhancementLibrary() {
  struct Library {
    void* handle = nullptr;
    VIE_FUNCTIONS functions = {};
    ~Library() { ZR_FreeLibrary(handle); }
  };
  // Never destroyed: players may run until the very end of the process.
  static auto& mutex = *new std::mutex;
  // Weak, so that the last player to let go unloads the library and a later one loads it afresh.
  static auto& shared = *new std::weak_ptr<Library>;
  std::lock_guard lock(mutex);
  std::shared_ptr<Library> library = shared.lock();
  if (!library) {
    library = std::make_shared<Library>();
    if (!ZR_LoadLibrary(&library->handle, kEnhanceLibrary)) return nullptr;
    void* const handle = library->handle;
    VIE_FUNCTIONS& functions = library->functions;
    if (!ZR_BindFunction(handle, "MP_VIE_GetMemSize", functions.get_mem_size) ||
        !ZR_BindFunction(handle, "MP_VIE_Create", functions.create) ||
        !ZR_BindFunction(handle, "MP_VIE_GetConfig", functions.get_config) ||
        !ZR_BindFunction(handle, "MP_VIE_SetConfig", functions.set_config) ||
        !ZR_BindFunction(handle, "MP_VIE_Process", functions.process)) {
      return nullptr;
    }
    // Stored only once every function is bound. After a failure the half-filled record is
    // destroyed and the next call tries again.
    shared = library;
  }
  // Points at the functions but shares ownership of the whole record, which keeps the library
  // loaded as long as they are held.
  return {library, &library->functions};
}

uint32_t ImageEnhancer::VIE_SetModuConfig(int modules, int on) {
  if (modules < 1 || modules > kAllModules) return MP_E_PARAMETER;
  const auto mask = static_cast<uint32_t>(modules);
  CMPLock lock(mutex_);
  // Modules that go off get their usual values back in the instance, so they start from those when
  // switched on again. If that fails, they stay on.
  if (!on && instance_ && (modules_ & mask)) {
    const uint32_t result = SetConfig(UsualValues(modules_ & mask));
    if (result != MP_OK) return result;
  }
  if (on && !library_) {
    library_ = load_();
    if (!library_) return MP_E_NOT_SUPPORTED;
    // Holds every key from here on, which VIE_SetParaConfig relies on when it looks one up.
    pending_ = UsualValues(kAllModules);
  }
  modules_ = on ? modules_ | mask : modules_ & ~mask;
  if (modules_ == 0) {
    // The instance's memory goes before the library that works in it.
    ReleaseVIELib();
    library_.reset();
  }
  return MP_OK;
}

uint32_t ImageEnhancer::VIE_GetModuConfig(int* modules) {
  CMPLock lock(mutex_);
  if (modules_ == 0) return MP_E_ORDER;
  if (!modules) return MP_E_PARAMETER;
  *modules = static_cast<int>(modules_);
  return MP_OK;
}

uint32_t ImageEnhancer::VIE_SetRegion(int region, _MP_RECT_* rect, uint32_t width, uint32_t height) {
  constexpr int64_t kLeastSide = 32;
  CMPLock lock(mutex_);
  if (modules_ == 0) return MP_E_ORDER;
  if (region != 0) return MP_E_PARAMETER;
  if (width == 0 || height == 0) return MP_E_ORDER;
  if (!rect) {
    region_ = {};
    return MP_OK;
  }
  // Taken in 64 bits, since the difference of two extreme 32-bit sides could overflow.
  if (rect->left < 0 || rect->top < 0 || int64_t{rect->right} - rect->left < kLeastSide ||
      int64_t{rect->bottom} - rect->top < kLeastSide) {
    return MP_E_PARAMETER;
  }
  // Chroma has half the resolution, so sides are rounded down to even numbers, in the caller's
  // record too. 33 to 97 becomes 32 to 96, a width of 64 that passes; 33 to 98 becomes 32 to 98,
  // and 66 is refused as no multiple of 16.
  for (int32_t* side : {&rect->left, &rect->top, &rect->right, &rect->bottom}) *side &= ~1;
  if (static_cast<uint32_t>(rect->right) > width || static_cast<uint32_t>(rect->bottom) > height ||
      (rect->right - rect->left) % 16 != 0 || (rect->bottom - rect->top) % 16 != 0) {
    return MP_E_PARAMETER;
  }
  region_ = *rect;
  return MP_OK;
}

uint32_t ImageEnhancer::VIE_SetParaConfig(const _ZELVO_VIE_DYNPARAM_* param) {
  CMPLock lock(mutex_);
  if (modules_ == 0) return MP_E_ORDER;
  if (!param || param->modules > kAllModules) return MP_E_PARAMETER;
  // Parameters of modules that are off are skipped without an error. The others are all checked
  // before the first is applied, so a refused record changes nothing.
  const uint32_t modules = param->modules & modules_;
  _IPG_KEY_PARAM_LIST_ list = {};
  for (const Parameter& parameter : kParameters) {
    if (!(modules & parameter.module)) continue;
    const int32_t value = param->value[parameter.place];
    if (value < parameter.least || value > parameter.most) return MP_E_PARAMETER;
    Append(&list, parameter.key, value);
  }
  if (instance_) return SetConfig(list);
  for (uint32_t i = 0; i < list.count; ++i) *FindValue(&pending_, list.param[i].key) = list.param[i].value;
  return MP_OK;
}

uint32_t ImageEnhancer::VIE_GetParaConfig(_ZELVO_VIE_DYNPARAM_* param) {
  CMPLock lock(mutex_);
  if (modules_ == 0) return MP_E_ORDER;
  if (!param) return MP_E_PARAMETER;
  // With an instance, the list names the keys to ask for and the library's answer replaces the
  // values.
  _IPG_KEY_PARAM_LIST_ list = instance_ ? UsualValues(modules_) : pending_;
  if (instance_ && library_->get_config(instance_, kByKey, &list, sizeof(list)) != 0) return MP_E_PARAMETER;
  for (const Parameter& parameter : kParameters) {
    if (!(modules_ & parameter.module)) continue;
    const int32_t* const value = FindValue(&list, parameter.key);
    if (!value) return MP_E_PARAMETER;
    param->value[parameter.place] = *value;
  }
  param->modules = modules_;
  return MP_OK;
}

uint32_t ImageEnhancer::SetConfig(const _IPG_KEY_PARAM_LIST_& list) {
  if (list.count == 0) return MP_OK;
  return library_->set_config(instance_, kByKey, &list, sizeof(list)) == 0 ? MP_OK : MP_E_NOT_SUPPORTED;
}

uint32_t ImageEnhancer::InitVIELib(uint32_t width, uint32_t height) {
  // Created for all modules, so switching one later needs no new instance; Run passes those that
  // are on.
  const MP_VIE_CREATE_PARAM param = {width, height, kAllModules};
  MP_VIE_MEMORY memory[2] = {};
  if (library_->get_mem_size(&param, memory) != 0) return MP_E_NOT_SUPPORTED;
  const auto allocate = [](size_t size, size_t alignment) {
    return Block(static_cast<uint8_t*>(ZR_Aligned_Malloc(size, alignment)));
  };
  for (int i : {0, 1}) {
    memory_[i] = allocate(memory[i].size, memory[i].alignment);
    memory[i].data = memory_[i].get();
  }
  // Luma plus two quarter-size chroma planes: 1920 x 1080 takes 3110400 bytes. Any region fits as
  // well.
  const size_t size = size_t{width} * height * 3 / 2;
  output_ = allocate(size, kAlignment);
  cut_ = allocate(size, kAlignment);
  if (!memory_[0] || !memory_[1] || !output_ || !cut_) return MP_E_NO_MEMORY;
  if (library_->create(&param, memory, &instance_) != 0 || !instance_) return MP_E_NOT_SUPPORTED;
  return SetConfig(pending_);
}

// Also cleans up after an InitVIELib that stopped halfway. The library itself stays loaded; only
// VIE_SetModuConfig lets it go.
void ImageEnhancer::ReleaseVIELib() {
  instance_ = nullptr;
  for (Block* block : {&memory_[0], &memory_[1], &output_, &cut_}) block->reset();
  modules_ = 0;
  pending_ = UsualValues(kAllModules);
  region_ = {};
}

uint32_t ImageEnhancer::Process(uint8_t* picture, uint32_t length, uint32_t width, uint32_t height) {
  CMPLock lock(mutex_);
  if (modules_ == 0) return MP_E_ORDER;
  if (length < uint64_t{width} * height * 3 / 2) return MP_E_PARAMETER;
  // An instance serves one picture size. With a new size the region and parameters return to their
  // defaults, while the mask is carried over by hand because ReleaseVIELib clears it.
  if (instance_ && (width != width_ || height != height_)) {
    const uint32_t modules = modules_;
    ReleaseVIELib();
    modules_ = modules;
  }
  if (!instance_) {
    width_ = width;
    height_ = height;
    const uint32_t result = InitVIELib(width, height);
    if (result != MP_OK) {
      // Off, so that not every picture tries again.
      ReleaseVIELib();
      return result;
    }
  }
  return Run(picture, width, height);
}

uint32_t ImageEnhancer::Run(uint8_t* picture, uint32_t width, uint32_t height) {
  const auto right = static_cast<int32_t>(width);
  const auto bottom = static_cast<int32_t>(height);
  // A stored region is at least 32 wide from a left side of 0 or more, so a right side of 0 can
  // only mean that none is set.
  const bool is_whole = region_.right == 0;
  const _MP_RECT_ part = is_whole ? _MP_RECT_{0, 0, right, bottom} : region_;
  // The region was checked against the size its caller gave, which need not be that of this
  // picture.
  if (part.left >= part.right || part.top >= part.bottom || part.right > right || part.bottom > bottom) {
    return MP_E_ORDER;
  }
  const auto part_width = static_cast<uint32_t>(part.right - part.left);
  const auto part_height = static_cast<uint32_t>(part.bottom - part.top);
  if (!is_whole) CopyPicturePart(picture, width, height, cut_.get(), part, false);
  const MP_VIE_PICTURE source = Describe(is_whole ? picture : cut_.get(), part_width, part_height);
  const MP_VIE_PICTURE destination = Describe(output_.get(), part_width, part_height);
  if (library_->process(instance_, modules_, &source, sizeof(source), &destination, sizeof(destination)) != 0) {
    return MP_E_NOT_SUPPORTED;
  }
  // Reached only after success, so a failed call leaves the picture as it was.
  CopyPicturePart(picture, width, height, output_.get(), part, true);
  return MP_OK;
}
