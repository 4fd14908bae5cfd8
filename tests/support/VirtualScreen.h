#pragma once

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <stdexcept>
#include <string>
#include <vector>

// An X server of our own for as long as the object lives, and what an application and its user do there.
class VirtualScreen {
 public:
  // The one for all tests of a program that draw: the library connects to a server once.
  static VirtualScreen& Shared() {
    static VirtualScreen screen;
    return screen;
  }

  VirtualScreen() {
    int ready[2];
    if (pipe(ready) != 0) throw std::runtime_error("no pipe");
    server_ = fork();
    if (server_ == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);  // a test that crashes must not leave it behind
      dup2(ready[1], 3);
      execlp("Xvfb", "Xvfb", "-displayfd", "3", "-screen", "0", "1280x800x24", "-nolisten", "tcp", nullptr);
      _exit(127);
    }
    close(ready[1]);
    std::string number;
    for (char c; read(ready[0], &c, 1) == 1 && c != '\n';) number += c;
    close(ready[0]);
    if (number.empty()) throw std::runtime_error("Xvfb didn't start");
    setenv("DISPLAY", (":" + number).c_str(), 1);
    connection_ = xcb_connect(nullptr, nullptr);
    screen_ = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data;
  }
  ~VirtualScreen() {
    xcb_disconnect(connection_);
    kill(server_, SIGTERM);
    waitpid(server_, nullptr, 0);
  }
  VirtualScreen(const VirtualScreen&) = delete;
  VirtualScreen& operator=(const VirtualScreen&) = delete;

  // Black. gone: a closed window, whose id the new one gets.
  void* Open(int x, int y, int width, int height, void* gone = nullptr) {
    const xcb_window_t window = gone ? Id(gone) : xcb_generate_id(connection_);
    xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window, screen_->root, int16_t(x), int16_t(y), uint16_t(width),
                      uint16_t(height), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, screen_->root_visual, XCB_CW_BACK_PIXEL,
                      &screen_->black_pixel);
    xcb_map_window(connection_, window);
    Sync();
    return reinterpret_cast<void*>(uintptr_t{window});
  }
  void Resize(void* window, uint32_t width, uint32_t height) {
    const uint32_t size[] = {width, height};
    xcb_configure_window(connection_, Id(window), XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
    Sync();
  }
  void Close(void* window) {
    xcb_destroy_window(connection_, Id(window));
    Sync();
  }

  struct Screenshot {
    int width;
    int height;
    std::vector<uint8_t> pixels;  // blue, green, red, unused
    uint32_t Rgb(int x, int y) const {
      const uint8_t* pixel = &pixels[4 * (size_t(y) * size_t(width) + size_t(x))];
      return uint32_t{pixel[2]} << 16 | uint32_t{pixel[1]} << 8 | pixel[0];
    }
  };
  // What is seen of a window, or of an area of the screen.
  Screenshot Look(void* window) {
    auto* size = xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, Id(window)), nullptr);
    if (!size) throw std::runtime_error("the window is gone");
    Screenshot shot = Look(size->x, size->y, size->width, size->height);
    free(size);
    return shot;
  }
  Screenshot Look(int x, int y, int width, int height) {
    // The server may still be busy with what others drew. It serves everyone in turn.
    usleep(50000);
    for (int turn = 0; turn < 10; ++turn) Sync();
    auto* image = xcb_get_image_reply(connection_,
                                      xcb_get_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, screen_->root, int16_t(x),
                                                    int16_t(y), uint16_t(width), uint16_t(height), ~0u),
                                      nullptr);
    if (!image) throw std::runtime_error("no screenshot");
    const uint8_t* data = xcb_get_image_data(image);
    Screenshot shot{width, height, {data, data + xcb_get_image_data_length(image)}};
    free(image);
    return shot;
  }

 private:
  static xcb_window_t Id(void* window) { return static_cast<xcb_window_t>(reinterpret_cast<uintptr_t>(window)); }
  void Sync() { free(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr)); }

  pid_t server_;
  xcb_connection_t* connection_;
  xcb_screen_t* screen_;
};
