/*
 * Constant tables that turn the bits of MPEG-2 video into numbers. Most of them pair a code,
 * written out as text with blanks that merely group the digits, with the value it stands for;
 * vlc::Table takes such an array as a template argument and builds the look-up from it. A
 * macroblock is read in the order of the tables: address increment, type, motion vectors, coded
 * block pattern, DC sizes, then runs and levels. The flags of the type decide which of the later
 * tables are needed at all. Signs of motion codes and coefficients aren't part of the codes, so
 * whoever reads them must take the sign bit separately.
 */
#pragma once

#include <cstdint>

#include "codecs/support/scans.h"
#include "codecs/support/vlc.h"

// The tables of ISO/IEC 13818-2, by their numbers there.

inline constexpr const scans::Scan& MP2DEC_ZIGZAG = scans::kZigzag;
// A reference like the one above, so it names the shared scan itself and makes no second copy; a
// change to the shared table shows here too.
inline constexpr const scans::Scan& MP2DEC_ALTERNATE_SCAN = scans::kAlternateVertical;

// clang-format off
// In raster order.
inline constexpr uint8_t MP2DEC_DEFAULT_INTRA_Q_M[64] = {
     8, 16, 19, 22, 26, 27, 29, 34,
    16, 16, 22, 24, 27, 29, 34, 37,
    19, 22, 26, 27, 29, 34, 34, 38,
    22, 22, 26, 27, 29, 34, 37, 40,
    22, 26, 27, 29, 32, 35, 40, 48,
    26, 27, 29, 32, 35, 40, 48, 58,
    26, 27, 29, 34, 38, 46, 56, 69,
    27, 29, 35, 38, 46, 56, 69, 83,
};

// Indexed directly by the five-bit scale code. The steps widen as the scale grows: by 1 up to 8,
// by 2 up to 24, by 4 up to 56 and by 8 up to 112. Code 17 thus gives 28, where the linear scale
// of twice the code would give 34. The standard forbids code 0; its entry keeps the others at
// their own index.
inline constexpr uint8_t MP2DEC_Non_Linear_Q_scale[32] = {
     0,  1,  2,  3,  4,  5,  6,  7,
     8, 10, 12, 14, 16, 18, 20, 22,
    24, 28, 32, 36, 40, 44, 48, 52,
    56, 64, 72, 80, 88, 96, 104, 112,
};

