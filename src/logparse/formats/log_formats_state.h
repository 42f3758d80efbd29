#pragma once

#include "foundation/run_context.h"

// What setting up profiles keeps for each context.
struct LogFormatsState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogFormats;
  explicit LogFormatsState(RunContext&) {}

  bool addsDatabaseFields = false;  // a profile is being created: log fields bring database fields with them
};
