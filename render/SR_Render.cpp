/*
 * Shows a YV12 picture, or a part of it, in one window per handle and lets a callback draw over it
 * before it is presented. Take uploads a picture that stays in the texture, so Display can draw it
 * repeatedly: it chooses the target for the window, draws, calls the callback and presents.
 * Display holds the drawing lock all that time, while the callback and the sync period have a lock
 * of their own and are copied before the call. DrawLines works only from within that callback.
 */
#include "render/SR_Render.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <string>

#include "render/Context.h"
#include "render/Target.h"
#include "render/Yv12Texture.h"

namespace {

// Only the lookup is cropped, while the quad fills the window. With part (0.25, 0, 0.5, 1) the
// right edge reads the picture at 0.25 + 0.5 = 0.75.
const char kPictureVertex[] = R"(
attribute vec2 corner;  // 0 to 1 from the top left
uniform vec4 part;      // left, top, width and height
varying vec2 at;
void main() {
  at = part.xy + corner * part.zw;
  gl_Position = vec4(2.0 * corner.x - 1.0, 1.0 - 2.0 * corner.y, 0.0, 1.0);
}
)";
// picture_color comes from kYv12Shader, which DrawPicture puts in front of this text.
const char kPictureFragment[] = R"(
varying vec2 at;
void main() { gl_FragColor = vec4(picture_color(at), 1.0); }
)";
// The half moves a whole number to the middle of its pixel: in a window 100 wide, pixel 0 becomes
// 0.005 and lands at -0.99.
const char kLineVertex[] = R"(
attribute vec2 corner;  // in pixels from the top left
uniform vec2 size;
void main() {
  vec2 at = (corner + 0.5) / size;
  gl_Position = vec4(2.0 * at.x - 1.0, 1.0 - 2.0 * at.y, 0.0, 1.0);
}
)";
// Compiled without kYv12Shader, so it has to state the float precision that OpenGL ES demands of a
// fragment shader.
const char kLineFragment[] = R"(
precision mediump float;
uniform vec4 color;
void main() { gl_FragColor = color; }
)";

// Settings have a lock of their own, so that whoever changes one never waits for a picture that is being drawn: that
// picture's callback may be waiting for him.
class Renderer {
 public:
  explicit Renderer(const Screen& screen) : screen_(screen), context_(screen) {}
  ~Renderer() {
    if (!Works()) return;
    // Takes the drawing lock and the context for itself, and so comes before work below.
    CloseWindow();
    const Context::Work work(context_);
    if (context_.MakeCurrent()) {
      texture_.Release();
      glDeleteProgram(picture_program_);
      glDeleteProgram(line_program_);
    }
  }
  bool Works() const { return context_.Works(); }

  void SetCallback(SR_DrawCallback function, void* user) {
    // Function and user change together, so Show never pairs one with the other's predecessor.
    std::lock_guard lock(settings_mutex_);
    callback_ = function;
    callback_user_ = user;
  }
  // Not while another thread draws. A draw function may ask for it, so no lock is taken.
  void ComeToTop(xcb_window_t window) {
    if (target_ && target_->Window() == window) target_->ComeToTop();
  }
  void SetSyncPeriod(int period) {
    std::lock_guard lock(settings_mutex_);
    sync_period_ = std::max(period, 0);
  }

  // The driver compiles what it needs when something is first drawn. Without this the first picture would hold up those
  // behind it.
  void OpenWindow(xcb_window_t window) {
    // Two by two pixels of YV12: four of brightness, then one for each colour plane. 16 is black
    // and 128 is no colour.
    constexpr uint8_t kBlack[] = {16, 16, 16, 16, 128, 128};
    std::lock_guard lock(drawing_mutex_);
    const Context::Work work(context_);
    // Nothing is presented, so the window doesn't show this drawing. It does replace the texture:
    // a picture taken before must be sent again.
    if (Choose(window) && target_->Begin(context_.Get(), {2, 2})) {
      texture_.Upload(kBlack, {2, 2});
      DrawPicture();
      glFinish();
      texture_.Release();
    }
  }

  void CloseWindow() {
    std::lock_guard lock(drawing_mutex_);
    const Context::Work work(context_);
    if (target_ && context_.MakeCurrent()) target_.reset();
  }

  bool Take(const uint8_t* picture, Size size) {
    std::lock_guard lock(drawing_mutex_);
    const Context::Work work(context_);
    if (!context_.MakeCurrent()) return false;
    texture_.Upload(picture, size);
    // The GL error state after the upload decides the answer.
    return glGetError() == GL_NO_ERROR;
  }

  void SetColours(const Colours& colours) {
    std::lock_guard lock(drawing_mutex_);
    colours_ = colours;
  }

  void SetPart(const tagSRRectF& part) {
    std::lock_guard lock(drawing_mutex_);
    part_ = part;
  }

