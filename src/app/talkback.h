#pragma once

class Profile;

// An installation whose preferences allow it tells a server once how the first build of each profile went: numbers,
// versions, and the names of log formats that come with the program. Nothing of what the logs say leaves the house.

// After a build. Starts a process of its own for it, if there is something to tell.
void StartTalkback(Profile& profile);
