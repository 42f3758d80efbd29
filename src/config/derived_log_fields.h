#pragma once

#include <span>

#include "config/log_fields.h"

// A log field that the program works out from another one, in every profile that has that one, unless the log itself
// delivers it. Its label is "$lang_stats.field_labels.<name>"; logs/entries/derived_fields.cpp computes it.
struct DerivedLogField {
  const char* name;
  int LogFieldNumbers::*number;
  int LogFieldNumbers::*source;
  const char* dividers = nullptr;  // given for hierarchical fields
  bool isStored = true;            // where a log names its fields itself, the database gets one for this, too
};

std::span<const DerivedLogField> GetDerivedLogFields();
