#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

// What the lines of a session description (RFC 4566) are made of.
namespace zelvo::sdp {

constexpr std::string_view kBlanks = " \t\r\n";

void SkipBlanks(std::string_view& text);
bool SkipPrefix(std::string_view& text, std::string_view prefix);
// The next word of text, cut to size characters; text goes on at the delimiter.
std::string_view get_word_until_chars(std::string_view& text, size_t size, std::string_view delimiters);
// What isn't a number is 0.
uint32_t Number(std::string_view word, int base = 10);
// Pairs of digits with blanks anywhere, up to the first other character.
std::vector<uint8_t> hex_to_data(std::string_view text);
std::vector<uint8_t> DecodeBase64(std::string_view text);

}  // namespace zelvo::sdp
