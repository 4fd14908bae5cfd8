#include "render/GR_Fisheye.h"

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <string>

#include "render/Context.h"
#include "render/FisheyeLens.h"
#include "render/Target.h"
#include "render/Yv12Texture.h"

namespace {

constexpr uint32_t kPorts = 32;  // 0 isn't used

const char kVertex[] = R"(
attribute vec2 corner;  // 0 to 1 from the top left
varying vec2 at;
void main() {
  at = corner;
  gl_Position = vec4(2.0 * corner.x - 1.0, 1.0 - 2.0 * corner.y, 0.0, 1.0);
}
)";

// Which way a point of the window looks, and where in the picture that lies.
const char kLook[] = R"(
varying vec2 at;
uniform int shape;       // 0 the picture as it is, 1 a movable view, 2 a round, 3 two halves of it, 4 a wide view
uniform float side;      // 1 for a camera on the ceiling, -1 on the floor
uniform float start;     // of a panorama
uniform vec4 circle;     // centre, half the size
uniform mat3 view_axes;
uniform vec2 view_half;
const float right_angle = 1.5707963;
const float nearest = 0.2;  // a panorama leaves out what lies right below

vec3 look() {
  if (shape == 0) {
    vec2 lens = (at - circle.xy) / circle.zw;
    float angle = length(lens) * right_angle;
    return vec3(lens * (sin(angle) / max(length(lens), 0.000001)), cos(angle));
  }
  if (shape == 1) return normalize(view_axes * vec3((2.0 * at - 1.0) * view_half, 1.0));
  if (shape == 4) {
    float across = (at.x - 0.5) * 2.0 * right_angle, down = (at.y - 0.5) * right_angle;
    return vec3(sin(across) * cos(down), sin(down), cos(across) * cos(down));
  }
  float turn = at.x * 4.0, height = at.y;
  if (shape == 3) {
    float half_index = at.y < 0.5 ? 0.0 : 1.0;
    turn = (at.x + half_index) * 2.0;
    height = 2.0 * at.y - half_index;
  }
  turn = start + side * turn * right_angle;
  float angle = mix(nearest, 1.0, side > 0.0 ? 1.0 - height : height) * right_angle;
  return vec3(sin(angle) * cos(turn), sin(angle) * sin(turn), cos(angle));
}
)";
const char kPictureFragment[] = R"(
void main() {
  if (shape == 0) {
    gl_FragColor = vec4(picture_color(at), 1.0);
    return;
  }
  vec3 direction = look();
  float distance = acos(clamp(direction.z, -1.0, 1.0)) / right_angle;
  vec2 lens = direction.xy * (distance / max(length(direction.xy), 0.000001));
  gl_FragColor = vec4(distance > 1.0 ? vec3(0.0) : picture_color(circle.xy + lens * circle.zw), 1.0);
}
)";
const char kOutlineFragment[] = R"(
uniform mat3 outline_axes;
uniform vec2 outline_half;
uniform float band;
uniform vec4 color;
void main() {
  vec3 inside = look() * outline_axes;
  vec2 share = abs(inside.xy / inside.z) / outline_half;
  float farthest = max(share.x, share.y);
  if (inside.z <= 0.0 || farthest > 1.0 || farthest < 1.0 - band) discard;
  gl_FragColor = color;
}
)";

void SetAxes(GLuint program, const std::string& name, const PtzView& view) {
  const auto& axes = view.Axes();
  glUniformMatrix3fv(glGetUniformLocation(program, (name + "_axes").c_str()), 1, GL_FALSE, &axes[0].x);
  glUniform2f(glGetUniformLocation(program, (name + "_half").c_str()), view.HalfWidth(), view.HalfHeight());
}

struct Port {
  bool open = false;
  int effect = kUncorrected;
  std::unique_ptr<Target> target;
  GR_DrawCallback callback = nullptr;
  void* user = nullptr;
  float x = 0.5f;
  float y = 0.5f;
  float zoom = 0.005f;
  float angle = 0;
  // How this port looks on the others: a view that another handle told of, and where it looks.
  RangeWords range;
  bool marked = false;
  std::array<uint8_t, 4> color = {};

