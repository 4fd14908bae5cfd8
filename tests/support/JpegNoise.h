/*
 * Makes a JPEG image from pseudo-random samples with a fixed seed, so equal arguments give equal
 * samples. The encoder first tells how much memory it needs, then is created in it and compresses
 * one picture together with the watermark.
 */
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "image/jpeg_encoder.h"
#include "tests/writers/ByteString.h"

// An image with detail enough to carry a watermark record.
inline writers::ByteString EncodeNoise(uint32_t width, uint32_t height, uint32_t quality,
                                       const writers::ByteString& watermark) {
  std::mt19937 random(1);
  std::vector<uint8_t> samples(width * height);
  for (uint8_t& sample : samples) sample = static_cast<uint8_t>(100 + random() % 50);
  JPGENC_CREATE_PARAM create = {width, height, nullptr, 0, &quality};
  // Fills in memory_size, so it has to come before the allocation.
  JPGENC_GetMemSize(&create);
  std::vector<uint8_t> memory(create.memory_size);
  create.memory = memory.data();
  void* encoder = nullptr;
  JPGENC_Create(&create, &encoder);
  const uint8_t* const planes[] = {samples.data(), samples.data(), samples.data()};
  const JPGENC_IMAGE_INFO picture = {width, height, watermark.data(), static_cast<uint32_t>(watermark.size())};
  // Two bytes for each sample and 2000 more: 2512 for 16 x 16. Cut to the written size below.
  writers::ByteString image = writers::ByteString().Fill(0, 2 * samples.size() + 2000);
  JPGENC_COMPRESS_PARAM compress = {planes, image.data(), static_cast<uint32_t>(image.size()), 0, &picture};
  EXPECT_EQ(JPGENC_Compress(encoder, &compress), kJpegOk);
  image.resize(compress.written);
  return image;
}
