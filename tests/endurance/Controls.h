#pragma once

#include "tests/endurance/Material.h"

// One of the things that a user does with a player. None of them closes it or takes a callback away.
void UseAControl(int port, Random& random);
// Settings that come between opening and playing.
void ChooseOptions(int port, Random& random);

// Every callback touches the end of what it is given, and then calls this.
inline void (*g_on_callback)(int port) = [](int) {};
// That of the index comes before opening, the others after it.
void RegisterIndexCallback(int port);
void RegisterDecodeCallback(int port);
void RegisterSomeCallbacks(int port, Random& random);

// Prints how often each control was obeyed and each callback came. False when one that should never did: then the
// run has not shown what it is meant to.
bool ReportReach();
// Counts a picture that is as its judge has it. The callbacks above do that themselves.
void Recognise(const void* picture, size_t size);
// Prints those counts by codec, with those of child processes. False when one gave none.
bool ReportCodecs();
