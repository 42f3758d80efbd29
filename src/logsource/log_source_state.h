#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "foundation/run_context.h"
#include "foundation/sstring.h"
#include "logsource/seen_data.h"

// What the log sources and network clients keep for each context.
struct LogSourceState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogSource;
  explicit LogSourceState(RunContext&) {}

  SeenData seenData;
  std::unordered_map<uint32_t, sstring> hostNames;  // by the number of the address
  std::vector<std::string> systemDNSServers;        // as /etc/resolv.conf names them; empty until first needed
};
