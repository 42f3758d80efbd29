#pragma once

#include <span>

#include "base/sstring.h"

class RunContext;

// When one command runs for several profiles, their files would replace each other. Gives the run for this profile its
// own place: "DIR/site" for the folder DIR that an option names, "report-site.pdf" for the file report.pdf. The words
// are options and their values in turn.
void SeparateOutputs(RunContext& ctx, std::span<sstring> words, const sstring& profile);
