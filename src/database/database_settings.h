#pragma once

#include "engine/items/database_files.h"

class Profile;

// What the tables and items of a profile's database depend on, for opening them. Good also when the profile changes.
DatabaseSettings GetDatabaseSettings(Profile& profile);
