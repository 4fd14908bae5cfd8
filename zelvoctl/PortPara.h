#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>

#include "Zelvoctl.h"
#include "common/DecodeCallbackMutex.h"

// A function of the application with the value that it wants back.
template <typename Function>
struct Callback {
  Function function = nullptr;
  void* user = nullptr;
};

struct DecodeCallback : Callback<ZelvoDecCB> {
  char* buffer = nullptr;  // of the application: frames that fit are copied there
  int size = 0;
};

struct PortCallbacks {
  std::array<Callback<ZelvoDrawCB>, 4> draw;
  Callback<ZelvoIVSDrawCB> ivs_draw;
  Callback<ZelvoFileRefCB> file_index;
  Callback<ZelvoFileEndCB> file_end;
  Callback<ZelvoSourceBufCB> source_buffer;
  Callback<ZelvoDisplayCB> display;
  Callback<ZelvoDisplayExCB> display_ex;
  Callback<ZelvoDisplayInnerCB> display_inner;
  DecodeCallback decode;
  Callback<ZelvoWatermarkCB> watermark;
  Callback<ZelvoEncryptTypeCB> encrypt_type;
  Callback<ZelvoEncTypeChangeCB> encoder_change;
  Callback<ZelvoAdditionDataCB> addition_data;
  Callback<ZelvoAdditionDataCB> addition_data_ex;
  Callback<ZelvoRunTimeInfoCB> run_time_info;
};

enum OpenMode { kNothingOpen, kFileOpen, kStreamOpen };

// What a port remembers between calls. All of it but the atomics belongs to whoever holds the port's mutex.
class CPortPara {
 public:
  static constexpr int kDefaultJpegQuality = 80;

  int Port() const;

  void SetErrorCode(uint32_t code) { last_error_ = code; }
  // The public number of the last error.
  uint32_t GetErrorCode() const;

  // Bridges read callbacks on the player's threads while the application registers others.
  template <typename T>
  T Get(T PortCallbacks::*member) const {
    std::lock_guard lock(callbacks_mutex_);
    return callbacks_.*member;
  }
  template <typename T>
  void Set(T PortCallbacks::*member, const T& callback) {
    std::lock_guard lock(callbacks_mutex_);
    callbacks_.*member = callback;
  }
  Callback<ZelvoDrawCB> GetDraw(uint32_t region) const { return Get(&PortCallbacks::draw)[region]; }
  void SetDraw(uint32_t region, const Callback<ZelvoDrawCB>& callback) {
    std::lock_guard lock(callbacks_mutex_);
    callbacks_.draw[region] = callback;
  }
  // The decode callback, with the frame copied into the application's buffer when it fits there. Under the
  // lock, so that a buffer that was replaced is never written to again.
  DecodeCallback GetDecode(const uint8_t* frame, uint32_t length) const;

  // When a file or stream is closed.
  void ResetParas();
  // When the port is freed.
  void Reset();

  std::atomic<void*> player = nullptr;
  std::atomic<int> jpeg_quality = kDefaultJpegQuality;
  std::atomic<uint32_t> last_width = 0;
  std::atomic<uint32_t> last_height = 0;
  OpenMode open_mode = kNothingOpen;
  uint32_t display_buffers = 6;
  uint32_t decode_streams = 3;  // 1 video, 2 sound
  bool no_display = false;
  void* window = nullptr;
  int display_type = 1;

 private:
  std::atomic<uint32_t> last_error_ = 0;
  mutable std::mutex callbacks_mutex_;  // a leaf
  PortCallbacks callbacks_;
};

// Never destroyed: players may run until the process ends.
extern constinit std::array<CPortPara, kPortCount> g_cPortPara;

inline CPortPara& Record(int port) {
  return g_cPortPara[static_cast<size_t>(port)];
}
inline int CPortPara::Port() const {
  return static_cast<int>(this - g_cPortPara.data());
}

// The next speed up or down, 0 when there is none.
int GetFastSpeed(int speed);
int GetSlowSpeed(int speed);
