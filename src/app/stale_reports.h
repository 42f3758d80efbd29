#pragma once

#include "app/actions.h"

class Profile;

// Deletes what was made from the database of the profile and will not hold after this change.
void DeleteStaleReports(const Profile& profile, DatabaseChange change);
