#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "logs/sources/file_log_source.h"

// Brings log files into the order in which they were written. Their times tell it, and for the parts of one log their
// names before that, since a copy may have any time: "access.log.2.gz" is older than "access.log.1", and
// "access.log-20260101" older than "access.log-20260102". The oldest comes first.
void SortByAge(std::vector<ListedFile>& files);

// Whether the names are those of parts of one log, or of copies of them: the same but for date, number and compression.
// What has no path, as the output of a command, may be any log.
bool MayBePartsOfOneLog(std::string_view path, std::string_view other);

// The name that the newest part of a log has, by that of any part or copy: access.log for access.log.2.gz and
// access.log.bak. Where no file has that name, worker.1 and worker.2 are two logs, and so are worker.1.log and
// worker.2.log.
std::string FindNameOfLog(std::string_view path, const std::function<bool(const std::string&)>& exists);

// The same for a file that is a part of a log.
std::string FindNewestPart(std::string_view path);

// The pattern for all parts of the log to which a file belongs, also those to come, and for no other file of its
// folder. Of folders that are named by dates it names all. Where wildcards cannot tell the files apart, the name is a
// regular expression, from "^" to "$". The path itself where it is no log that goes on.
std::string FindPatternOfLog(const std::string& path);

// The date in the name of a rotated file, in seconds since 1970; 0 without one.
int64_t FindDateOfPart(std::string_view path);
