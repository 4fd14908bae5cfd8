#pragma once

#include "codecs/avc/avc_decoder.h"

// How a decoder lies in the caller's buffers: buffer 0 holds the threads' decoders, the others two pictures each.

struct AvcSize {
  int32_t width;
  int32_t height;
  int32_t max_refs;
  int32_t threads;
};

// Writes the sizes of the buffers (kCodecBufferCount entries; 0: not needed).
void avc_measure(const AvcSize& size, uint32_t* buffer_sizes);

// Builds the decoder's records in buffers that hold anything; the pictures stay untouched. Null: a buffer is too small.
AVCDEC_HANDLE* avc_lay_out(const AvcSize& size, void* const* buffers, const uint32_t* buffer_sizes);
// Damaged streams refer to what they never decoded, so a picture of the pool needs this before its first use.
void avc_clear_picture(const AVCDEC_CONTEXT& ctx, AVCDEC_PICTURE* picture);
// Ends the records' lives; the threads have stopped.
void avc_tear_down(AVCDEC_HANDLE* handle);