  bool Display(xcb_window_t window) {
    std::lock_guard lock(drawing_mutex_);
    const Size picture = texture_.GetSize();
    if (!picture.width) return false;
    const Context::Work work(context_);
    if (!Choose(window)) return false;
    auto share = [](uint32_t side, float from, float to) {
      // Rounds to the nearest pixel and gives at least 1, so an empty part still has a size: half
      // of 1920 is 960, and 0 becomes 1.
      return std::max(static_cast<uint32_t>(static_cast<float>(side) * (to - from) + 0.5f), 1u);
    };
    const Size shown{share(picture.width, part_.left, part_.right), share(picture.height, part_.top, part_.bottom)};
    return target_->Begin(context_.Get(), shown) && Show();
  }

  bool DrawLines(const tagSRPointF* const* points, int count, const tagSRColor& color, int width) {
    // Tested without a lock, because the thread that runs the callback already holds
    // drawing_mutex_, which isn't recursive.
    if (!drawing_) return false;
    const auto turn = context_.TakeTurn();
    if (!line_program_) line_program_ = MakeProgram(kLineVertex, kLineFragment);
    const Size size = target_->GetSize();
    glUseProgram(line_program_);
    glUniform2f(glGetUniformLocation(line_program_, "size"), static_cast<float>(size.width),
                static_cast<float>(size.height));
    glUniform4f(glGetUniformLocation(line_program_, "color"), color.red, color.green, color.blue, color.alpha);
    glLineWidth(static_cast<float>(width));
    glEnableVertexAttribArray(0);
    // The points are reached through separate pointers, so each pair is copied side by side for GL
    // and drawn by itself: three points take two draws. With fewer than two nothing is drawn, and
    // the answer is still true.
    for (int i = 1; i < count; ++i) {
      const tagSRPointF segment[] = {*points[i - 1], *points[i]};
      glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, segment);
      glDrawArrays(GL_LINES, 0, 2);
    }
    return true;
  }

  bool ReadPixels(uint8_t* pixels, uint32_t capacity, Size& size) {
    std::lock_guard lock(drawing_mutex_);
    if (!target_) return false;
    size = target_->GetSize();
    // Widened before multiplying, so that large sizes don't wrap around in 32 bits. A picture of
    // 640 by 480 needs 1,228,800 bytes.
    const size_t row = size_t{size.width} * 4;
    const Context::Work work(context_);
    if (capacity < row * size.height || !target_->Begin(context_.Get(), size)) return false;
    glReadPixels(0, 0, static_cast<GLsizei>(size.width), static_cast<GLsizei>(size.height), GL_RGBA, GL_UNSIGNED_BYTE,
                 pixels);
    // GL delivers the bottom row first, so rows are swapped from the outside in. Of three rows 0
    // and 2 change places, then top + 1 equals bottom and the middle one stays.
    for (uint32_t top = 0, bottom = size.height; top + 1 < bottom; ++top) {
      --bottom;
      std::swap_ranges(pixels + top * row, pixels + (top + 1) * row, pixels + bottom * row);
    }
    return true;
  }

 private:
  bool Choose(xcb_window_t window) {
    if (!screen_.HasWindows()) window = 0;
    // The target is kept as long as the window stays the same; another window replaces it.
    if (target_ && target_->Window() == window) return true;
    // Replacing a target destroys the old one, which needs the context. If that fails, the old one
    // stays.
    if (target_ && !context_.MakeCurrent()) return false;
    target_ = std::make_unique<Target>(screen_, window);
    return true;
  }

  void DrawPicture() {
    if (!picture_program_) {
      picture_program_ = MakeProgram(kPictureVertex, (std::string(kYv12Shader) + kPictureFragment).c_str());
    }
    glUseProgram(picture_program_);
    texture_.Use(picture_program_, colours_);
    // Turns the edges into left, top, width and height, the order in which the vertex shader reads
    // them.
    glUniform4f(glGetUniformLocation(picture_program_, "part"), part_.left, part_.top, part_.right - part_.left,
                part_.bottom - part_.top);
    constexpr float kCorners[] = {0, 0, 1, 0, 0, 1, 1, 1};
    glEnableVertexAttribArray(0);
    glVertexAttribPointer(0, 2, GL_FLOAT, GL_FALSE, 0, kCorners);
    glDrawArrays(GL_TRIANGLE_STRIP, 0, 4);
  }

  bool Show() {
    DrawPicture();
    SR_DrawCallback callback;
    void* user;
    int sync_period;
    {
      // Held only for copying. The callback can therefore set another callback or period without
      // waiting for itself; both count from the next picture on.
      std::lock_guard lock(settings_mutex_);
      callback = callback_;
      user = callback_user_;
      sync_period = sync_period_;
    }
    drawing_ = true;
    if (callback) context_.CallOut([&] { callback(user, 0, 0, nullptr, 0, 0); });
    drawing_ = false;
    return target_->Present(sync_period);
  }

  const Screen& screen_;
  Context context_;

  std::mutex settings_mutex_;
  SR_DrawCallback callback_ = nullptr;
  void* callback_user_ = nullptr;
  int sync_period_ = 0;

  // Not recursive, and held while the callback runs: from there, calls that take it, such as
  // SR_Display, SR_SetDisplayRect or SR_ReadPixels, would wait for themselves.
  std::mutex drawing_mutex_;
  std::unique_ptr<Target> target_;
  Yv12Texture texture_;
  GLuint picture_program_ = 0;
  GLuint line_program_ = 0;
  // In the order top, bottom, left, right: the whole picture.
  tagSRRectF part_{0, 1, 0, 1};
  Colours colours_ = {};
  bool drawing_ = false;  // on this thread, since only the callback may ask
};

