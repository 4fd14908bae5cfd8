/*
 * Turns one fisheye picture into a view for each port and, on ports without a movable view of
 * their own, outlines where movable views look. The C functions check handle and port, then either
 * change Settings under a brief lock or go through Fisheye::Draw, which holds the drawing lock and
 * the context. A display draws from a copy of Settings, so these may change meanwhile, even from
 * its callback. Freeing a closed port's target and filling a window are queued, and run by a
 * thread that gets the drawing lock. A display succeeds only after a picture was uploaded and the
 * port added.
 */
#include "render/GR_Fisheye.h"

#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "render/Context.h"
#include "render/FisheyeLens.h"
#include "render/Target.h"
#include "render/Yv12Texture.h"

namespace {

// At() turns away 0 and everything from 32 up, so the methods of Fisheye index ports and targets_
// without a check of their own.
constexpr uint32_t kPorts = 32;  // 0 isn't used

// GL's y axis points up while corner counts down from the top, hence the flipped sign: corner (0,
// 0) lands at (-1, 1), the top left of the window.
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
// Distance from the centre of the circle grows evenly with the angle from the lens axis. A
// direction 45 degrees off the axis gives distance 0.5, so with the circle at 0.5 and half its
// size 0.5 it reads the picture at 0.75. Beyond 90 degrees the lens saw nothing, and the point
// stays black.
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
// Vector times matrix takes the dot product with each column, which expresses the direction along
// the outlined view's own axes. share is then 1 at the view's edge: with half sizes of 0.5, (0.48,
// 0.1, 1) gives 0.96 and 0.2, so a band of 0.05, which keeps 0.95 to 1, colours it. What lies
// behind the view has z of 0 or less and would otherwise be mirrored into it.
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

// The program must be in use already, since glUniform calls act on the current one. The three axes
// are read as nine floats in a row and become the columns of the matrix.
void SetAxes(GLuint program, const std::string& name, const PtzView& view) {
  const auto& axes = view.Axes();
  glUniformMatrix3fv(glGetUniformLocation(program, (name + "_axes").c_str()), 1, GL_FALSE, &axes[0].x);
  glUniform2f(glGetUniformLocation(program, (name + "_half").c_str()), view.HalfWidth(), view.HalfHeight());
}

// What is set for a port, which needn't be open: others outline its view.
struct Port {
  bool open = false;
  int effect = kUncorrected;
  // DrawView refreshes this at each display. Until the first one, GR_GetRangePoints packs the view
  // with this default.
  float aspect = 4.f / 3;  // width by height of its window
  GR_DrawCallback callback = nullptr;
  void* user = nullptr;
  float x = 0.5f;
  float y = 0.5f;
  float zoom = 0.005f;
  float angle = 0;
  // How this port looks on the others: a view that another handle told of, and where it looks.
  RangeWords range;
  // Set with x and y by GR_FEC_UpDatePTZPosition, open or not. Show mode 1 draws only ports that
  // have it.
  bool marked = false;
  // Alpha only tells whether a colour was set; at 0 DrawOutlines takes green instead.
  std::array<uint8_t, 4> color = {};
};

struct Settings {
  std::array<Port, kPorts> ports;
  // The default spans 0 to 1 both ways, a circle that touches all four sides of the picture.
  std::array<float, 4> circle = {0.5f, 0.5f, 0.5f, 0.5f};  // centre, half the size
  Colours colours = {};
  uint32_t show_mode = 2;
  // 0 matches no port, because DrawOutlines counts from 1.
  uint32_t current = 0;
};

// Settings have a lock of their own, so that whoever changes one never waits for a view that is being drawn: its
// callback may be waiting for him. Of the callback's own calls only those that draw are refused.
class Fisheye {
 public:
  explicit Fisheye(const Screen& screen) : screen_(screen), context_(screen) {}
  // GL objects are let go here while the context is current; the members' own destructors run only
  // after work has ended. No lock is taken, so no other call on the handle may still be running.
  ~Fisheye() {
    if (!Works()) return;
    const Context::Work work(context_);
    if (context_.MakeCurrent()) {
      for (auto& target : targets_) target.reset();
      texture_.Release();
      glDeleteProgram(picture_program_);
      glDeleteProgram(outline_program_);
    }
  }
  bool Works() const { return context_.Works(); }

