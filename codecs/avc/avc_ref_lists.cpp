/*
 * Claims free pictures from the pool and turns a slice's reference state into the entry lists that
 * its prediction reads. For a P or B slice the references are put in default order, padded to the
 * active count, rearranged by the slice's commands and then resolved to sample addresses, motion
 * data and output positions in ctx->ref_lists. B slices derive their temporal scales and implicit
 * weights from those finished entries, so that work must come after both lists. Picture numbers
 * tie the stages together: default entries and commands must count in the same way to be matched.
 */
#include <algorithm>
#include <cstdlib>

#include "codecs/avc/avc_decoder.h"

// Returns the index of the claimed picture, or -1 when all are in use. The exchange from 0 to 1
// makes the claim atomic, so two threads cannot get the same picture.
int AVCDEC_get_refpic(AVCDEC_HANDLE* handle) {
  for (int i = 0; i < handle->pic_count; ++i) {
    // A failed exchange writes the value it found into free, so it has to start at 0 again for
    // each picture.
    int32_t free = 0;
    AVCDEC_PICTURE& picture = handle->pictures[i];
    if (!picture.in_use.compare_exchange_strong(free, 1, std::memory_order_acquire)) continue;
    picture.progress[0].store(0, std::memory_order_relaxed);
    picture.progress[1].store(0, std::memory_order_relaxed);
    return i;
  }
  return -1;
}

// In a frame the number stands as it is. In a field the lowest bit tells the parity, odd for that
// of the current field, and the rest is the frame: 7 gives frame 3 in the same parity, 6 gives
// frame 3 in the opposite one. Long-term numbers work alike, with an index as the result.
int32_t AVCDEC_pic_num_extract(int32_t pic_num, uint8_t structure, uint8_t* parity) {
  if (structure == kAvcFrame) {
    *parity = kAvcFrame;
    return pic_num;
  }
  *parity = pic_num & 1 ? structure : static_cast<uint8_t>(kAvcFrame - structure);
  return pic_num >> 1;
}

namespace {

// A frame or field in the making of a list.
struct Item {
  int8_t picture;  // -1: nothing
  uint8_t parity;
  uint8_t long_term;
  int32_t pic_num;

  friend bool operator==(const Item&, const Item&) = default;
};
constexpr Item kNothing = {-1, 0, 0, -1};

// One more than a list can hold, for the insertion of a command's picture.
struct List {
  Item items[kAvcListSize + 1];
  int count = 0;

  // Entries past kAvcListSize are dropped without an error.
  void Add(const Item& item) {
    if (count < kAvcListSize) items[count++] = item;
  }
};

// Keeps references to the frame's marks and to the header, so both must outlive it. Initial comes
// first, then the caller's padding up to num_ref_idx, then Modify, which compares and shifts
// entries within that count.
class ListBuilder {
 public:
  ListBuilder(const AVCDEC_FRAME& frame, const AVCDEC_SLICE_HEADER& header)
      : refs_(frame.refs),
        header_(header),
        cur_poc_(frame.cur_poc),
        frame_(header.structure == kAvcFrame),
        may_lack_(frame.poc.entered) {}