// Sub-port 0 is the only one, and any other number gives null, just as a null handle does.
// Functions without a port use the default.
Renderer* At(void* handle, uint32_t port = 0) {
  return port == 0 ? static_cast<Renderer*>(handle) : nullptr;
}

}  // namespace

void* SR_CreateHandle() {
  const DriverUse use;
  if (!use) return nullptr;
  const Screen* screen = Screen::Get();
  if (!screen) return nullptr;
  auto renderer = std::make_unique<Renderer>(*screen);
  return renderer->Works() ? renderer.release() : nullptr;
}

int SR_DestroyHandle(void* handle) {
  const DriverUse use;
  if (!use) return 0;
  delete At(handle);
  return handle != nullptr;
}

int SR_Init(void* handle, int, int, int) {
  return handle != nullptr;
}
int SR_SetConfig(void* handle, int code, void* value) {
  // Here value is the window itself, whereas for the colours it points to them. Other codes change
  // nothing and are still answered with 1.
  if (handle && code == kConfigOnTop) At(handle)->ComeToTop(ToWindow(value));
  if (handle && value && code == kConfigColours) At(handle)->SetColours(*static_cast<const Colours*>(value));
  return handle != nullptr;
}
// SR_Display also takes another window.
int SR_AddSubPort(void* handle, void* window, uint32_t port, int) {
  const DriverUse use;
  if (!use) return 0;
  Renderer* renderer = At(handle, port);
  if (renderer) renderer->OpenWindow(ToWindow(window));
  // Tells only that handle and port were right, not that the window could be drawn in. SR_Display
  // chooses its target anew and reports that.
  return renderer != nullptr;
}

int SR_DelSubPort(void* handle, uint32_t port) {
  const DriverUse use;
  if (!use) return 0;
  Renderer* renderer = At(handle, port);
  if (renderer) renderer->CloseWindow();
  return renderer != nullptr;
}

int SR_SetCallBack(void* handle, uint32_t port, int, SR_DrawCallback function, void* user) {
  Renderer* renderer = At(handle, port);
  if (renderer) renderer->SetCallback(function, user);
  return renderer != nullptr;
}

// Touches only a setting and no GL, so it needs no DriverUse.
int SR_SetVerticalSyncPeriod(void* handle, uint32_t port, int period) {
  Renderer* renderer = At(handle, port);
  if (renderer) renderer->SetSyncPeriod(period);
  return renderer != nullptr;
}

int SR_UpdateFrameData(void* handle, const uint8_t* picture, uint32_t width, uint32_t height, void*) {
  const DriverUse use;
  if (!use) return 0;
  Renderer* renderer = At(handle);
  return renderer && picture && width > 1 && height > 1 && renderer->Take(picture, {width, height});
}

int SR_SetDisplayRect(void* handle, uint32_t port, const tagSRRectF* part, void*) {
  Renderer* renderer = At(handle, port);
  if (!renderer || !part) return 0;
  renderer->SetPart(*part);
  return 1;
}

int SR_Display(void* handle, uint32_t port, void* window) {
  const DriverUse use;
  if (!use) return 0;
  Renderer* renderer = At(handle, port);
  return renderer && renderer->Display(ToWindow(window));
}

int SR_DrawLines(void* handle, const tagSRPointF* const* points, int count, uint32_t port, const tagSRColor* color,
                 int width) {
  Renderer* renderer = At(handle, port);
  return renderer && points && color && renderer->DrawLines(points, count, *color, width);
}

int SR_GetWindowSize(void* window, uint32_t* width, uint32_t* height) {
  const Screen* screen = Screen::Get();
  Size size;
  // Needs no handle, but a display with windows; width and height are written only on success.
  if (!screen || !screen->HasWindows() || !width || !height || !screen->GetSize(ToWindow(window), size)) return 0;
  *width = size.width;
  *height = size.height;
  return 1;
}

int SR_ReadPixels(void* handle, uint8_t* pixels, uint32_t capacity, uint32_t* width, uint32_t* height) {
  const DriverUse use;
  if (!use) return 0;
  Renderer* renderer = At(handle);
  Size size;
  // A buffer that is too small fails like any other error, and width and height stay unwritten.
  if (!renderer || !pixels || !width || !height || !renderer->ReadPixels(pixels, capacity, size)) return 0;
  *width = size.width;
  *height = size.height;
  return 1;
}