  // use reads or changes them and answers whether it could.
  template <typename Use>
  bool With(Use use) {
    // The lock is held while use runs and isn't recursive: use must not call With, Post or Find.
    std::lock_guard lock(settings_mutex_);
    return use(settings_);
  }

  bool Take(const uint8_t* picture, Size size) {
    return Draw([&] {
      if (!context_.MakeCurrent()) return false;
      texture_.Upload(picture, size);
      return glGetError() == GL_NO_ERROR;
    });
  }

  bool Close(uint32_t number) {
    // A port that was never opened still counts as known when it holds another handle's view or a
    // position.
    const bool known = With([=](Settings& settings) {
      Port& port = settings.ports[number];
      const bool was_known = port.open || port.range.first || port.marked;
      port = {};
      if (settings.current == number) settings.current = 0;
      return was_known;
    });
    // A thread may be drawing into this target right now, so it isn't reset directly but queued
    // for when no view is being drawn. This comes after With has returned, since Post takes the
    // settings lock too.
    Post([this, number] { targets_[number].reset(); });
    return known;
  }

  void Fill(uint32_t number, const std::array<uint32_t, 4>& color) {
    Post([this, number, color] {
      // A port has no target until its first display, and then there is nothing to fill.
      Target* const target = targets_[number].get();
      if (!target || !target->Begin(context_.Get(), texture_.GetSize())) return;
      const auto share = [&](size_t part) { return static_cast<float>(color[part]) / 255; };
      glClearColor(share(0), share(1), share(2), share(3));
      glClear(GL_COLOR_BUFFER_BIT);
      target->Present(0);
    });
  }

  uint32_t Find(float x, float y) {
    std::lock_guard lock(settings_mutex_);
    const auto [centre_x, centre_y, half_width, half_height] = settings_.circle;
    // Moves the position from the picture to the square around the circle. With the centre at 0.5
    // and half the size 0.25, x = 0.625 becomes 0.5 + 0.125 / 0.5 = 0.75. The divisors aren't 0,
    // since GR_FEC_UpDateCircyeParam refuses an empty circle.
    const Direction direction =
        LensDirection(0.5f + (x - centre_x) / (2 * half_width), 0.5f + (y - centre_y) / (2 * half_height));
    // Where views overlap, the lowest port number wins.
    for (uint32_t number = 1; number < kPorts; ++number) {
      const auto view = UnpackView(settings_.ports[number].range);
      if (view && view->Contains(direction)) return number;
    }
    return 0;
  }

  bool Display(uint32_t number, xcb_window_t window) {
    return Draw([&] { return DrawView(number, window); });
  }

 private:
  // Runs what needs the context, and then what others have posted meanwhile. False within a callback.
  template <typename Drawing>
  bool Draw(Drawing drawing) {
    bool done = false;
    {
      // Other threads wait here. The callback's own thread gets in, because the mutex is
      // recursive, and is turned back by drawing_ instead of waiting for itself.
      std::lock_guard lock(drawing_mutex_);
      if (drawing_) return false;
      const Context::Work work(context_);
      // Earlier posts go first, so a target closed before this call is gone before its port is
      // drawn again.
      DoPosted();
      done = drawing();
    }
    // Must follow the unlocking. A post that comes while the lock is held finds it taken and
    // leaves its work to this thread; a last look before unlocking could miss it.
    DoPostedUnlessDrawing();
    return done;
  }

