/* Writes g726_N.bin and g726_N.pcm, N code bits: a second of sound as another decoder takes it apart. */
#include <math.h>
#include <spandsp.h>
#include <stdio.h>

enum { kSamples = 1600 };

static void Write(const char* kind, int bits, const void* data, size_t size) {
  char name[32];
  snprintf(name, sizeof name, "g726_%d.%s", bits, kind);
  FILE* file = fopen(name, "wb");
  fwrite(data, 1, size, file);
  fclose(file);
}

int main(void) {
  short in[kSamples], out[kSamples + 16];
  unsigned char code[kSamples];
  unsigned noise = 1;
  for (int i = 0; i < kSamples; ++i) {
    noise = noise * 1664525 + 1013904223;
    const double level = i / 400 % 2 ? 1.0 : 0.1; /* steps, at which the predictor starts anew */
    in[i] = (short)(level * (9000 * sin(i * 0.05) + 5000 * sin(i * 0.31) + (noise >> 20)));
  }
  for (int bits = 2; bits <= 5; ++bits) {
    g726_state_t* encoder = g726_init(NULL, bits * 8000, G726_ENCODING_LINEAR, G726_PACKING_LEFT);
    g726_state_t* decoder = g726_init(NULL, bits * 8000, G726_ENCODING_LINEAR, G726_PACKING_LEFT);
    const int bytes = g726_encode(encoder, code, in, kSamples);
    const int samples = g726_decode(decoder, out, code, bytes);
    Write("bin", bits, code, (size_t)bytes);
    Write("pcm", bits, out, (size_t)samples * 2);
  }
  return 0;
}
