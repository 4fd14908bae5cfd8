/*
 * Keeps a bounded queue of decoded pictures, the newest last, and a second queue of analysis
 * frames. The blocks of the pictures go round between the queue and a spare list: Add fills an old
 * one, TakeLast hands one out, and Clear or Recycle puts it aside for the next Add. Release frees
 * them all.
 */
#include "src/ManageModule/KeptPictures.h"

#include <algorithm>
#include <new>
#include <utility>

namespace {

constexpr size_t kMostBytes = 64 << 20;
constexpr size_t kMostAnalysisBytes = 4 << 20;

}  // namespace

void KeptPictures::Add(const RENDER_PARA& description, const uint8_t* data, uint32_t size) {
  Picture picture;
  // A picture of 3110400 bytes gives 67108864 / 3110400 = 21: with 21 kept, or most_ if that is
  // less, the oldest gives its block to the new one.
  if (pictures_.size() >= std::clamp<size_t>(kMostBytes / size, 1, most_)) {
    std::swap(picture, pictures_.front());
    pictures_.pop_front();
  } else if (!spare_.empty()) {
    std::swap(picture, spare_.back());
    spare_.pop_back();
  }
  if (description.block) {
    std::swap(picture.data, *description.block);
  } else if (picture.data.Reserve(size)) {
    std::copy_n(data, size, picture.data.Data());
  } else {
    throw std::bad_alloc();
  }
  picture.size = size;
  picture.watermark.assign(description.watermark, description.watermark + description.watermark_length);
  picture.description = description;
  picture.description.block = nullptr;
  pictures_.push_back(std::move(picture));
  Picture& kept = pictures_.back();
  // Until here it points to the caller's watermark. The copy's memory stays in place when the
  // picture is moved.
  kept.description.watermark = kept.watermark.data();
}

KeptPictures::Picture KeptPictures::TakeLast() {
  Picture last = std::move(pictures_.back());
  pictures_.pop_back();
  return last;
}

void KeptPictures::Clear() {
  for (Picture& picture : pictures_) spare_.push_back(std::move(picture));
  pictures_.clear();
}

void KeptPictures::Release() {
  pictures_.clear();
  spare_.clear();
  ClearAnalysis();
}

void KeptPictures::ClearAnalysis() {
  analysis_.clear();
  analysis_bytes_ = 0;
}

void KeptPictures::AddAnalysis(const _MP_DATA_& frame) {
  if (!frame.data || !frame.info) return;
  analysis_.push_back({{frame.data, frame.data + frame.length}, *static_cast<const INTEL_DEC_PARA*>(frame.info)});
  analysis_bytes_ += frame.length;
  // A frame that alone exceeds the limit goes too, which leaves the queue empty and the count at
  // 0.
  while (analysis_bytes_ > kMostAnalysisBytes) {
    analysis_bytes_ -= analysis_.front().data.size();
    analysis_.pop_front();
  }
}
