#pragma once

#include "foundation/run_context.h"

// What setting up profiles and reading header lines keep for each context.
struct LogFormatsState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogFormats;
  explicit LogFormatsState(RunContext&) {}

  bool addsDatabaseFields = false;  // a profile is being created: log fields bring database fields with them
  sstring lastFormatLine;           // logs repeat their header at every restart of the server
};
