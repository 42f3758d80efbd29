#pragma once

#include <functional>

// A file of the installation that only takes up room. It goes when the disk is full: then an error can still be written
// down, and an administrator can sign in to read it.
void KeepEmergencySpace();

// Writes a small file, and tries it again without the emergency space if there is no room for it.
void WriteInEmergency(const std::function<void()>& write);
