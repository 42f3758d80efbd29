#pragma once

class RunContext;

// Deletes the database of the current profile, and what was noted about it. What else lies in the profile's database
// directory stays: the user may have named one that he uses for other things, too.
void DeleteProfileDatabase(RunContext& ctx);