  float Aspect() const {
    const Size size = target ? target->GetSize() : Size{};
    return size.width && size.height ? static_cast<float>(size.width) / static_cast<float>(size.height) : 4.f / 3;
  }
};

// A callback that draws may change settings, on its own thread; a view can't be drawn within another.
class Fisheye {
 public:
  explicit Fisheye(const Screen& screen) : screen_(screen), context_(screen) {}
  ~Fisheye() {
    if (!Works()) return;
    if (context_.MakeCurrent()) {
      for (Port& port : ports_) port.target.reset();
      texture_.Release();
      glDeleteProgram(picture_program_);
      glDeleteProgram(outline_program_);
    }
    context_.LetGo();
  }
  bool Works() const { return context_.Works(); }

  bool Take(const uint8_t* picture, Size size) {
    std::lock_guard lock(mutex_);
    if (drawing_ || !context_.MakeCurrent()) return false;
    texture_.Upload(picture, size);
    const bool taken = glGetError() == GL_NO_ERROR;
    context_.LetGo();
    return taken;
  }

  bool Open(uint32_t number, int effect) {
    std::lock_guard lock(mutex_);
    ports_[number].open = true;
    ports_[number].effect = effect;
    return true;
  }

  bool Close(uint32_t number) {
    std::lock_guard lock(mutex_);
    if (drawing_) return false;
    const bool known = ports_[number].open || ports_[number].range.first || ports_[number].marked;
    if (ports_[number].target && context_.MakeCurrent()) ports_[number].target.reset();
    context_.LetGo();
    ports_[number] = {};
    if (current_ == number) current_ = 0;
    return known;
  }

  // change answers whether it could.
  template <typename Change>
  bool Set(uint32_t number, Change change) {
    std::lock_guard lock(mutex_);
    return change(ports_[number]);
  }

  void SetCircle(float left, float right, float top, float bottom) {
    std::lock_guard lock(mutex_);
    circle_ = {(left + right) / 2, (top + bottom) / 2, (right - left) / 2, (bottom - top) / 2};
  }
  void SetShowMode(uint32_t mode) {
    std::lock_guard lock(mutex_);
    show_mode_ = mode;
  }
  void SetCurrent(uint32_t number) {
    std::lock_guard lock(mutex_);
    current_ = number;
  }

  uint32_t Find(float x, float y) {
    std::lock_guard lock(mutex_);
    const Direction direction = LensDirection(x, y);
    for (uint32_t number = 1; number < kPorts; ++number) {
      const auto view = UnpackView(ports_[number].range);
      if (view && view->Contains(direction)) return number;
    }
    return 0;
  }

  bool Display(uint32_t number, xcb_window_t window) {
    std::lock_guard lock(mutex_);
    Port& port = ports_[number];
    if (drawing_ || !port.open || !texture_.GetSize().width || !Begin(port, window)) return false;
    drawing_ = true;
    DrawPicture(port);
    if (!IsPtz(port.effect) && show_mode_ != 0) DrawOutlines(port);
    const Size size = port.target->GetSize();
    if (port.callback) port.callback(port.user, number, 0, nullptr, size.width, size.height);
    drawing_ = false;
    return Present(port);
  }

  bool Fill(uint32_t number, const uint32_t color[4]) {
    std::lock_guard lock(mutex_);
    Port& port = ports_[number];
    if (drawing_ || !port.target || !Begin(port, port.target->Window())) return false;
    auto share = [=](int part) { return static_cast<float>(color[part]) / 255; };
    glClearColor(share(0), share(1), share(2), share(3));
    glClear(GL_COLOR_BUFFER_BIT);
    return Present(port);
  }

 private:
  bool Begin(Port& port, xcb_window_t window) {
    if (!screen_.HasWindows()) window = 0;
    if (!port.target || port.target->Window() != window) {
      if (port.target && context_.MakeCurrent()) port.target.reset();
      port.target = std::make_unique<Target>(screen_, window);
    }
    const bool begun = port.target->Begin(context_.Get(), texture_.GetSize());
    if (!begun) context_.LetGo();
    return begun;
  }

