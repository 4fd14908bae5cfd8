#pragma once

#include <cstdint>

#include "common/RtpSession.h"

// Reads what the player needs of a session text: media lines, codec parameters, and three attributes of the
// maker's cameras. It never fails; what it doesn't understand leaves no trace. The text ends with a zero, and
// no line is begun behind length. The record has to be zeroed.
void sdp_parse(const char* text, int length, _RTP_SESSION_IF_* session);

// For a text that came from outside and ends where it ends: false when its length is unreasonable.
bool ParseSessionText(const void* text, uint32_t length, _RTP_SESSION_IF_* session);
