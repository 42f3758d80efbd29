#pragma once

#include "engine/items/database_files.h"

class Profile;
class RunContext;

// What the tables and items of a profile's database depend on, for opening them. Good also when the profile changes.
DatabaseSettings GetDatabaseSettings(RunContext& ctx, Profile& profile);
