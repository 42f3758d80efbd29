#pragma once

#include <string>
#include <string_view>

class RunContext;

// How a page refers to a file below WebServerRoot, such as "picts/dir.gif": by this path. While a page for a folder is
// made ("volatile.report_directory"), the file is copied there. Raises when there is no such file.
std::string GetFileRefURL(RunContext& ctx, std::string_view reference);
