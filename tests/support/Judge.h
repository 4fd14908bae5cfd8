#pragma once

#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>

// For the programs that run ffmpeg beside our decoders. Their targets link judge.

using Pipe = std::unique_ptr<FILE, int (*)(FILE*)>;

// The command finds the path in $RECORDING, so that no name needs quoting.
inline Pipe RunOn(const std::string& command, const std::string& path) {
  setenv("RECORDING", path.c_str(), 1);
  Pipe pipe(popen(command.c_str(), "r"), pclose);
  if (!pipe) throw std::runtime_error("can't run " + command);
  return pipe;
}

// See judge_options.sh. Nothing where ffmpeg is no judge.
inline std::optional<std::string> JudgeOptions(const std::string& path, const std::string& purpose = "") {
  char line[256];
  if (!std::fgets(line, sizeof line, RunOn("'" JUDGE_OPTIONS "' \"$RECORDING\" " + purpose, path).get())) return {};
  const std::string options = line;
  return options.substr(0, options.find('\n'));
}