  bool Present(const Port& port) {
    const bool shown = port.target->Present(0);
    context_.LetGo();
    return shown;
  }

  void SetLook(GLuint program, const Port& port) {
    // By the effect.
    constexpr int kShape[] = {0, 1, 1, 1, 3, 2, 3, 2, 4};
    const bool floor = port.effect == kTwoHalvesFloor || port.effect == kRoundFloor;
    glUseProgram(program);
    glUniform1i(glGetUniformLocation(program, "shape"), kShape[port.effect]);
    glUniform1f(glGetUniformLocation(program, "side"), floor ? -1 : 1);
    glUniform1f(glGetUniformLocation(program, "start"), port.angle);
    glUniform4fv(glGetUniformLocation(program, "circle"), 1, circle_.data());
    if (IsPtz(port.effect)) SetAxes(program, "view", PtzView(port.effect, port.x, port.y, port.zoom, port.Aspect()));
  }

  void DrawQuad() {
    constexpr float kCorners[] = {0, 0, 1, 0, 0, 1, 1, 1};
    glEnableVertexAttribArray(0);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, kCorners);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
  }

  void DrawPicture(const Port& port) {
    if (!picture_program_) {
      picture_program_ = MakeProgram(kVertex, (std::string(kYv12Shader) + kLook + kPictureFragment).c_str());
    }
    SetLook(picture_program_, port);
    texture_.Use(picture_program_);
    DrawQuad();
  }

  void DrawOutlines(const Port& port) {
    if (!outline_program_) {
      outline_program_ = MakeProgram(kVertex, (std::string(kYv12Shader) + kLook + kOutlineFragment).c_str());
    }
    SetLook(outline_program_, port);
    for (uint32_t number = 1; number < kPorts; ++number) {
      const Port& other = ports_[number];
      const bool mark = show_mode_ == 1;
      const auto view = !mark          ? UnpackView(other.range)
                        : other.marked ? std::optional(PtzView(other.x, other.y))
                                       : std::nullopt;
      if (!view) continue;
      const std::array<uint8_t, 4> color = other.color[3] ? other.color : std::array<uint8_t, 4>{0, 255, 0, 255};
      SetAxes(outline_program_, "outline", *view);
      glUniform1f(glGetUniformLocation(outline_program_, "band"), mark ? 1.f : number == current_ ? 0.12f : 0.05f);
      glUniform4f(glGetUniformLocation(outline_program_, "color"), static_cast<float>(color[0]) / 255,
                  static_cast<float>(color[1]) / 255, static_cast<float>(color[2]) / 255, 1);
      DrawQuad();
    }
  }

  const Screen& screen_;
  const Context context_;
  std::recursive_mutex mutex_;
  Yv12Texture texture_;
  GLuint picture_program_ = 0;
  GLuint outline_program_ = 0;
  std::array<float, 4> circle_ = {0.5f, 0.5f, 0.5f, 0.5f};  // centre, half the size
  std::array<Port, kPorts> ports_;
  uint32_t show_mode_ = 2;
  uint32_t current_ = 0;
  bool drawing_ = false;
};

Fisheye* At(void* handle, uint32_t port) {
  return port > 0 && port < kPorts ? static_cast<Fisheye*>(handle) : nullptr;
}

template <typename Change>
int Set(void* handle, uint32_t port, Change change) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->Set(port, change);
}

}  // namespace

void* GR_CreateHandle() {
  const Screen* const screen = Screen::Get();
  if (!screen) return nullptr;
  auto fisheye = std::make_unique<Fisheye>(*screen);
  return fisheye->Works() ? fisheye.release() : nullptr;
}

int GR_DestroyHandle(void* handle) {
  delete static_cast<Fisheye*>(handle);
  return handle != nullptr;
}

int GR_Init(void* handle, int, int) {
  return handle != nullptr;
}
int GR_SetConfig(void* handle, int, void*) {
  return handle != nullptr;
}

