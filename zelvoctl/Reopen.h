#pragma once

#include "zelvoctl/PortCall.h"

// A camera that changes its coding sends a new media header, which applications push like any data.
bool IsMediaHeader(const uint8_t* buffer, uint32_t length);

// Opens the stream again with the new header, and keeps what the application had set up: window, draw
// function, key, buffer size, open mode, sound and speed.
int ReopenStream(PortCall& call, const uint8_t* header);
