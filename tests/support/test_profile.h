/*
 * Replaces the current profile by a new one called "test" and fills it from pairs of a node path
 * and a value, in the order given.
 */
#pragma once

#include <initializer_list>
#include <string_view>
#include <utility>

#include "config/node_access.h"
#include "config/node_files.h"
#include "config/process_state.h"
#include "config/profile.h"

// A profile made of the given options becomes the current one: {"log.fields.page.type", "page"}, ...
inline Profile& SetUpTestProfile(RunContext& ctx,
                                 std::initializer_list<std::pair<std::string_view, std::string_view>> options) {
  ProcessState& state = ctx.processState;
  // A second call in the same context starts afresh, with no option left from the former profile.
  if (state.profile) DeleteProfile(state.profile);
  state.profile = AddSubnode(state.profiles, "test");
  SetNodeString(state.profile, "log.fields", "");
  SetNodeString(state.profile, "database.fields", "");
  for (auto& [path, value] : options) SetNodeString(state.profile, path, value);
  return GetProfile(state.profile);
}
