#pragma once

#include <string>
#include <vector>

#include "logs/formats/log_sample.h"

// What its first lines say of a table is not enough: half of its dates may come later. So a new profile gets a larger
// sample, of the first megabyte of each file, and of whole rows. The separator and what stands for quotes in values are
// noted in log.format; the log fields are those that the names of the columns suggest.
void ReadTableSample(ConfigNode* profile, ConfigNode* answers, LogSample& sample);

// The rows of such a sample that have the columns of its last file, without what is no row.
std::vector<std::string> GetTableRows(ConfigNode* profile, const LogSample& sample);
