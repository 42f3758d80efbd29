#include "base/standard_output.h"

#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <ext/stdio_sync_filebuf.h>
#include <iostream>

#include "base/errors.h"
#include "base/system_facts.h"
#include "base/terminal_text.h"

namespace {

// What stands between a standard stream and its reader.
struct Outlet {
  int descriptor;
  bool isTerminal = isatty(descriptor) == 1;
  TerminalText text{};
  int error = 0;  // of the first write that failed; later ones may succeed
};

bool WriteAll(Outlet& outlet, std::string_view data) {
  while (!data.empty()) {
    const ssize_t n = write(outlet.descriptor, data.data(), data.size());
    if (n < 0 && errno == EINTR) continue;
    if (n < 0) {
      if (outlet.error == 0) outlet.error = errno;
      return false;
    }
    data.remove_prefix(static_cast<size_t>(n));
  }
  return true;
}

ssize_t Write(void* cookie, const char* data, size_t size) {
  auto& outlet = *static_cast<Outlet*>(cookie);
  const std::string_view written(data, size);
  const bool isWritten = WriteAll(outlet, outlet.isTerminal ? outlet.text.Show(written) : written);
  return isWritten ? static_cast<ssize_t>(size) : 0;
}

// The C library writes what is left after all destructors: these stay.
Outlet& output = *new Outlet{STDOUT_FILENO};
Outlet& errors = *new Outlet{STDERR_FILENO};

void Connect(FILE*& file, std::ostream& stream, Outlet& outlet, int buffering) {
  file = fopencookie(&outlet, "w", {.read = nullptr, .write = Write, .seek = nullptr, .close = nullptr});
  setvbuf(file, nullptr, buffering, BUFSIZ);
  stream.rdbuf(new __gnu_cxx::stdio_sync_filebuf<char>(file));
}

}  // namespace

void SetUpStandardStreams() {
  Connect(stdout, std::cout, output, output.isTerminal ? _IOLBF : _IOFBF);
  Connect(stderr, std::cerr, errors, _IOLBF);
}

void FlushStandardOutput() {
  if (fflush(stdout) == 0 && !ferror(stdout)) return;
  const int reason = output.error != 0 ? output.error : errno;
  clearerr(stdout);  // reported once
  if (reason == EPIPE) throw EndOfRun();
  throw PlainError("Can't write to the standard output: " + SystemErrorText(reason));
}
