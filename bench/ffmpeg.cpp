/*
 * Finds how long ffmpeg needs to decode a file by running it twice, in full and for no frames, and
 * subtracting the second from the first. Each run is the difference of two readings, of the
 * monotonic clock and of the processor time of ended child processes. A run that fails leaves no
 * result.
 */
#include "bench/ffmpeg.h"

#include <sys/resource.h>

#include <cstdlib>

#include "bench/seconds.h"
#include "tests/support/Judge.h"

namespace {

Took Now() {
  rusage usage;
  getrusage(RUSAGE_CHILDREN, &usage);
  const auto seconds = [](timeval t) { return static_cast<double>(t.tv_sec) + static_cast<double>(t.tv_usec) / 1e6; };
  return {Seconds(CLOCK_MONOTONIC), seconds(usage.ru_utime) + seconds(usage.ru_stime)};
}

std::optional<Took> Time(const std::string& command, const std::string& path) {
  const Took start = Now();
  // The system adds a child's processor time only once it has been waited for, which pclose does,
  // so the second reading must follow it.
  if (pclose(RunOn(command, path).release()) != 0) return std::nullopt;
  const Took end = Now();
  return Took{end.clock - start.clock, end.processor - start.processor};
}

}  // namespace

std::optional<Took> TimeFfmpeg(const std::string& path, unsigned threads) {
  const std::optional<std::string> options = JudgeOptions(path, "speed");
  if (!options) return std::nullopt;
  const std::string command = "ffmpeg -v quiet -nostdin -y -threads " + std::to_string(threads) + " " + *options +
                              " -i \"$RECORDING\" -an -fps_mode passthrough -threads 1 -f rawvideo ";
  const auto whole = Time(command + "/dev/null", path);
  const auto start_up = Time(command + "-frames:v 0 /dev/null", path);
  if (!whole || !start_up || whole->processor <= start_up->processor || whole->clock <= start_up->clock)
    return std::nullopt;
  return Took{whole->clock - start_up->clock, whole->processor - start_up->processor};
}
