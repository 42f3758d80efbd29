#pragma once

#include <memory>

#include "base/sstring.h"
#include "config/run_context.h"
#include "logs/sources/seen_data.h"
#include "net/sockets.h"
#include "script/interp/handle_table.h"

struct MissingLogData {
  std::string reason;
  bool isTriedAgain = true;  // by the next run
};

struct ScriptConnection {
  std::string server;  // "www.example.com:80", for messages: a broken connection does not know it any more
  std::unique_ptr<PISocket> socket;
};

// What the log sources keep for each context.
struct LogSourceState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogSource;

  SeenData seenData;
  std::vector<MissingLogData> missingData;    // what the run could not read
  std::string changes;                        // what has happened to the logs, as TakeLogChanges gives it
  HandleTable<ScriptConnection> connections;  // of scripts, by the numbers that they know
};
