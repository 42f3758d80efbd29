#pragma once

#include "base/sstring.h"

class RunContext;

// The HTML element for a picture of the server's "picts" directory. A width or height of 0 is left to the browser.
// "dim_x.gif" is a lighter copy of x.gif, which is made when it is first asked for.
sstring BuildImageTag(RunContext& ctx, const sstring& name, int width, int height);
