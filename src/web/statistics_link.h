#pragma once

#include "foundation/sstring.h"

class RunContext;

// A link to the reports of this installation for texts that leave it, such as mails: the address and the suffix, as an
// HTML element. The profile may name the address ("running_statistics_url"); else it is that of the current request,
// or of this machine.
sstring BuildRunningStatisticsLink(RunContext& ctx, const sstring& suffix);
