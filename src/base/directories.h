#pragma once

#include <vector>

#include "base/sstring.h"

bool IsDirectory(const sstring& path);
// The path without white space at its end, and with a "/" there when it is an existing directory.
sstring NormalizeDirectoryPath(const sstring& path);
// The path as the system's calls want it; "/" stays.
sstring WithoutFinalSlash(const sstring& path);
// What stands behind the last "/"; all of a path without one.
std::string_view GetLastPathComponent(std::string_view path);

// The permissions of what the program makes, as the preferences have them.
enum class Permissions { Default, Installation, DatabaseDirectory, DatabaseFile };
void SetPermissions(Permissions of, unsigned bits);
unsigned GetPermissions(Permissions of);

// Creates one directory, whose parent must exist; an existing one is fine. False when that fails, or an error.
// Permissions of 0 stand for the default ones.
bool CreateDirectoryPath(const sstring& path, bool raiseOnFailure, unsigned permissions);
// The same for a directory of the installation, with its permissions.
void CreateDirectoryPath(const sstring& path);
// Creates a directory and all that is missing above it.
void CreateDirectoryRecursive(const sstring& path, unsigned permissions);
// Creates what is missing above the last "/" of the path. Permissions of 0 stand for those
// of databases.
void CreateParentDirectories(const sstring& path, unsigned permissions = 0);
// The same for a path in a directory that others may have prepared: directories take the place of links there. The
// given one may be a link itself.
void CreateParentDirectoriesIn(const sstring& directory, const sstring& path, unsigned permissions = 0);

struct DirectoryEntry {
  sstring name;
  sstring path;
  bool isDirectory;  // a link to a directory counts
};
// The entries in the order of their names, without "." and ".."; none when the directory cannot be read.
std::vector<DirectoryEntry> ListDirectoryEntries(const sstring& directory);
// Their names alone, or with the directory in front.
std::vector<sstring> ListDirectory(const sstring& directory, bool fullPath = false);
