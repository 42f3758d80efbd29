#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <map>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class ProcessState;

// What the folders after base/ keep for each context. Such a folder derives its own struct,
// gives it a `static constexpr ContextSlot slot` and reaches it with RunContext::State<T>().
enum class ContextSlot {
  Config,
  Fields,
  Interpreter,
  Tasks,
  HostNames,
  LogSource,
  Recognition,
  LogParse,
  Database,
  Web,
  Builtins,
  Count
};
class FolderState {
 public:
  virtual ~FolderState() = default;
};

// The state of one thread of program logic; nearly every operation takes it first. Never shared
// between threads: a thread builds its own, over a ProcessState of its own.
class RunContext {
 public:
  explicit RunContext(ProcessState& state);
  ~RunContext();
  RunContext(const RunContext&) = delete;
  RunContext& operator=(const RunContext&) = delete;

  ProcessState& processState;
  sstring productName = "Korvane";
  long taskId = 0;        // of the task that this process is, once RegisterTask made it one
  int threadNumber = -1;  // of the web worker that owns the context; -1 for the main thread

  // The interpreter. While one of the three flags is set, evaluations return an empty text.
  bool nextFlag = false;
  bool lastFlag = false;
  bool returnFlag = false;
  uint64_t nodeModificationCounter = 1;  // source of the modification stamps of nodes

  // Whole lines reach standard output; debug lines only with the debug switch on, none in CGI mode.
  std::unique_ptr<std::ostream> outputStream;
  std::unique_ptr<std::ostream> debugStream;
  std::unique_ptr<std::ostream> diagnosticStream;  // to the error stream
  bool printToConsole = true;
  uint32_t verboseMask = 0;          // debug categories, computed from the verbose option on first use
  bool verboseMaskComputed = false;  // to be cleared when the option may have changed

  std::map<FILE*, std::string> openFileNames;

  // The state struct T of a folder, made on first use and destroyed with the context, later folders first.
  template <class T>
  T& State() {
    auto& state = folderStates[static_cast<size_t>(T::slot)];
    if (!state) state = std::make_unique<T>(*this);
    return static_cast<T&>(*state);
  }

 private:
  std::array<std::unique_ptr<FolderState>, static_cast<size_t>(ContextSlot::Count)> folderStates;
};
