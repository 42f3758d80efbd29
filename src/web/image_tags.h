#pragma once

#include "base/sstring.h"

class RunContext;

// The HTML element for a picture of the server's "picts" directory. A width or height of 0 is left to the browser.
// "dim_x.gif" is a lighter copy of x.gif, which is made when it is first asked for.
sstring BuildImageTag(RunContext& ctx, const sstring& name, int width, int height);

// The picture in front of a value in a report: "dir.gif" for pages that are directories, "file.gif" for all else.
const char* GetFileIconName(RunContext& ctx, int databaseField, std::string_view value);
