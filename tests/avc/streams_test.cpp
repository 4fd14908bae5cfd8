// Whole streams through the decoder, judged by the hashes that another decoder gave.
#include "tests/avc/avc_player.h"