  // The initial lists, whole. False: two references claim the same place in output order.
  bool Initial(List lists[2]) const {
    // P slices take short_refs as it stands, which the marking code keeps newest first.
    if (header_.slice_type == kAvcP) {
      Fill(refs_.short_refs, refs_.num_short, &lists[0]);
      return true;
    }
    int8_t sorted[kAvcMaxRefs + 1];
    int count = 0;
    const auto earlier = [this](int8_t picture, int32_t poc) { return Slot(picture).poc < poc; };
    for (int i = 0; i < refs_.num_short; ++i) {
      // A made-up frame has no place in output order.
      const AVCDEC_REF_SLOT& slot = Slot(refs_.short_refs[i]);
      if (slot.made_up && header_.sps->pic_order_cnt_type == 0) continue;
      // An insertion sort by rising poc. lower_bound gives the first entry that is not earlier, so
      // an equal one is met at exactly this place.
      int8_t* const place = std::lower_bound(sorted, sorted + count, slot.poc, earlier);
      if (place != sorted + count && Slot(*place).poc == slot.poc) return false;
      std::copy_backward(place, sorted + count, sorted + count + 1);
      *place = refs_.short_refs[i];
      ++count;
    }

    // A second field counts its own first field among the earlier ones.
    int before = 0;
    while (before < count && (Slot(sorted[before]).poc < cur_poc_ || (!frame_ && Slot(sorted[before]).poc == cur_poc_)))
      ++before;
    // With references at 0, 4, 8 and 12 and the current picture at 6, before is 2: list 0 gets 4,
    // 0, 8, 12 and list 1 gets 8, 12, 4, 0.
    int8_t order[2][kAvcMaxRefs + 1];
    std::reverse_copy(sorted, sorted + before, order[0]);
    std::copy(sorted + before, sorted + count, order[0] + before);
    std::copy(sorted + before, sorted + count, order[1]);
    std::reverse_copy(sorted, sorted + before, order[1] + count - before);
    Fill(order[0], count, &lists[0]);
    Fill(order[1], count, &lists[1]);
    // With all references on one side both lists come out alike, and the swap gives list 1 another
    // first picture: references 0 and 4 seen from 8 leave 4, 0 in list 0 and 0, 4 in list 1. The
    // whole lists are compared, before the cut to the active count.
    if (lists[1].count > 1 &&
        std::equal(lists[0].items, lists[0].items + lists[0].count, lists[1].items, lists[1].items + lists[1].count))
      std::swap(lists[1].items[0], lists[1].items[1]);
    return true;
  }

  // Carries out the slice's commands on a list cut to its active entries.
  bool Modify(int which, List* list) const {
    const int count = header_.num_ref_idx[which];
    const auto max_pic_num = static_cast<uint32_t>(header_.max_pic_num);
    // Carried from one short-term command to the next; long-term commands leave it alone.
    auto predicted = static_cast<uint32_t>(header_.curr_pic_num);
    for (int at = 0; at < header_.change_count[which]; ++at) {
      const AVCDEC_LIST_CHANGE& change = header_.changes[which][at];
      Item item = kNothing;
      bool found;
      if (change.idc == 2) {
        found = FindLong(change.value, &item);
      } else {
        // An idc of 0 subtracts, another one adds. The mask wraps the result and needs max_pic_num
        // to be a power of two: with 16, going back 5 from 2 gives 13.
        predicted = (change.idc ? predicted + change.value : predicted - change.value) & (max_pic_num - 1);
        found = FindShort(static_cast<int32_t>(predicted), &item);
      }
      // Where references may be lacking, kNothing takes the place and make_entry later puts the
      // current picture there.
      if (!found && !may_lack_) return false;
      // Everything moves up by one until the place where the picture stood before.
      int place = at;
      while (place < count - 1 && !Same(list->items[place], item)) ++place;
      // With A B C D and a command for C at place 0, the result is C A B D. A picture not found
      // among the active entries pushes out the last one instead. The search begins at this
      // command's own place, so entries set by earlier commands stay and a picture can be listed
      // twice.
      std::copy_backward(list->items + at, list->items + place, list->items + place + 1);
      list->items[at] = item;
    }
    return true;
  }

 private:
  const AVCDEC_REF_SLOT& Slot(int picture) const { return refs_.slots[picture]; }
  // Parity need not be compared, since in fields the lowest bit of pic_num tells it. long_term
  // must be, as a short-term and a long-term number may coincide. A kNothing entry in the list
  // matches no item.
  static bool Same(const Item& a, const Item& b) {
    return a.picture >= 0 && a.long_term == b.long_term && a.pic_num == b.pic_num;
  }

