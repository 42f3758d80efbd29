#pragma once

#include <string>

class ConfigNode;
class Profile;

// The folder main/ of a profile's database directory. A user may name any directory, also one that he uses for other
// things or for another profile: a database notes whose it is, in its info.

// Raises unless the folder is the profile's to write, replace or delete: it is missing, empty, or holds a database that
// belongs to no other profile.
void RequireOwnPlace(Profile& profile);
// Before it is replaced or deleted: what a damaged info says is forgotten, since it must not keep anybody from that.
void ForgetDamagedInfo(Profile& profile);
// Notes that the database belongs to the profile.
void NoteOwner(Profile& profile);

// Whether the database there was written by an earlier version, so that it has to be converted. The other one raises
// then.
bool IsOfEarlierVersion(const Profile& profile);
void RequireKnownVersion(const Profile& profile);

// A copy of the profile for a database in another directory. The caller deletes it.
ConfigNode* CopyProfileFor(const Profile& profile, const std::string& directory);

// For a new profile: moves a database that is already there into a directory of its own, and says where.
void PutOldDatabaseAside(const Profile& profile);
