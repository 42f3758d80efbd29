#pragma once

#include "logs/formats/log_sample.h"

// Lays the log format that the answers name over a new profile, or else the one that fits most of the log. The first
// lines say what the format leaves open, such as the names of the columns.
void SetLogFormat(RunContext& ctx, ConfigNode* profile, ConfigNode* answers, LogSample& sample);
