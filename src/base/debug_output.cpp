/*
 * Decides which debug categories speak, where their lines go and what stands before them.
 * SetDebugCategories turns option letters into a bit mask, which GetDebugStream consults; a null
 * stream tells callers to write nothing. Each thread has its own stream objects for standard
 * output and errors. LogToMessagesFile is independent of the categories and appends to a file of
 * its own.
 */
#include "base/debug_output.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <ctime>
#include <iostream>
#include <thread>

#include "base/errors.h"
#include "base/thread_stream_buffer.h"

namespace {

// In the order in which child processes get them. Those without a category here say nothing.
constexpr std::string_view knownLetters = "wbePgfpidDslamnNvtTqQocuU";

std::string LocalTime(const char* format) {
  time_t now = time(nullptr);
  tm parts;
  char text[40];
  strftime(text, sizeof text, format, localtime_r(&now, &parts));
  return text;
}

}  // namespace

void SetDebugCategories(std::string_view letters) {
  // The ordinary output stays on whatever the letters are, even for none.
  uint64_t categories = DebugBit(Debug::Always);
  for (char letter : letters) {
    if (letter == '0') continue;
    if (knownLetters.find(letter) == knownLetters.npos)
      throw Error("$lang_messages.ERROR_UNKNOWN_VERBOSE_OPTION", {std::string(1, letter)});
    categories |= DebugBit(Debug{letter});
  }
  // Stored only after all letters were checked: an unknown one leaves the former categories in
  // force.
  debugCategories = categories;
}

std::string GetDebugLetters() {
  std::string letters;
  for (char letter : knownLetters) {
    if (debugCategories & DebugBit(Debug{letter})) letters += letter;
  }
  return letters;
}

std::ostream& OutputStream() {
  static thread_local ConsoleStream stream(std::cout);
  return stream;
}

std::ostream* GetDebugStream(Debug category) {
  if (!IsDebugOn(category) || outputSwitches.isOfPage) return nullptr;
  // Ordinary output keeps to the standard output even when that carries a table.
  if (category == Debug::Always || !outputSwitches.printsTable) return &OutputStream();
  static thread_local ConsoleStream stream(std::cerr);
  return &stream;
}

void WriteDebugPrefix(std::ostream& out, Debug category) {
  if (IsDebugOn(Debug::Time)) out << "[" << GetCurrentTimeString() << "]: ";
  if (IsDebugOn(Debug::Process)) out << "{pid=" << getpid() << ";ts=" << std::this_thread::get_id() << "}: ";
  out << "[" << static_cast<char>(category) << "]: ";
}

std::string GetCurrentTimeString() {
  return LocalTime("%d/%b/%Y %H:%M:%S");
}

void LogToMessagesFile(std::string_view message) {
  if (outputSwitches.messageLog.empty()) return;
  std::string line = "date_time=";
  line.append(LocalTime("%d/%m/%Y %H:%M:%S")).append(" | pid=").append(std::to_string(getpid()));
  line.append(" | message=").append(message);
  // A message of several lines has to remain one record.
  std::replace(line.begin(), line.end(), '\n', ' ');
  line += '\n';

  // Opened anew for each line, so a file moved away is replaced at the next message.
  int file = open(outputSwitches.messageLog.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0644);
  if (file < 0) return;
  // One write to a file opened for appending: lines of several processes never mix.
  [[maybe_unused]] ssize_t written = write(file, line.data(), line.size());
  close(file);
}