  // Work that nobody waits for: it is done now or, while a view is drawn, by that thread.
  void Post(std::function<void()> work) {
    {
      std::lock_guard lock(settings_mutex_);
      posted_.push_back(std::move(work));
    }
    DoPostedUnlessDrawing();
  }
  void DoPostedUnlessDrawing() {
    // Looks again after each round, for work posted while DoPosted was running.
    while (With([this](const Settings&) { return !posted_.empty(); })) {
      const std::unique_lock lock(drawing_mutex_, std::try_to_lock);
      // Either another thread has the lock and will look at the queue once it lets go, or this is
      // a call from within the callback, and the Draw around it will do the work.
      if (!lock || drawing_) return;
      const Context::Work work(context_);
      DoPosted();
    }
  }
  void DoPosted() {
    std::vector<std::function<void()>> posted;
    {
      std::lock_guard lock(settings_mutex_);
      // Taken out in one swap, so that the work runs without the settings lock and others can go
      // on posting.
      posted.swap(posted_);
    }
    for (const auto& work : posted) {
      if (context_.MakeCurrent()) work();
    }
  }

  bool DrawView(uint32_t number, xcb_window_t window) {
    // Without windows every request means the same off-screen target, which is then kept from one
    // display to the next.
    if (!screen_.HasWindows()) window = 0;
    const Size picture = texture_.GetSize();
    // A width of 0 means that there is no picture to draw.
    if (!picture.width || !With([=](const Settings& now) { return now.ports[number].open; })) return false;
    std::unique_ptr<Target>& target = targets_[number];
    if (!target || target->Window() != window) {
      // The old target goes first, with the context current. The assignment below would build the
      // new one before destroying it.
      if (target && context_.MakeCurrent()) target.reset();
      target = std::make_unique<Target>(screen_, window);
    }
    if (!target->Begin(context_.Get(), picture)) return false;
    const Size size = target->GetSize();
    Settings settings;
    // The aspect goes into the shared settings, not just the copy, because GR_GetRangePoints packs
    // it for other handles: 1920 by 1080 gives 1.78. A window without area keeps its last value,
    // which avoids a division by 0.
    With([&](Settings& now) {
      if (size.width && size.height) {
        now.ports[number].aspect = static_cast<float>(size.width) / static_cast<float>(size.height);
      }
      settings = now;
      return true;
    });

    const Port& port = settings.ports[number];
    // Stays set during the callback, so that its calls to Draw fail and posted work waits. Only
    // read or written under drawing_mutex_.
    drawing_ = true;
    DrawPicture(settings, port);
    if (!IsPtz(port.effect) && settings.show_mode != 0) DrawOutlines(settings, port);
    // The settings lock isn't held here, so the callback may change any setting; what it changes
    // shows from the next display on.
    if (port.callback) context_.CallOut([&] { port.callback(port.user, number, 0, nullptr, size.width, size.height); });
    drawing_ = false;
    return target->Present(0);
  }

  static void SetLook(GLuint program, const Settings& settings, const Port& port) {
    // By the effect.
    constexpr int kShape[] = {0, 1, 1, 1, 3, 2, 3, 2, 4};
    const bool floor = port.effect == kTwoHalvesFloor || port.effect == kRoundFloor;
    glUseProgram(program);
    glUniform1i(glGetUniformLocation(program, "shape"), kShape[port.effect]);
    glUniform1f(glGetUniformLocation(program, "side"), floor ? -1 : 1);
    glUniform1f(glGetUniformLocation(program, "start"), port.angle);
    glUniform4fv(glGetUniformLocation(program, "circle"), 1, settings.circle.data());
    // Only shape 1 reads these two uniforms.
    if (IsPtz(port.effect)) SetAxes(program, "view", PtzView(port.effect, port.x, port.y, port.zoom, port.aspect));
  }

  static void DrawQuad() {
    // The first three corners make one triangle of the strip, the last three the other. GL reads
    // the array during glDrawArrays, so it needs to live no longer than this call.
    constexpr float kCorners[] = {0, 0, 1, 0, 0, 1, 1, 1};
    glEnableVertexAttribArray(0);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, kCorners);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
  }

  void DrawPicture(const Settings& settings, const Port& port) {
    if (!picture_program_) {
      picture_program_ = MakeProgram(kVertex, (std::string(kYv12Shader) + kLook + kPictureFragment).c_str());
    }
    SetLook(picture_program_, settings, port);
    texture_.Use(picture_program_, settings.colours);
    DrawQuad();
  }

