#pragma once

#include <functional>
#include <string>
#include <vector>

#include "tests/player/Player.h"
#include "tests/player/Recording.h"
#include "tests/writers/ByteString.h"
#include "tests/writers/ElementaryStream.h"
#include "tests/writers/Rtp.h"

// What a camera sends of a video: 25 pictures a second from noon of 29 February 2024 on, and what goes with them.
struct Camera {
  enum Format : uint16_t { kProgram = 2, kTransport = 3, kRtp = 4 };
  struct PrivateFrame {
    uint16_t type;
    uint16_t sub_type;
    writers::ByteString data;  // whole 32-bit words
  };

  Format format = kProgram;
  std::vector<writers::ElementaryFrame> video = {};
  std::vector<writers::ElementaryFrame> second_video = {};  // of a program stream
  uint32_t width = 352;
  uint32_t height = 288;
  uint16_t codec = 0x100;
  bool smart = false;
  uint32_t plain_from = UINT32_MAX;  // the picture at which smart coding is switched off
  uint32_t encryption = 0;           // of the video as it is given: 1 three rounds, 2 ten
  // Of the picture at a place in the order of display.
  std::function<std::vector<PrivateFrame>(uint32_t place)> private_frames = {};
  bool private_frames_first = false;
  bool layered = false;
  uint32_t first_number = 0;  // so many pictures were sent before

  static Camera Of(const Video& video, Format format) {
    return {.format = format,
            .video = video.frames,
            .width = video.width,
            .height = video.height,
            .codec = video.codec,
            .encryption = video.encryption};
  }

  // Says in a packet's extension how its payload is enciphered.
  static void MarkEnciphered(uint32_t encryption, writers::RtpPacket* packet);

  writers::ByteString Header() const;
  // The stream, in pieces that are pushed one by one: a picture with what belongs to it, or a packet of RTP.
  std::vector<writers::ByteString> Pieces() const;
  writers::ByteString File() const;

  // Opens the stream in a mode of Zelvo_SetStreamOpenMode, and pushes all of it.
  bool Open(const Player& player, unsigned mode) const;
  bool Push(const Player& player) const;
};
