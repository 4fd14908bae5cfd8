// What the thread sanitizer reports though it can do no harm. Every program of the tests has this in such a build.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return
      // The graphics driver isn't built with it, so it can't see the counters by which the driver's threads agree.
      "race:swrast_dri.so\n"
      "race:libgallium\n"
      // Nor is the client of the sound server, whose thread runs when OpenAL looks for a device.
      "race:libpulse\n"
      // All who draw share this lock. Only the end of the process wants it alone, and waits a limited time.
      "deadlock:DriverUse::DriverUse\n"
      // Ports take the sound from each other in any order. But a port is waited for only while it has the sound, and
      // the one that has it waits for none.
      "deadlock:Zelvo_StopSound\n"
      // A callback of the display holds the render lock and may want the decoder's, one of the decoder the reverse.
      // Both go through the port's mutex, for which a callback waits a short time only; the sanitizer knows no such
      // gates. Rings of locks in which no callback has a part are still reported. One in which a single callback has
      // is a true deadlock and is hidden too: take these two lines out after changing what a callback holds.
      "deadlock:CallApplication\n"
      "deadlock:DecodeBridge\n"
      // The same for the render lock and the doubler's: only calls of the player hold both, and those come one at a
      // time.
      "deadlock:FrameDoubler::Forget\n";
}