  // Uses the same look() and the same uniforms as the picture, which is what makes outlines lie
  // exactly over what they mark. One quad over the whole window is drawn per view, and the shader
  // discards all but the band.
  void DrawOutlines(const Settings& settings, const Port& port) {
    if (!outline_program_) {
      outline_program_ = MakeProgram(kVertex, (std::string(kYv12Shader) + kLook + kOutlineFragment).c_str());
    }
    SetLook(outline_program_, settings, port);
    for (uint32_t number = 1; number < kPorts; ++number) {
      const Port& other = settings.ports[number];
      const bool mark = settings.show_mode == 1;
      // Marks come from this handle's own positions, outlines from the words given to
      // GR_SetRangePoints; a port without the one that is asked for is passed over.
      const auto view = !mark          ? UnpackView(other.range)
                        : other.marked ? std::optional(PtzView(other.x, other.y))
                                       : std::nullopt;
      if (!view) continue;
      const std::array<uint8_t, 4> color = other.color[3] ? other.color : std::array<uint8_t, 4>{0, 255, 0, 255};
      SetAxes(outline_program_, "outline", *view);
      // A band of 1 fills the whole mark; 0.12 sets the current view apart from the others at
      // 0.05.
      const float band = mark ? 1.f : number == settings.current ? 0.12f : 0.05f;
      glUniform1f(glGetUniformLocation(outline_program_, "band"), band);
      glUniform4f(glGetUniformLocation(outline_program_, "color"), static_cast<float>(color[0]) / 255,
                  static_cast<float>(color[1]) / 255, static_cast<float>(color[2]) / 255, 1);
      DrawQuad();
    }
  }

  const Screen& screen_;
  // Declared before the targets and the texture, and so destroyed after them.
  const Context context_;

  std::mutex settings_mutex_;  // a leaf
  Settings settings_;
  // Guarded by settings_mutex_, so posting never waits for a drawing.
  std::vector<std::function<void()>> posted_;

  std::recursive_mutex drawing_mutex_;
  std::array<std::unique_ptr<Target>, kPorts> targets_;
  Yv12Texture texture_;
  GLuint picture_program_ = 0;
  GLuint outline_program_ = 0;
  bool drawing_ = false;
};

// A null handle comes out null as well, so callers test one pointer for both.
Fisheye* At(void* handle, uint32_t port) {
  return port > 0 && port < kPorts ? static_cast<Fisheye*>(handle) : nullptr;
}

// change runs under the settings lock and must not call back into the handle. Its answer becomes
// the 1 or 0 of the C function.
template <typename Change>
int Set(void* handle, uint32_t port, Change change) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->With([=](Settings& settings) { return change(settings.ports[port]); });
}

}  // namespace

void* GR_CreateHandle() {
  // Declared first, so that it outlasts the Fisheye, also when that one is destroyed again because
  // it doesn't work.
  const DriverUse use;
  if (!use) return nullptr;
  const Screen* const screen = Screen::Get();
  if (!screen) return nullptr;
  auto fisheye = std::make_unique<Fisheye>(*screen);
  return fisheye->Works() ? fisheye.release() : nullptr;
}

int GR_DestroyHandle(void* handle) {
  const DriverUse use;
  if (!use) return 0;
  delete static_cast<Fisheye*>(handle);
  return handle != nullptr;
}

int GR_Init(void* handle, int, int) {
  return handle != nullptr;
}
int GR_SetConfig(void* handle, int code, void* value) {
  if (handle && value && code == kConfigColours) {
    static_cast<Fisheye*>(handle)->With([&](Settings& settings) {
      settings.colours = *static_cast<const Colours*>(value);
      return true;
    });
  }
  return handle != nullptr;
}

// Adding a port that is already open only changes its effect; position, zoom and callback stay, as
// do those set before it was opened.
int GR_AddSubPort(void* handle, uint32_t port, int effect) {
  return effect >= kUncorrected && effect <= kWide && Set(handle, port, [=](Port& changed) {
           changed.open = true;
           changed.effect = effect;
           return true;
         });
}

