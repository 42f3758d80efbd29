/*
 * Carries a command's errors through a pipe to stderr and keeps their newest bytes, from which
 * GetLastLine takes the last line; PassOn is called while the command runs and Finish after it.
 */
#include "base/command_errors.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "base/errors.h"
#include "base/processes.h"
#include "base/terminal_text.h"

CommandErrors::CommandErrors() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return;
  output = Descriptor(ends[0]);
  input = Descriptor(ends[1]);
  fcntl(output.Get(), F_SETFL, O_NONBLOCK);
  constexpr int mostForUsers = 1 << 20;
  fcntl(output.Get(), F_SETPIPE_SZ, mostForUsers);
}

int CommandErrors::GetDescriptor() const {
  return input.IsOpen() ? input.Get() : STDERR_FILENO;
}

bool CommandErrors::PassOn() {
  char buffer[4096];
  ssize_t n = 0;
  while (output.IsOpen() && (n = read(output.Get(), buffer, sizeof buffer)) > 0) {
    fwrite(buffer, 1, static_cast<size_t>(n), stderr);  // which shows a terminal no commands
    fflush(stderr);
    end.append(buffer, static_cast<size_t>(n));
    end.erase(0, end.size() - std::min(end.size(), sizeof buffer));
  }
  // An empty pipe that still has a writer gives -1, one without writers 0.
  return n < 0;
}

void CommandErrors::Finish() {
  // While this process holds a write end, reading never comes to the end of the pipe.
  input.Close();
  if (!PassOn()) return;
  // With O_NONBLOCK still set, cat would end at the first pause.
  fcntl(output.Get(), F_SETFL, 0);
  try {
    SpawnBackgroundProcess("cat", {}, true, true, output.Get());
  } catch (const Error&) {  // then it ends with its next error
  }
}

std::string CommandErrors::GetLastLine() const {
  std::string text = end.substr(0, end.find_last_not_of(" \r\n") + 1);
  text.erase(0, text.rfind('\n') + 1);
  constexpr std::string_view markOfThisProgram = "#### ";
  return MakePlainLine(text.starts_with(markOfThisProgram) ? text.substr(markOfThisProgram.size()) : text);
}
