#pragma once

#include <ostream>
#include <streambuf>
#include <string>

// Collects the output of one thread and writes it line by line, so that lines of different threads never mix.
// In CGI mode nothing is written: standard output carries the response.
class ThreadStreamBuffer : public std::streambuf {
 public:
  explicit ThreadStreamBuffer(std::ostream& target) : target(target) {}
  ~ThreadStreamBuffer() override;

 protected:
  int_type overflow(int_type c) override;
  std::streamsize xsputn(const char* s, std::streamsize n) override;

 private:
  void WriteLines(size_t n);

  std::ostream& target;
  std::string line;  // begun but not yet ended
};

// A stream that owns its buffer.
class ConsoleStream : public std::ostream {
 public:
  explicit ConsoleStream(std::ostream& target) : std::ostream(nullptr), buffer(target) { rdbuf(&buffer); }

 private:
  ThreadStreamBuffer buffer;
};