// GR_Display binds the window that it is given.
int GR_AddSubPortEx(void* handle, void*, uint32_t port, int effect) {
  return GR_AddSubPort(handle, port, effect);
}

int GR_DelSubPort(void* handle, uint32_t port) {
  const DriverUse use;
  if (!use) return 0;
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->Close(port);
}

// The callback is kept even for a port that isn't open yet, though the answer is then 0.
int GR_SetCallBack(void* handle, uint32_t port, int, GR_DrawCallback function, void* user) {
  return Set(handle, port, [=](Port& changed) {
    changed.callback = function;
    changed.user = user;
    return changed.open;
  });
}

int GR_UpdateFrameData(void* handle, const uint8_t* picture, uint32_t width, uint32_t height) {
  const DriverUse use;
  if (!use) return 0;
  // YV12 halves both sides for its colour planes, and half of 1 rounds down to nothing.
  return handle && picture && width > 1 && height > 1 && static_cast<Fisheye*>(handle)->Take(picture, {width, height});
}

int GR_Display(void* handle, uint32_t port, void* window, int, int) {
  const DriverUse use;
  if (!use) return 0;
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->Display(port, ToWindow(window));
}

int GR_SetDisplayRect(void* handle, uint32_t port, const uint32_t color[4], int) {
  const DriverUse use;
  if (!use) return 0;
  Fisheye* const fisheye = At(handle, port);
  if (fisheye && color) fisheye->Fill(port, {color[0], color[1], color[2], color[3]});
  // Tells that the colour was handed over; the filling may come later, on the thread that is
  // drawing.
  return fisheye && color;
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
  // A port that isn't open fails at the zoom, so its position stays as it was and it doesn't
  // become marked.
  return GR_FEC_UpDateRangeParam(handle, port, zoom) && GR_FEC_UpDatePTZPosition(handle, port, x, y);
}

int GR_FEC_UpDateWideScanAngle(void* handle, uint32_t port, float angle) {
  return Set(handle, port, [=](Port& changed) {
    changed.angle = angle;
    return changed.open;
  });
}

int GR_FEC_UpDateCircyeParam(void* handle, uint32_t, float left, float right, float top, float bottom) {
  // Written as negations so that NaN is refused too. Half sizes stay above 0, as Find and the
  // shaders divide by them.
  if (!handle || !(left < right) || !(top < bottom)) return 0;
  return static_cast<Fisheye*>(handle)->With([=](Settings& settings) {
    // Left 0.1 and right 0.9 give a centre of 0.5 and half a width of 0.4.
    settings.circle = {(left + right) / 2, (top + bottom) / 2, (right - left) / 2, (bottom - top) / 2};
    return true;
  });
}

int GR_GetRangePoints(void* handle, uint32_t port, uintptr_t* first, uintptr_t* second) {
  return Set(handle, port, [=](const Port& view) {
    // On failure neither word is written.
    if (!view.open || !IsPtz(view.effect) || !first || !second) return false;
    const RangeWords words = PackView(view.effect, view.x, view.y, view.zoom, view.aspect);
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
  // Finding no view is a success as well, with 0 in port.
  return 1;
}

int GR_SetCurrentPTZPort(void* handle, uint32_t port) {
  Fisheye* const fisheye = At(handle, port);
  return fisheye && fisheye->With([=](Settings& settings) {
    settings.current = port;
    return true;
  });
}

int GR_SetPTZOutLineShowMode(void* handle, uint32_t mode) {
  if (!handle || mode > 2) return 0;
  return static_cast<Fisheye*>(handle)->With([=](Settings& settings) {
    settings.show_mode = mode;
    return true;
  });
}

int GR_SetCurrentPTZColor(void* handle, uint32_t port, const uint8_t color[4]) {
  return Set(handle, port, [=](Port& changed) {
    if (color) std::copy_n(color, 4, changed.color.data());
    return color != nullptr;
  });
}
