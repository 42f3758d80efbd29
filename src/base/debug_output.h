#pragma once

#include <atomic>
#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>

// What a run tells of its work, by categories. The value of each is its letter in the option -v, which switches it on.
enum class Debug : char {
  Always = '*',  // the ordinary output of the run
  Background = 'b',
  Progress = 'P',
  Greeting = 'g',
  Scripts = 'f',
  Parsing = 'p',
  LogSources = 'l',
  HostNames = 'n',
  UnusedLines = 'v',  // of a log
  Lines = 't',        // to and from other machines
  Connections = 'T',
  Statements = 'q',  // SQL that is parsed, or sent to a database server
  Queries = 'Q',     // how they are answered, and the upkeep of indices
  QueryDumps = 'U',
  Files = 'c',  // those by which processes agree, and commands
  Time = 'o',   // stands before each line
  Process = 'u',
};

constexpr uint64_t DebugBit(Debug category) {
  return uint64_t{1} << (static_cast<unsigned char>(category) & 63);
}

// The categories of the process, and those that a thread keeps to itself for a while: see WithoutDebugLines.
inline constinit std::atomic<uint64_t> debugCategories =
    DebugBit(Debug::Always) | DebugBit(Debug::Progress) | DebugBit(Debug::Greeting) | DebugBit(Debug::Background);
inline constinit thread_local uint64_t silentCategories = 0;

// Cheap enough for inner loops.
inline bool IsDebugOn(Debug category) {
  return debugCategories.load(std::memory_order_relaxed) & ~silentCategories & DebugBit(category);
}

// Switches on the categories of these letters, and off all others. Raises for an unknown letter; "0" is none.
void SetDebugCategories(std::string_view letters);
// The letters of the categories that are on, for a child process that is to be as talkative as this one.
std::string GetDebugLetters();

// Keeps a category silent in this thread for the time of a scope: while texts of its own lines are made.
class WithoutDebugLines {
 public:
  explicit WithoutDebugLines(Debug category) : before(silentCategories) { silentCategories |= DebugBit(category); }
  ~WithoutDebugLines() { silentCategories = before; }
  WithoutDebugLines(const WithoutDebugLines&) = delete;
  WithoutDebugLines& operator=(const WithoutDebugLines&) = delete;

 private:
  const uint64_t before;
};

// Where a process writes. Set at its start, before other threads run.
struct OutputSwitches {
  bool carriesAnswer = false;  // the standard output carries the answer to a web request, and nothing else
  bool isOfPage = false;       // the process makes pages: it writes no debug lines
  bool printsTable = false;    // it carries a table for another program: debug lines go to the error stream
  std::string messageLog;      // the path of Messages.log, the record of what processes did; "" while nobody wants it
};
inline OutputSwitches outputSwitches;

// The standard output of this thread. Lines reach it whole, and those of different threads never mix.
std::ostream& OutputStream();
// The stream of a category, or null while it is off.
std::ostream* GetDebugStream(Debug category);
// What stands before a debug line: "[c]: ", and the time and process when the letters "o" and "u" ask for them.
void WriteDebugPrefix(std::ostream& out, Debug category);

// Writes the parts as one line of the category, such as DebugLine(Debug::Files, "Deleted IPC file: ", path), if it is
// on.
template <class... Parts>
void DebugLine(Debug category, const Parts&... parts) {
  std::ostream* out = GetDebugStream(category);
  if (!out) return;
  WriteDebugPrefix(*out, category);
  (*out << ... << parts) << '\n';
}

// The local time as "05/Mar/2024 14:03:09".
std::string GetCurrentTimeString();

// Appends a line to Messages.log. Does nothing while message logging is off, and never raises.
void LogToMessagesFile(std::string_view message);
