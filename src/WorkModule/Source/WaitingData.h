#pragma once

#include <cstdint>
#include <span>

// Whether unread bytes count as waiting: they begin with a unit (group, packet) that is all there, or with
// something that only the splitter can judge. It decides what the application is told, not what is played.
bool IsDataWaiting(uint32_t system_format, std::span<const uint8_t> data);
