#pragma once

#include <string>
#include <string_view>

class RunContext;

// A CGI program has only one address: its pages ask it for files with this in place of the fields of a page.
constexpr std::string_view cgiFileMark = "?getdirect+";

// How a page refers to a file below WebServerRoot, such as "picts/dir.gif": by this path. While a page for a folder is
// made ("volatile.report_directory"), the file is copied there; a mail ("volatile.generate_mime_files") takes it along
// from there and refers to it by "cid:". Raises when there is no such file.
std::string GetFileRefURL(RunContext& ctx, std::string_view reference);
