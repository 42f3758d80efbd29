#pragma once

#include <vector>

#include "base/sstring.h"

class RunContext;

bool IsDirectory(const sstring& path);
// The path without white space at its end, and with a "/" there when it is an existing directory.
sstring NormalizeDirectoryPath(const sstring& path);
// The path as the system's calls want it; "/" stays.
sstring WithoutFinalSlash(const sstring& path);

// Permission bits of an option such as "security.database_directory_permissions" (octal). A missing option stands for
// "security.default_permissions", and when there is none either, for `whenMissing`.
unsigned PermissionsOption(RunContext& ctx, const char* option, unsigned whenMissing = 0755);

// Creates one directory, whose parent must exist; an existing one is fine. False when that fails, or an error.
// Permissions of 0 stand for "security.default_permissions".
bool CreateDirectoryPath(RunContext& ctx, const sstring& path, bool raiseOnFailure, unsigned permissions);
// The same for a directory of the installation, with "security.log_analysis_info_directory_permissions".
void CreateDirectoryPath(RunContext& ctx, const sstring& path);
// The file for a lock of the installation: "Locks/users.lock". Its directory exists then.
std::string GetLockPath(RunContext& ctx, std::string_view name);
// Creates a directory and all that is missing above it.
void CreateDirectoryRecursive(RunContext& ctx, const sstring& path, unsigned permissions);
// Creates what is missing above the last "/" of the path. Permissions of 0 stand for
// "security.database_directory_permissions".
void CreateParentDirectories(RunContext& ctx, const sstring& path, unsigned permissions = 0);

struct DirectoryEntry {
  sstring name;
  sstring path;
  bool isDirectory;  // a link to a directory counts
};
// The entries in the order of their names, without "." and ".."; none when the directory cannot be read.
std::vector<DirectoryEntry> ListDirectoryEntries(const sstring& directory);
// Their names alone, or with the directory in front.
std::vector<sstring> ListDirectory(const sstring& directory, bool fullPath = false);
