/*
 * Makes the random cases for the residual and intra prediction kernels of one bit depth. A case is
 * a name and a function that draws all its input and returns a call of two parts: one runs a given
 * kernel table on that input, the other returns the bytes to compare. As the kernels are picked
 * from the table only when the call runs, the same case serves every table. Both parts share the
 * buffers through shared pointers, which keep them alive after the case function returns.
 */
#pragma once

#include "tests/hevc_kernels/hevc_check.h"

// Residuals and intra prediction.
namespace hevc_check {

// run(kernels, dst, coeffs). What is left of the coefficients counts as written.
template <class Run>
Call residual_call(Random& random, int depth, int size, int last_x, int last_y, Run run) {
  const auto dst = make_plane(random, depth, size, size);
  // Starts as zeros, so everything right of last_x and below last_y stays zero, as the transforms
  // are told.
  const auto coeffs = std::make_shared<std::vector<int16_t>>(size * size);
  // Small values, middling ones, the whole range, or for kind 3 only its two ends: -32768 + 65535
  // * 1 = 32767.
  const int kind = random.in(0, 3), most = kind == 0 ? 40 : kind == 1 ? 900 : INT16_MAX;
  for (int y = 0; y <= last_y; ++y) {
    for (int x = 0; x <= last_x; ++x) {
      (*coeffs)[y * size + x] =
          static_cast<int16_t>(kind == 3 ? INT16_MIN + 65535 * random.in(0, 1) : random.in(-most, most));
    }
  }
  // dc is copied while the call is made, before any kernel can have changed the coefficients.
  return {[=, dc = (*coeffs)[0]](const HevcKernels& k) {
            (*coeffs)[0] = dc;  // the measurement calls again and again
            run(k.dsp, *dst, coeffs->data());
          },
          [=] {
            // The samples include the margin, so a write beside the block shows. Of a coefficient
            // only zero or not zero counts: leaving 5 or 7 is the same, but clearing it is not.
            std::vector<uint8_t> written = dst->bytes;
            for (const int16_t left_over : *coeffs) written.push_back(left_over != 0);
            return written;
          }};
}

inline Cases residual_cases(int depth) {
  using Table = HEVCDEC_dsp_table;
  Cases cases;
  // Fills the whole block. slot is a function that picks the kernel from whichever table the call
  // gets.
  const auto add_whole = [&](const std::string& name, int size, auto slot) {
    cases.push_back({sized(name, size), [=](Random& random) {
                       return residual_call(random, depth, size, size - 1, size - 1,
                                            [=](const Table& table, Plane& dst, int16_t* coeffs) {
                                              slot(table)(dst.at(), coeffs, dst.stride);
                                            });
                     }});
  };
  add_whole("transform_skip", 4, [](const Table& table) { return table.transform_skip; });
  add_whole("idct_4x4_luma", 4, [](const Table& table) { return table.idct_4x4_luma; });
  for (int i = 0; i < 4; ++i) {
    const int size = 4 << i;
    add_whole("transquant_bypass", size, [=](const Table& table) { return table.transquant_bypass[i]; });
    // Extent 0 draws the last column and row separately; the others fix both at extent - 1. A
    // block of 8 gets 0, 1, 4 and 8.
    for (const int extent : {0, 1, 4, 8, 16, 32}) {
      if (extent > size) continue;
      const std::string name = sized("idct", size) + (extent ? sized(", extent", extent) : ", any extent");
      cases.push_back({name, [=](Random& random) {
                         const int last_x = extent ? extent - 1 : random.in(0, size - 1);
                         const int last_y = extent ? extent - 1 : random.in(0, size - 1);
                         return residual_call(random, depth, size, last_x, last_y,
                                              [=](const Table& table, Plane& dst, int16_t* coeffs) {
                                                // The kernel gets the same limits that bounded the
                                                // filling, so it may rely on zeros beyond them.
                                                table.idct[i](dst.at(), coeffs, dst.stride, last_x, last_y);
                                              });
                       }});
    }
  }
  return cases;
}

// As inside a slice, or as at its edges and under constrained intra prediction.
inline HevcNeighbours any_neighbours(Random& random, int size) {
  // Each bit stands for a group of neighbours. Kind 3 sets them at random, about one in four as
  // two draws are combined; kind 2 sets an unbroken run from the lowest bit, which may be empty.
  const int kind = random.in(0, 3);
  const auto groups = [&] {
    if (kind == 3) return static_cast<uint16_t>(random.in(0, 65535) & random.in(0, 65535));
    if (kind == 2) return static_cast<uint16_t>((1 << random.in(0, size / 2)) - 1);
    // All bits, or just the first size / 4: for a block of 16 that is 0xF.
    return static_cast<uint16_t>(random.in(0, 1) ? 0xFFFF : (1 << size / 4) - 1);
  };
  // Braces evaluate from left to right, so the same seed gives the same neighbours.
  return {groups(), groups(), kind < 2 || random.in(0, 1)};
}

// With all its neighbours; at times smooth enough for the strong filter.
inline std::shared_ptr<Plane> make_intra_plane(Random& random, int depth, int size) {
  auto plane = make_plane(random, depth, size, size, Margin{1, 1, size, size});
  if (random.in(0, 2) == 0) {
    // The level may be 1 << depth, one above white, which set() clamps. At 8 bits the noise is at
    // most 8 either way.
    const int level = random.in(0, 1) ? 1 << depth : random.in(0, 1 << depth), noise = random.in(0, 1 << (depth - 5));
    plane->paint(
        2 * size, 2 * size, [&](int, int) { return level + random.in(-noise, noise); }, -1);
  }
  return plane;
}

inline Cases intra_cases(int depth) {
  struct Modes {
    const char* name;
    int first, last;
  };
  Cases cases;
  for (const Modes modes :
       {Modes{"intra planar", 0, 0}, {"intra dc", 1, 1}, {"intra horizontal", 2, 17}, {"intra vertical", 18, 34}}) {
    // The table index i stands for blocks of 4, 8, 16 and 32 samples.
    for (int i = 0; i < 4; ++i) {
      cases.push_back({sized(modes.name, 4 << i), [=](Random& random) {
                         const HevcNeighbours neighbours = any_neighbours(random, 4 << i);
                         const int mode = random.in(modes.first, modes.last);
                         const auto flags = static_cast<unsigned>(random.in(0, 3));
                         const auto dst = make_intra_plane(random, depth, 4 << i);
                         // The compared bytes include the neighbours, so a kernel that changes
                         // them is caught.
                         return call_on(dst, [=](const HevcKernels& k) {
                           k.pred.intra_pred[i](dst->at(), dst->stride, mode, neighbours, flags);
                         });
                       }});
    }
  }
  return cases;
}

}  // namespace hevc_check
