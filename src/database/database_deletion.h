#pragma once

class Profile;

// Deletes the database of the profile, here and on a server, and what was noted about it. Raises when it is being
// written, or does not belong to the profile. What else lies in the profile's database directory stays: the user may
// have named one that he uses for other things, too.
void DeleteProfileDatabase(Profile& profile);
