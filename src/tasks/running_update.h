#pragma once

#include <string>

// How an update of the program and the web servers of the installation make room for each other. As long as a server is
// at work, nobody changes the files that come with the program.

// The lock that an update holds from its beginning to its end.
std::string GetUpdateLockPath();
bool IsUpdateRunning();

// The lock that web servers share while they are at work, and that an update has alone while it changes files.
std::string GetServersLockPath();
// Whether the update wants that lock: servers are to end, and to start again when it does not any more.
bool AreServersInTheWay();
void AskServersToEnd();
void LetServersStart();