int GR_AddSubPort(void* handle, uint32_t port, int effect) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && effect >= kUncorrected && effect <= kWide && fisheye->Open(port, effect);
}

// GR_Display binds the window that it is given.
int GR_AddSubPortEx(void* handle, void*, uint32_t port, int effect) {
  return GR_AddSubPort(handle, port, effect);
}

int GR_DelSubPort(void* handle, uint32_t port) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->Close(port);
}

int GR_SetCallBack(void* handle, uint32_t port, int, GR_DrawCallback function, void* user) {
  return Set(handle, port, [=](Port& changed) {
    changed.callback = function;
    changed.user = user;
    return changed.open;
  });
}

int GR_UpdateFrameData(void* handle, const uint8_t* picture, uint32_t width, uint32_t height) {
  return handle && picture && width > 1 && height > 1 && static_cast<Fisheye*>(handle)->Take(picture, {width, height});
}

int GR_Display(void* handle, uint32_t port, void* window, int, int) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->Display(port, ToWindow(window));
}

int GR_SetDisplayRect(void* handle, uint32_t port, const uint32_t color[4], int) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && color && fisheye->Fill(port, color);
}

int GR_FEC_UpDatePTZPosition(void* handle, uint32_t port, float x, float y) {
  return Set(handle, port, [=](Port& changed) {
    changed.x = x;
    changed.y = y;
    changed.marked = true;
    return true;
  });
}

int GR_FEC_UpDateRangeParam(void* handle, uint32_t port, float zoom) {
  return Set(handle, port, [=](Port& changed) {
    changed.zoom = zoom;
    return changed.open;
  });
}

int GR_FEC_UpDatePTZandRangeParam(void* handle, uint32_t port, float x, float y, float zoom) {
  return GR_FEC_UpDateRangeParam(handle, port, zoom) && GR_FEC_UpDatePTZPosition(handle, port, x, y);
}

int GR_FEC_UpDateWideScanAngle(void* handle, uint32_t port, float angle) {
  return Set(handle, port, [=](Port& changed) {
    changed.angle = angle;
    return changed.open;
  });
}

int GR_FEC_UpDateCircyeParam(void* handle, uint32_t, float left, float right, float top, float bottom) {
  if (!handle || !(left < right) || !(top < bottom)) return 0;
  static_cast<Fisheye*>(handle)->SetCircle(left, right, top, bottom);
  return 1;
}

int GR_GetRangePoints(void* handle, uint32_t port, uintptr_t* first, uintptr_t* second) {
  return Set(handle, port, [=](const Port& view) {
    if (!view.open || !IsPtz(view.effect) || !first || !second) return false;
    const RangeWords words = PackView(view.effect, view.x, view.y, view.zoom, view.Aspect());
    *first = words.first;
    *second = words.second;
    return true;
  });
}

int GR_SetRangePoints(void* handle, uint32_t port, uintptr_t first, uintptr_t second) {
  return Set(handle, port, [=](Port& changed) {
    changed.range = {first, second};
    return true;
  });
}

int GR_GetCurrentPTZPort(void* handle, float x, float y, uint32_t* port) {
  if (!handle || !port) return 0;
  *port = static_cast<Fisheye*>(handle)->Find(x, y);
  return 1;
}

int GR_SetCurrentPTZPort(void* handle, uint32_t port) {
  Fisheye* const fisheye = At(handle, port);
  if (fisheye) fisheye->SetCurrent(port);
  return fisheye != nullptr;
}

int GR_SetPTZOutLineShowMode(void* handle, uint32_t mode) {
  if (!handle || mode > 2) return 0;
  static_cast<Fisheye*>(handle)->SetShowMode(mode);
  return 1;
}

int GR_SetCurrentPTZColor(void* handle, uint32_t port, const uint8_t color[4]) {
  return Set(handle, port, [=](Port& changed) {
    if (color) std::copy_n(color, 4, changed.color.data());
    return color != nullptr;
  });
}
