#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <ostream>
#include <string>
#include <type_traits>
#include <vector>

#include "base/sstring.h"

class ConfigNode;
class ProcessState;

// What the folders of src/ keep for each context. Such a folder derives its own struct, gives it a `static constexpr
// ContextSlot slot` and reaches it with RunContext::State<T>().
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

// The state of one thread of program logic. Never shared between threads: a thread builds its own, over a ProcessState
// of its own. A function takes it only where none of its arguments knows it, as nodes, profiles and databases do.
class RunContext {
 public:
  explicit RunContext(ProcessState& state);
  ~RunContext();
  RunContext(const RunContext&) = delete;
  RunContext& operator=(const RunContext&) = delete;

  ProcessState& processState;
  sstring productName = "Korvane";
  long taskId = 0;  // of the task that this process is, once RegisterTask made it one

  // The interpreter. While one of the three flags is set, evaluations return an empty text.
  bool nextFlag = false;
  bool lastFlag = false;
  bool returnFlag = false;

  // What scripts and the parsers of configuration files say of themselves: only with the debug switch on.
  std::unique_ptr<std::ostream> debugStream;

  // The state struct T of a folder, made on first use and destroyed with the context, later folders first.
  template <class T>
  T& State() {
    auto& state = folderStates[static_cast<size_t>(T::slot)];
    if constexpr (std::is_constructible_v<T, RunContext&>) {
      if (!state) state = std::make_unique<T>(*this);
    } else if (!state) {
      state = std::make_unique<T>();
    }
    return static_cast<T&>(*state);
  }

 private:
  std::array<std::unique_ptr<FolderState>, static_cast<size_t>(ContextSlot::Count)> folderStates;
};
