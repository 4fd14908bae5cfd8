/*
 * Keeps the record of which pictures may serve as references and updates it for each picture or
 * field. short_refs runs from newest to oldest, long_refs is a table by index with negative values
 * for empty places, and a picture's slot holds the parities still marked. An update clears
 * everything on an IDR, applies the stream's operations, enters the current picture unless an
 * operation made it long-term, and last trims to max_refs. Taking a picture out of either list
 * also wipes its marks, so code that moves one must save them.
 */
#include <algorithm>

#include "codecs/avc/avc_decoder.h"

bool AVCDEC_REFS::Listed(int picture) const {
  return std::find(short_refs, short_refs + num_short, picture) != short_refs + num_short ||
         std::find(std::begin(long_refs), std::end(long_refs), picture) != std::end(long_refs);
}

int AVCDEC_REFS::LongCount() const {
  return static_cast<int>(std::count_if(std::begin(long_refs), std::end(long_refs), [](int8_t p) { return p >= 0; }));
}

// The marks go first, while short_refs[place] still names this picture. Closing the gap keeps the
// order by age that the sliding window relies on.
void AVCDEC_REFS::RemoveShort(int place) {
  slots[short_refs[place]].parity = 0;
  std::copy(short_refs + place + 1, short_refs + num_short, short_refs + place);
  --num_short;
}

void AVCDEC_REFS::RemoveLong(int place) {
  if (long_refs[place] < 0) return;
  slots[long_refs[place]].parity = 0;
  slots[long_refs[place]].long_term = 0;
  long_refs[place] = -1;
}

void AVCDEC_REFS::Remove(int picture) {
  // Backwards, because RemoveShort moves the later entries down.
  for (int i = num_short - 1; i >= 0; --i)
    if (short_refs[i] == picture) RemoveShort(i);
  for (int i = 0; i < kAvcMaxRefs; ++i)
    if (long_refs[i] == picture) RemoveLong(i);
}

void AVCDEC_REFS::Clear() {
  while (num_short) RemoveShort(num_short - 1);
  for (int i = 0; i < kAvcMaxRefs; ++i) RemoveLong(i);
}

namespace {

// Compares the number alone; which fields are marked is not looked at.
int find_short(const AVCDEC_REFS& refs, int32_t frame_num) {
  for (int i = 0; i < refs.num_short; ++i)
    if (refs.slots[refs.short_refs[i]].frame_num == frame_num) return i;
  return -1;
}

// Puts a picture at a long-term index, away from wherever it stood; its marks stay.
void place_long(AVCDEC_REFS* refs, int picture, int index) {
  if (refs->long_refs[index] == picture) return;
  // Saved here because Remove sets it to 0.
  const uint8_t parity = refs->slots[picture].parity;
  refs->Remove(picture);
  refs->RemoveLong(index);
  refs->long_refs[index] = static_cast<int8_t>(picture);
  refs->slots[picture].parity = parity;
  refs->slots[picture].long_term = 1;
}

// Run takes the operations one at a time in stream order; cleared and placed then tell the caller
// what is left to do. Only operation 1 can fail.
class Marking {
 public:
  Marking(const AVCDEC_SLICE_HEADER& header, int picture, bool may_lack, AVCDEC_REFS* refs)
      : header_(header), picture_(picture), may_lack_(may_lack), refs_(*refs) {}

  bool cleared = false;  // operation 5 came
  bool placed = false;   // the current picture is a long-term reference now

  bool Run(const AVCDEC_MMCO& mmco) {
    switch (mmco.operation) {
      case 1:
        return UnmarkShort(mmco.pic_num);
      case 2:
        UnmarkLong(mmco.argument);
        return true;
      case 3:
        ShortToLong(mmco);
        return true;
      case 4:
        // The argument is the first index to go: 2 keeps indices 0 and 1, 0 empties the table.
        for (int i = mmco.argument; i < kAvcMaxRefs; ++i) refs_.RemoveLong(i);
        return true;
      case 5:
        refs_.Clear();
        return cleared = true;
      default:
        CurrentToLong(mmco.argument);
        return placed = true;
    }
  }

 private:
  bool UnmarkShort(int32_t pic_num) {
    uint8_t parity;
    const int place = find_short(refs_, AVCDEC_pic_num_extract(pic_num, header_.structure, &parity));
    if (place < 0) return may_lack_;
    uint8_t& marks = refs_.slots[refs_.short_refs[place]].parity;
    // In a frame both marks go at once. In a field one goes, and the picture stays listed until
    // the other is gone too.
    marks &= static_cast<uint8_t>(~parity);
    if (!marks) refs_.RemoveShort(place);
    return true;
  }

