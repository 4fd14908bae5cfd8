#pragma once

// Processor time that all players have spent in their video decoders, on the threads that call them.
double CodecSeconds();
