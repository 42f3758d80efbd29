#pragma once

#include <vector>

#include "logs/sources/file_log_source.h"
#include "logs/sources/file_pattern.h"

class ConfigNode;
class RunContext;

// The files of this machine that an entry of type "local" in "log.source" names.
FilePattern GetLocalFilePattern(ConfigNode* entry);
// A directory that cannot be read raises, or has no files where that is allowed.
std::vector<ListedFile> FindLocalFiles(RunContext& ctx, const FilePattern& pattern, bool mayBeUnreadable);

// When the error number says that this user may not read a log or its directory, raises the error that tells whom to
// let.
void RaiseIfClosed(const std::string& path, int error);