  // The reverse of AVCDEC_pic_num_extract for fields: frame 3 becomes 7 in the current parity and
  // 6 in the other.
  int32_t FieldNumber(int32_t number, uint8_t parity) const { return 2 * number + (parity == header_.structure); }

  // Short-term pictures in the order given, then the long-term ones by index.
  void Fill(const int8_t* shorts, int count, List* list) const {
    int8_t longs[kAvcMaxRefs];
    int32_t short_numbers[kAvcMaxRefs + 1];
    int32_t long_numbers[kAvcMaxRefs];
    int long_count = 0;
    for (int i = 0; i < count; ++i) short_numbers[i] = Slot(shorts[i]).frame_num;
    for (int i = 0; i < kAvcMaxRefs; ++i) {
      if (refs_.long_refs[i] < 0) continue;
      // The number is the index in long_refs, gaps included, because commands name long-term
      // pictures by it.
      long_numbers[long_count] = i;
      longs[long_count++] = refs_.long_refs[i];
    }
    // Short-term and long-term pictures go in by separate calls, so among fields the alternation
    // starts anew with the current parity at the first long-term one.
    const auto add = frame_ ? &ListBuilder::AddFrames : &ListBuilder::AddFields;
    (this->*add)(shorts, short_numbers, count, list);
    (this->*add)(longs, long_numbers, long_count, list);
  }

  void AddFrames(const int8_t* pictures, const int32_t* numbers, int count, List* list) const {
    for (int i = 0; i < count; ++i) {
      const AVCDEC_REF_SLOT& slot = Slot(pictures[i]);
      // A frame slice takes only frames with both fields still marked.
      if (slot.parity == kAvcFrame) list->Add({pictures[i], kAvcFrame, slot.long_term, numbers[i]});
    }
  }

  // Fields alternate in parity, beginning with the current one, each taken from the next frame that has it.
  void AddFields(const int8_t* pictures, const int32_t* numbers, int count, List* list) const {
    // If A and B have both fields and C only the current parity, the order is A current, A other,
    // B current, B other, C current.
    int next[2] = {0, 0};  // for the current and the other parity
    const uint8_t parities[2] = {header_.structure, static_cast<uint8_t>(kAvcFrame - header_.structure)};
    const auto find = [&](int which) {
      while (next[which] < count && !(Slot(pictures[next[which]]).parity & parities[which])) ++next[which];
      return next[which] < count;
    };
    for (int which = 0; find(0) || find(1); which ^= 1) {
      // The loop flips the parity after each entry, so once one has run out this flips it back
      // each time. The loop condition guarantees that the other still has a field.
      if (!find(which)) which ^= 1;  // one parity has run out: the other goes on alone
      const int at = next[which]++;
      list->Add(
          {pictures[at], parities[which], Slot(pictures[at]).long_term, FieldNumber(numbers[at], parities[which])});
    }
  }

  bool FindShort(int32_t pic_num, Item* item) const {
    uint8_t parity;
    const int32_t frame_num = AVCDEC_pic_num_extract(pic_num, header_.structure, &parity);
    for (int i = refs_.num_short - 1; i >= 0; --i) {
      const AVCDEC_REF_SLOT& slot = Slot(refs_.short_refs[i]);
      // All the parity bits asked for must be marked, so a frame slice does not find a frame with
      // one field left. frame_num is compared in the same form that Fill puts into its entries.
      if (slot.frame_num != frame_num || (slot.parity & parity) != parity) continue;
      *item = {refs_.short_refs[i], parity, 0, pic_num};
      return true;
    }
    return false;
  }

  bool FindLong(uint32_t pic_num, Item* item) const {
    // Tested while still unsigned, so that a huge value cannot become a negative index. In a frame
    // slice the number is itself the index and may still pass the end of long_refs, which the test
    // of index catches.
    if (pic_num >= 2 * kAvcMaxRefs) return false;
    uint8_t parity;
    const int32_t index = AVCDEC_pic_num_extract(static_cast<int32_t>(pic_num), header_.structure, &parity);
    if (index >= kAvcMaxRefs || refs_.long_refs[index] < 0) return false;
    if ((Slot(refs_.long_refs[index]).parity & parity) != parity) return false;
    *item = {refs_.long_refs[index], parity, 1, static_cast<int32_t>(pic_num)};
    return true;
  }