  void UnmarkLong(int32_t pic_num) {
    uint8_t parity;
    const int index = AVCDEC_pic_num_extract(pic_num, header_.structure, &parity);
    if (refs_.long_refs[index] < 0) return;
    uint8_t& marks = refs_.slots[refs_.long_refs[index]].parity;
    marks &= static_cast<uint8_t>(~parity);
    if (!marks) refs_.RemoveLong(index);
  }

  // Fields move as a whole frame with the first of their two operations.
  void ShortToLong(const AVCDEC_MMCO& mmco) {
    uint8_t parity;
    const int32_t frame_num = AVCDEC_pic_num_extract(mmco.pic_num, header_.structure, &parity);
    const int place = find_short(refs_, frame_num);
    const int holder = refs_.long_refs[mmco.argument];
    // The first field's operation has moved the frame already, so the second finds it at the index
    // and not among the short-term ones. Going on would remove it again.
    if (place < 0 && header_.structure != kAvcFrame && holder >= 0 && refs_.slots[holder].frame_num == frame_num)
      return;
    refs_.RemoveLong(mmco.argument);
    if (place >= 0) place_long(&refs_, refs_.short_refs[place], mmco.argument);
  }

  void CurrentToLong(int index) {
    place_long(&refs_, picture_, index);
    // Added to the marks, so that a first field marked earlier stays marked.
    refs_.slots[picture_].parity |= header_.structure;
  }

  const AVCDEC_SLICE_HEADER& header_;
  const int picture_;
  const bool may_lack_;
  AVCDEC_REFS& refs_;
};

// After operation 5 the picture counts as the first of a new sequence.
void restart_numbers(const AVCDEC_SLICE_HEADER& header, AVCDEC_REF_SLOT* slot, AVCDEC_POC_STATE* poc) {
  slot->frame_num = 0;
  if (header.structure == kAvcFrame) {
    // Counts of damaged streams may lie further apart than 32 bits reach.
    const auto first = static_cast<uint32_t>(std::min(slot->top_poc, slot->bottom_poc));
    // Top 20 and bottom 21 become 0 and 1.
    slot->top_poc = static_cast<int32_t>(static_cast<uint32_t>(slot->top_poc) - first);
    slot->bottom_poc = static_cast<int32_t>(static_cast<uint32_t>(slot->bottom_poc) - first);
    slot->poc = 0;
  } else {
    (header.structure == kAvcTopField ? slot->top_poc : slot->bottom_poc) = 0;
    slot->poc = 0;
  }
  *poc = {};
  // Read after the shift above: 0 for top 20 and bottom 21, but 1 for top 21 and bottom 20.
  if (header.structure == kAvcFrame) poc->prev_poc_lsb = slot->top_poc;
}

}  // namespace

// Fails only when operation 1 names an absent short-term picture and poc->entered is not set.
// Operations carried out before that stay in effect.
int32_t AVCDEC_update_refpic_mmco(const AVCDEC_SLICE_HEADER& header, bool second_field, int picture, int max_refs,
                                  AVCDEC_REFS* refs, AVCDEC_POC_STATE* poc) {
  AVCDEC_REF_SLOT& slot = refs->slots[picture];
  // Not for a second field, which would wipe out its own first.
  if (header.idr && !second_field) refs->Clear();
  if (header.ref_idc == 0) {
    // A pair whose second field is no reference is none either.
    if (second_field) refs->Remove(picture);
    return kCodecOk;
  }

  Marking marking(header, picture, poc->entered, refs);
  for (int i = 0; i < header.mmco_count; ++i)
    if (!marking.Run(header.mmco[i])) return static_cast<int32_t>(kCodecFatal);
  if (header.long_term_idr) marking.Run({6, 0, 0});
  if (marking.cleared) restart_numbers(header, &slot, poc);

  if (!marking.placed) {
    // If operation 5 came with the second field, the first is no longer listed, and the picture is
    // entered afresh with this field's mark alone.
    if (second_field && refs->Listed(picture)) {
      slot.parity |= header.structure;
    } else {
      // The newest goes to the front, so the list may hold one too many until the window below has
      // run.
      std::copy_backward(refs->short_refs, refs->short_refs + refs->num_short, refs->short_refs + refs->num_short + 1);
      refs->short_refs[0] = static_cast<int8_t>(picture);
      ++refs->num_short;
      slot.parity = header.structure;
      slot.long_term = 0;
    }
  }

  // The sliding window: what is too much goes, oldest first.
  while (refs->num_short + refs->LongCount() > max_refs) {
    // With max_refs 4, three short-term pictures, one long-term and the new one make five, and the
    // oldest short-term one goes. Long-term pictures go only when no short-term one is left.
    if (refs->num_short) {
      refs->RemoveShort(refs->num_short - 1);
    } else {
      int lowest = 0;
      while (refs->long_refs[lowest] < 0) ++lowest;
      refs->RemoveLong(lowest);
    }
  }
  return kCodecOk;
}
