#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>

#include "base/run_context.h"
#include "base/sstring.h"
#include "logs/sources/seen_data.h"
#include "net/sockets.h"
#include "script/interp/handle_table.h"

struct CachedHostName {
  sstring name;
  bool isCertain;
};
using HostNames = std::unordered_map<uint32_t, CachedHostName>;  // by the number of the address

struct ScriptConnection {
  std::string server;  // "www.example.com:80", for messages: a broken connection does not know it any more
  std::unique_ptr<PISocket> socket;
};

// What the log sources and network clients keep for each context.
struct LogSourceState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogSource;
  explicit LogSourceState(RunContext&) {}

  SeenData seenData;
  std::string missingSources;                 // why the run could not read some of its sources
  std::optional<HostNames> hostNames;         // read from the cache file when first needed
  HandleTable<ScriptConnection> connections;  // of scripts, by the numbers that they know
};
