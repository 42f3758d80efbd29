#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/file_lock.h"
#include "web/view_address.h"

class RunContext;

// Forms that change options of a profile. A field is named like the option, with "_DOT_" for each dot: browsers change
// other names. Several people may have the same form open: only what each of them has changed is changed.

// What the request knows of such a form.
struct SettingsForm {
  std::unique_ptr<FileLock> lock;  // from before the profile is read until its changes are saved
  AddressFields shown;             // the options that the page shows, with the values that the file has
};

// Takes the lock for the profile.
void LockSettings(RunContext& ctx, std::string_view profile);

// Sets those options of the current profile that the form may change: `groups` are their paths, or those of groups
// above them, with blanks in between. Passwords are stored encrypted, and an empty one stays as it was, since no form
// shows them. "volatile.settings_kept" says whether the file had changes of others, which stay;
// "volatile.settings_replaced" names the user whose changes this form has replaced ("?" when he is not known).
void ApplySettings(RunContext& ctx, const AddressFields& form, std::string_view groups);
