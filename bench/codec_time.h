#pragma once

#include <time.h>

double Seconds(clockid_t clock);

// The processor time that all threads have spent in calls of the H.264 decoder, without the player's work in its
// callback. Threads of the decoder's own, which it has above 1080p and from 55 pictures a second on, are not counted.
double CodecSeconds();
