#pragma once

#include "logs/formats/log_sample.h"

// "03/04/05" may be a day in March, April or May, and nothing in the log says which. This looks at all dates of the
// sample, and of the whole log where these leave it open, and sets the format of a new profile to the order of day,
// month and year that makes the log shortest. The fields of the profile must be there, as its parsing filters may set
// the date.
void ChooseDateOrder(ConfigNode* profile, ConfigNode* answers, const LogSample& sample);