namespace mpeg2 {

// B-1
inline constexpr int kAddressEscape = -33;
// Stuffing moves the address by nothing. Real increments start at 1, so 0 can't be mistaken for
// one, and the reader simply goes on to the next code.
inline constexpr int kAddressStuffing = 0;
// Codes have up to 11 bits, which a look-up must cover. Increments above 33 are sent as one or
// more escapes of 33 each and then a plain code: 40 is 0000 0001 000 followed by 0001 0, which is
// 33 + 7. The escape's value is negative, so a test for failure by sign alone would take it for a
// bad code.
inline constexpr vlc::Code kAddressIncrements[] = {
    {"1", 1}, {"011", 2}, {"010", 3}, {"0011", 4}, {"0010", 5}, {"0001 1", 6}, {"0001 0", 7}, {"0000 111", 8},
    {"0000 110", 9}, {"0000 1011", 10}, {"0000 1010", 11}, {"0000 1001", 12}, {"0000 1000", 13}, {"0000 0111", 14},
    {"0000 0110", 15}, {"0000 0101 11", 16}, {"0000 0101 10", 17}, {"0000 0101 01", 18}, {"0000 0101 00", 19},
    {"0000 0100 11", 20}, {"0000 0100 10", 21}, {"0000 0100 011", 22}, {"0000 0100 010", 23}, {"0000 0100 001", 24},
    {"0000 0100 000", 25}, {"0000 0011 111", 26}, {"0000 0011 110", 27}, {"0000 0011 101", 28}, {"0000 0011 100", 29},
    {"0000 0011 011", 30}, {"0000 0011 010", 31}, {"0000 0011 001", 32}, {"0000 0011 000", 33},
    {"0000 0001 000", kAddressEscape}, {"0000 0001 111", kAddressStuffing},
};

// B-2 to B-4
enum MacroblockFlag { kIntra = 1, kPattern = 2, kBackward = 4, kForward = 8, kQuant = 16 };
// The values are sums of flags, so one look-up answers each question about the macroblock: 01
// gives 16 + 1 = 17, intra with a new quantiser scale. Both entries carry kIntra, as an I-picture
// has nothing to predict from. 00 is no code.
inline constexpr vlc::Code kITypes[] = {
    {"1", kIntra}, {"01", kQuant | kIntra},
};
// kPattern without kForward isn't intra: the macroblock is predicted with a zero vector that takes
// no bits, and its coefficients are added. kForward without kPattern is the reverse, a vector with
// no coefficients. The longest codes have 6 bits, and six zeros match nothing.
inline constexpr vlc::Code MP2DEC_PMB[] = {
    {"1", kForward | kPattern}, {"01", kPattern}, {"001", kForward}, {"0001 1", kIntra},
    {"0001 0", kQuant | kForward | kPattern}, {"0000 1", kQuant | kPattern}, {"0000 01", kQuant | kIntra},
};
// Each entry that isn't intra names at least one direction, and with both flags set the two
// predictions are averaged. In the first six codes the last bit is kPattern: 010 is backward alone
// (4), 011 backward with coefficients (6). That pattern ends with the longer codes, so the table
// must be used for them.
inline constexpr vlc::Code MP2DEC_BMB[] = {
    {"10", kForward | kBackward}, {"11", kForward | kBackward | kPattern}, {"010", kBackward},
    {"011", kBackward | kPattern}, {"0010", kForward}, {"0011", kForward | kPattern}, {"0001 1", kIntra},
    {"0001 0", kQuant | kForward | kBackward | kPattern}, {"0000 11", kQuant | kForward | kPattern},
    {"0000 10", kQuant | kBackward | kPattern}, {"0000 01", kQuant | kIntra},
};

// B-9. Nine zeros are no code, and read as nothing coded.
inline constexpr vlc::Code MP2DEC_CBP[] = {
    {"0000 0000 1", 0}, {"0101 1", 1}, {"0100 1", 2}, {"0011 01", 3}, {"1101", 4}, {"0010 111", 5}, {"0010 011", 6},
    {"0001 1111", 7}, {"1100", 8}, {"0010 110", 9}, {"0010 010", 10}, {"0001 1110", 11}, {"1001 1", 12},
    {"0001 1011", 13}, {"0001 0111", 14}, {"0001 0011", 15}, {"1011", 16}, {"0010 101", 17}, {"0010 001", 18},
    {"0001 1101", 19}, {"1000 1", 20}, {"0001 1001", 21}, {"0001 0101", 22}, {"0001 0001", 23}, {"0011 11", 24},
    {"0000 1111", 25}, {"0000 1101", 26}, {"0000 0001 1", 27}, {"0111 1", 28}, {"0000 1011", 29}, {"0000 0111", 30},
    {"0000 0011 1", 31}, {"1010", 32}, {"0010 100", 33}, {"0010 000", 34}, {"0001 1100", 35}, {"0011 10", 36},
    {"0000 1110", 37}, {"0000 1100", 38}, {"0000 0001 0", 39}, {"1000 0", 40}, {"0001 1000", 41}, {"0001 0100", 42},
    {"0001 0000", 43}, {"0111 0", 44}, {"0000 1010", 45}, {"0000 0110", 46}, {"0000 0011 0", 47}, {"1001 0", 48},
    {"0001 1010", 49}, {"0001 0110", 50}, {"0001 0010", 51}, {"0110 1", 52}, {"0000 1001", 53}, {"0000 0101", 54},
    {"0000 0010 1", 55}, {"0110 0", 56}, {"0000 1000", 57}, {"0000 0100", 58}, {"0000 0010 0", 59}, {"111", 60},
    {"0101 0", 61}, {"0100 0", 62}, {"0011 00", 63}, {"0000 0000 0", 0},
};

// B-10, without the sign that follows all but the first
inline constexpr vlc::Code kMotionCodes[] = {
    {"1", 0}, {"01", 1}, {"001", 2}, {"0001", 3}, {"0000 11", 4}, {"0000 101", 5}, {"0000 100", 6}, {"0000 011", 7},
    {"0000 0101 1", 8}, {"0000 0101 0", 9}, {"0000 0100 1", 10}, {"0000 0100 01", 11}, {"0000 0100 00", 12},
    {"0000 0011 11", 13}, {"0000 0011 10", 14}, {"0000 0011 01", 15}, {"0000 0011 00", 16},
};

// B-11
inline constexpr vlc::Code kDualPrimeOffsets[] = {
    {"0", 0}, {"10", 1}, {"11", -1},
};

// B-12 and B-13
inline constexpr vlc::Code MP2DEC_DC_LUM[] = {
    {"100", 0}, {"00", 1}, {"01", 2}, {"101", 3}, {"110", 4}, {"1110", 5}, {"1111 0", 6}, {"1111 10", 7},
    {"1111 110", 8}, {"1111 1110", 9}, {"1111 1111 0", 10}, {"1111 1111 1", 11},
};
// The value is the number of bits that follow for the difference; with 0 none follow and the
// difference is 0. A first bit of 0 there marks a negative one: for size 3 the bits 010 mean 2 + 1
// - 8 = -5. The codes go up to 10 bits, one more than for luma, and together they cover each
// possible pattern of bits, so a look-up here always finds one.
inline constexpr vlc::Code kChromaDcSizes[] = {
    {"00", 0}, {"01", 1}, {"10", 2}, {"110", 3}, {"1110", 4}, {"1111 0", 5}, {"1111 10", 6}, {"1111 110", 7},
    {"1111 1110", 8}, {"1111 1111 0", 9}, {"1111 1111 10", 10}, {"1111 1111 11", 11},
};

// B-14 and B-15, without the sign that follows each run and level. The upper byte of a value is how far the code moves
// on in the scan, so that one comparison finds all that isn't a coefficient; the lowest bit is left for the sign.
constexpr int run_level(int run, int level) { return (run + 1) << 8 | level << 1; }
// A step of 65, while a block has 64 places. Even counted from -1, just before the first
// coefficient, it lands on 64 and so behind the last place, 63. The runs in the tables end at 31,
// a step of 32, so no coefficient has this value.
inline constexpr int kEndOfBlock = run_level(64, 0);
// A step of 66, which leaves the block as the end does but differs in value, so that the two can
// be told apart once the comparison has caught them. In MPEG-2 a run of 6 bits and a signed level
// of 12 bits follow the code.
inline constexpr int kEscape = run_level(65, 0);
// The part of B-14 for which B-15 has other codes; it is complete only with kCoefficientsOfBoth.
// 0010 0110 gives run 0 and level 5, stored as 1 << 8 | 10 = 266. In a non-intra block B-14
// shortens run 0, level 1 to a single 1 for the first coefficient, because a block can't start
// with its end. That form isn't here, so the reader has to deal with it before the look-up, or 10
// would end the block.
inline constexpr vlc::Code kCoefficientsZero[] = {
    {"10", kEndOfBlock}, {"11", run_level(0, 1)}, {"0100", run_level(0, 2)}, {"0010 1", run_level(0, 3)},
    {"0000 110", run_level(0, 4)}, {"0010 0110", run_level(0, 5)}, {"0010 0001", run_level(0, 6)},
    {"0000 0010 10", run_level(0, 7)}, {"0000 0001 1101", run_level(0, 8)}, {"0000 0001 1000", run_level(0, 9)},
    {"0000 0001 0011", run_level(0, 10)}, {"0000 0001 0000", run_level(0, 11)}, {"0000 0000 1101 0", run_level(0, 12)},
    {"0000 0000 1100 1", run_level(0, 13)}, {"0000 0000 1100 0", run_level(0, 14)},
    {"0000 0000 1011 1", run_level(0, 15)}, {"011", run_level(1, 1)}, {"0001 10", run_level(1, 2)},
    {"0010 0101", run_level(1, 3)}, {"0000 0011 00", run_level(1, 4)}, {"0000 0001 1011", run_level(1, 5)},
    {"0101", run_level(2, 1)}, {"0000 100", run_level(2, 2)}, {"0000 0010 11", run_level(2, 3)},
    {"0000 0001 0100", run_level(2, 4)}, {"0010 0100", run_level(3, 2)}, {"0011 0", run_level(4, 1)},
    {"0000 0011 11", run_level(4, 2)}, {"0000 0010 01", run_level(5, 2)}, {"0001 01", run_level(6, 1)},
    {"0001 00", run_level(7, 1)}, {"0000 111", run_level(8, 1)}, {"0000 101", run_level(9, 1)},
    {"0010 0111", run_level(10, 1)}, {"0010 0011", run_level(11, 1)}, {"0010 0010", run_level(12, 1)},
    {"0010 0000", run_level(13, 1)}, {"0000 0011 10", run_level(14, 1)}, {"0000 0011 01", run_level(15, 1)},
    {"0000 0010 00", run_level(16, 1)},
};
// The same runs and levels as in kCoefficientsZero, under the codes of B-15, which intra blocks
// use when the picture asks for it. The wrong choice of table often goes unnoticed at first, as
// the same bits are valid in both: 10 is the end of the block there and run 0, level 1 here, and
// 0010 0111 is run 10, level 1 there and run 1, level 4 here.
inline constexpr vlc::Code kCoefficientsOne[] = {
    {"0110", kEndOfBlock}, {"10", run_level(0, 1)}, {"110", run_level(0, 2)}, {"0111", run_level(0, 3)},
    {"1110 0", run_level(0, 4)}, {"1110 1", run_level(0, 5)}, {"0001 01", run_level(0, 6)},
    {"0001 00", run_level(0, 7)}, {"1111 011", run_level(0, 8)}, {"1111 100", run_level(0, 9)},
    {"0010 0011", run_level(0, 10)}, {"0010 0010", run_level(0, 11)}, {"1111 1010", run_level(0, 12)},
    {"1111 1011", run_level(0, 13)}, {"1111 1110", run_level(0, 14)}, {"1111 1111", run_level(0, 15)},
    {"010", run_level(1, 1)}, {"0011 0", run_level(1, 2)}, {"1111 001", run_level(1, 3)},
    {"0010 0111", run_level(1, 4)}, {"0010 0000", run_level(1, 5)}, {"0010 1", run_level(2, 1)},
    {"0000 111", run_level(2, 2)}, {"1111 1100", run_level(2, 3)}, {"0000 0011 00", run_level(2, 4)},
    {"0010 0110", run_level(3, 2)}, {"0001 10", run_level(4, 1)}, {"1111 1101", run_level(4, 2)},
    {"0000 0010 0", run_level(5, 2)}, {"0000 110", run_level(6, 1)}, {"0000 100", run_level(7, 1)},
    {"0000 101", run_level(8, 1)}, {"1111 000", run_level(9, 1)}, {"1111 010", run_level(10, 1)},
    {"0010 0001", run_level(11, 1)}, {"0010 0101", run_level(12, 1)}, {"0010 0100", run_level(13, 1)},
    {"0000 0010 1", run_level(14, 1)}, {"0000 0011 1", run_level(15, 1)}, {"0000 0011 01", run_level(16, 1)},
};
// Joined to either table above, so a code here must not be the start of one in them, nor the other
// way round. Codes reach 16 bits, and none begins with more than eleven zeros, so the long row of
// zeros in front of a start code matches nothing. The largest run is 31, stored with level 1 as 32
// << 8 | 2 = 8194, and the largest level is 40; what lies beyond goes through the escape.
inline constexpr vlc::Code kCoefficientsOfBoth[] = {
    {"0000 01", kEscape}, {"0000 0000 0111 11", run_level(0, 16)}, {"0000 0000 0111 10", run_level(0, 17)},
    {"0000 0000 0111 01", run_level(0, 18)}, {"0000 0000 0111 00", run_level(0, 19)},
    {"0000 0000 0110 11", run_level(0, 20)}, {"0000 0000 0110 10", run_level(0, 21)},
    {"0000 0000 0110 01", run_level(0, 22)}, {"0000 0000 0110 00", run_level(0, 23)},
    {"0000 0000 0101 11", run_level(0, 24)}, {"0000 0000 0101 10", run_level(0, 25)},
    {"0000 0000 0101 01", run_level(0, 26)}, {"0000 0000 0101 00", run_level(0, 27)},
    {"0000 0000 0100 11", run_level(0, 28)}, {"0000 0000 0100 10", run_level(0, 29)},
    {"0000 0000 0100 01", run_level(0, 30)}, {"0000 0000 0100 00", run_level(0, 31)},
    {"0000 0000 0011 000", run_level(0, 32)}, {"0000 0000 0010 111", run_level(0, 33)},
    {"0000 0000 0010 110", run_level(0, 34)}, {"0000 0000 0010 101", run_level(0, 35)},
    {"0000 0000 0010 100", run_level(0, 36)}, {"0000 0000 0010 011", run_level(0, 37)},
    {"0000 0000 0010 010", run_level(0, 38)}, {"0000 0000 0010 001", run_level(0, 39)},
    {"0000 0000 0010 000", run_level(0, 40)}, {"0000 0000 1011 0", run_level(1, 6)},
    {"0000 0000 1010 1", run_level(1, 7)}, {"0000 0000 0011 111", run_level(1, 8)},
    {"0000 0000 0011 110", run_level(1, 9)}, {"0000 0000 0011 101", run_level(1, 10)},
    {"0000 0000 0011 100", run_level(1, 11)}, {"0000 0000 0011 011", run_level(1, 12)},
    {"0000 0000 0011 010", run_level(1, 13)}, {"0000 0000 0011 001", run_level(1, 14)},
    {"0000 0000 0001 0011", run_level(1, 15)}, {"0000 0000 0001 0010", run_level(1, 16)},
    {"0000 0000 0001 0001", run_level(1, 17)}, {"0000 0000 0001 0000", run_level(1, 18)},
    {"0000 0000 1010 0", run_level(2, 5)}, {"0011 1", run_level(3, 1)}, {"0000 0001 1100", run_level(3, 3)},
    {"0000 0000 1001 1", run_level(3, 4)}, {"0000 0001 0010", run_level(4, 3)}, {"0001 11", run_level(5, 1)},
    {"0000 0000 1001 0", run_level(5, 3)}, {"0000 0001 1110", run_level(6, 2)},
    {"0000 0000 0001 0100", run_level(6, 3)}, {"0000 0001 0101", run_level(7, 2)}, {"0000 0001 0001", run_level(8, 2)},
    {"0000 0000 1000 1", run_level(9, 2)}, {"0000 0000 1000 0", run_level(10, 2)},
    {"0000 0000 0001 1010", run_level(11, 2)}, {"0000 0000 0001 1001", run_level(12, 2)},
    {"0000 0000 0001 1000", run_level(13, 2)}, {"0000 0000 0001 0111", run_level(14, 2)},
    {"0000 0000 0001 0110", run_level(15, 2)}, {"0000 0000 0001 0101", run_level(16, 2)},
    {"0000 0001 1111", run_level(17, 1)}, {"0000 0001 1010", run_level(18, 1)}, {"0000 0001 1001", run_level(19, 1)},
    {"0000 0001 0111", run_level(20, 1)}, {"0000 0001 0110", run_level(21, 1)}, {"0000 0000 1111 1", run_level(22, 1)},
    {"0000 0000 1111 0", run_level(23, 1)}, {"0000 0000 1110 1", run_level(24, 1)},
    {"0000 0000 1110 0", run_level(25, 1)}, {"0000 0000 1101 1", run_level(26, 1)},
    {"0000 0000 0001 1111", run_level(27, 1)}, {"0000 0000 0001 1110", run_level(28, 1)},
    {"0000 0000 0001 1101", run_level(29, 1)}, {"0000 0000 0001 1100", run_level(30, 1)},
    {"0000 0000 0001 1011", run_level(31, 1)},
};
// clang-format on

}  // namespace mpeg2
