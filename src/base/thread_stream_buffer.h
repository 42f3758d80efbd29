#pragma once

#include <ostream>
#include <streambuf>
#include <string>

// Collects the output of one thread and writes it line by line, so that lines of different threads never mix.
// In CGI mode nothing is written: standard output carries the response.
class ThreadStreamBuffer : public std::streambuf {
 public:
  // With debugOnly, lines are written only while the debug switch is on.
  ThreadStreamBuffer(std::ostream& target, bool debugOnly) : target(target), debugOnly(debugOnly) {}
  ~ThreadStreamBuffer() override;

 protected:
  int_type overflow(int_type c) override;
  std::streamsize xsputn(const char* s, std::streamsize n) override;

 private:
  void WriteLines(size_t n);

  std::ostream& target;
  bool debugOnly;
  std::string line;  // begun but not yet ended
};
