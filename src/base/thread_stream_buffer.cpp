/*
 * Text gathers in `line` until a line end arrives; then all up to the last line end goes out in
 * one locked write, and the destructor writes an unfinished rest.
 */
#include "base/thread_stream_buffer.h"

#include <mutex>

#include "base/debug_output.h"

ThreadStreamBuffer::~ThreadStreamBuffer() {
  if (!line.empty()) WriteLines(line.size());
}

ThreadStreamBuffer::int_type ThreadStreamBuffer::overflow(int_type c) {
  if (traits_type::eq_int_type(c, traits_type::eof())) return traits_type::not_eof(c);
  char character = traits_type::to_char_type(c);
  xsputn(&character, 1);
  return c;
}

std::streamsize ThreadStreamBuffer::xsputn(const char* s, std::streamsize n) {
  std::string_view added(s, n);
  size_t lineEnd = added.rfind('\n');
  size_t before = line.size();
  line += added;
  // With "ab" held and "c\nd" added, before is 2 and lineEnd 1: four bytes go out and "d" stays.
  if (lineEnd != added.npos) WriteLines(before + lineEnd + 1);
  return n;
}

void ThreadStreamBuffer::WriteLines(size_t n) {
  // One mutex for all buffers, since several of them may write to the same target.
  static std::mutex outputMutex;
  if (!outputSwitches.carriesAnswer) {
    std::lock_guard lock(outputMutex);
    target.write(line.data(), static_cast<std::streamsize>(n)).flush();
  }
  line.erase(0, n);
}