  const AVCDEC_REFS& refs_;
  const AVCDEC_SLICE_HEADER& header_;
  const int32_t cur_poc_;
  const bool frame_;
  const bool may_lack_;
};

// Samples and motion data come from the picture that is really read, while poc and ref_id come
// from the slot of the listed one. A made-up frame thus keeps its own position even when the
// current picture's memory stands in for it.
AVCDEC_REF_ENTRY make_entry(const AVCDEC_CONTEXT* ctx, const AVCDEC_REFS& refs, const Item& item, uint8_t structure) {
  AVCDEC_PICTURE* pictures = ctx->handle->pictures;
  // Where the references have run out the picture refers to itself, and to nobody's progress.
  const bool missing = item.picture < 0;
  const int index = missing ? ctx->frame->picture : item.picture;
  const uint8_t parity = missing ? structure : item.parity;
  // So it does for a made-up frame in memory that no picture has used yet.
  const bool own = missing || !pictures[index].cleared;
  AVCDEC_PICTURE& picture = pictures[own ? ctx->frame->picture : index];
  const AVCDEC_REF_SLOT& slot = refs.slots[index];

  AVCDEC_REF_ENTRY entry;
  // Counted from the field being decoded: zero for the same parity, whole lines of the padded
  // width for the other.
  const ptrdiff_t shift = (parity - structure) * ptrdiff_t{ctx->width + 2 * kAvcSideBorder};
  entry.luma = picture.luma + shift;
  entry.chroma = picture.chroma + shift;
  // The element at pic_count lies behind those that AVCDEC_get_refpic hands out.
  entry.picture = own ? &pictures[ctx->handle->pic_count] : &picture;
  entry.col_ref = picture.col_ref;
  entry.col_part = picture.col_part;
  entry.col_mv = picture.col_mv;
  entry.poc = parity == kAvcFrame ? slot.poc : parity == kAvcTopField ? slot.top_poc : slot.bottom_poc;
  entry.pic_num = missing ? -1 : item.pic_num;
  // Picture 3 gives 13 as a frame or top field and 14 as a bottom field. The result starts at 1,
  // and picture indices up to 63 fit the byte.
  entry.ref_id = static_cast<uint8_t>(4 * index + (parity == kAvcBottomField) + 1);
  entry.parity = parity;
  entry.long_term = item.long_term;
  entry.wait_field = parity == kAvcBottomField;
  return entry;
}

// Takes 64 bits because the distance between two 32-bit positions may not fit in 32.
int clip(int64_t value, int low, int high) {
  return static_cast<int>(std::clamp<int64_t>(value, low, high));
}

// DistScaleFactor; kNoScale when the references lie at the same place.
int32_t distance_scale(int32_t cur_poc, int32_t poc0, int32_t poc1) {
  const int td = clip(int64_t{poc1} - poc0, -128, 127);
  if (td == 0) return kNoScale;
  const int tb = clip(int64_t{cur_poc} - poc0, -128, 127);
  // For references at 0 and 8 and the current picture at 2, td is 8, tb is 2 and tx is 2048; the
  // result is 4128 >> 6 = 64, a quarter of 256.
  const int tx = (16384 + std::abs(td / 2)) / td;
  return clip((tb * tx + 32) >> 6, -1024, 1023);
}

void set_up_temporal_direct(AVCDEC_CONTEXT* ctx) {
  std::fill(std::begin(ctx->col_l0_map), std::end(ctx->col_l0_map), uint8_t{0});
  // Runs downwards so that, for a picture listed more than once, the lowest index is written last
  // and wins. Ids that no entry carries stay mapped to 0.
  for (int i = ctx->num_ref_idx[0] - 1; i >= 0; --i) {
    const AVCDEC_REF_ENTRY& entry = ctx->ref_lists[0][i];
    ctx->dist_scale[i] = distance_scale(ctx->frame->cur_poc, entry.poc, ctx->ref_lists[1][0].poc);
    ctx->col_l0_map[entry.ref_id] = static_cast<uint8_t>(i);
  }
}

void set_implicit_weights(AVCDEC_CONTEXT* ctx) {
  AVCDEC_WEIGHTS& weights = ctx->weights;
  // A weight of 32 is one at a shift of 5, so prediction from a single list stays unweighted.
  weights.luma_log2_wd = weights.chroma_log2_wd = 5;
  for (int list = 0; list < 2; ++list) {
    for (int i = 0; i < ctx->num_ref_idx[list]; ++i) {
      std::fill_n(weights.weight[list][i], 3, int16_t{32});
      std::fill_n(weights.offset[list][i], 3, int16_t{0});
    }
  }
  for (int i = 0; i < ctx->num_ref_idx[0]; ++i) {
    for (int j = 0; j < ctx->num_ref_idx[1]; ++j) {
      const AVCDEC_REF_ENTRY& entry0 = ctx->ref_lists[0][i];
      const AVCDEC_REF_ENTRY& entry1 = ctx->ref_lists[1][j];
      const int32_t scale = distance_scale(ctx->frame->cur_poc, entry0.poc, entry1.poc);
      int w1 = scale >> 2;
      // The two weights of a pair add up to 64: a scale of 64 gives w1 = 16 and w0 = 48, in favour
      // of the nearer picture. Long-term references, equal positions and a w1 out of range get
      // equal halves.
      if (scale == kNoScale || entry0.long_term || entry1.long_term || w1 < -64 || w1 > 128) w1 = 32;
      std::fill_n(weights.bi_weight[0][i][j], 3, static_cast<int16_t>(64 - w1));
      std::fill_n(weights.bi_weight[1][i][j], 3, static_cast<int16_t>(w1));
    }
  }
}

// Spreads each entry's own weights over the pairs it can form, so that bi_weight has the same
// layout as with implicit weights.
void pair_explicit_weights(AVCDEC_CONTEXT* ctx) {
  AVCDEC_WEIGHTS& weights = ctx->weights;
  for (int i = 0; i < ctx->num_ref_idx[0]; ++i) {
    for (int j = 0; j < ctx->num_ref_idx[1]; ++j) {
      std::copy_n(weights.weight[0][i], 3, weights.bi_weight[0][i][j]);
      std::copy_n(weights.weight[1][j], 3, weights.bi_weight[1][i][j]);
    }
  }
}

}  // namespace

bool AVCDEC_build_ref_lists(AVCDEC_CONTEXT* ctx, const AVCDEC_SLICE_HEADER& header) {
  if (header.slice_type == kAvcI) return true;
  const AVCDEC_REFS& refs = ctx->frame->refs;
  const ListBuilder builder(*ctx->frame, header);
  List lists[2];
  if (!builder.Initial(lists)) return false;
  for (int which = 0; which < 2; ++which) {
    const int count = header.num_ref_idx[which];
    // Item has no default values, so places beyond the initial entries are undefined until this
    // fill, and Modify reads up to count.
    for (int i = lists[which].count; i < count; ++i) lists[which].items[i] = kNothing;
    if (!builder.Modify(which, &lists[which])) return false;
    for (int i = 0; i < count; ++i)
      ctx->ref_lists[which][i] = make_entry(ctx, refs, lists[which].items[i], header.structure);
  }
  if (header.slice_type == kAvcB) {
    if (!header.direct_spatial) set_up_temporal_direct(ctx);
    if (header.pps->weighted_bipred_idc == 1) pair_explicit_weights(ctx);
    if (header.pps->weighted_bipred_idc == 2) set_implicit_weights(ctx);
  }
  return true;
}
