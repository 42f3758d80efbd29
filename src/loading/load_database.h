#pragma once

#include "logs/sources/log_source.h"

class Profile;

// Fills the database of a profile from its log, or a merged one from the databases of its members, and makes what
// follows from the new entries. Raises when the log is not what the profile reads: what counted before still does.
void LoadDatabase(Profile& profile, ReadMode mode);
