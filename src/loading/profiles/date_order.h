#pragma once

#include "logs/formats/log_sample.h"

// "03/04/2024" may be a day in March or in April, and nothing in the log says which before a day above 12 comes. Where
// the format of a new profile takes the month first, this looks for such a day, in the sample and if need be in all
// files of the log, and sets the format to what it finds.
void ChooseDateOrder(ConfigNode* profile, ConfigNode* answers, const LogSample& sample);
