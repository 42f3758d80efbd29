#pragma once

#include <vector>

#include "logs/sources/file_log_source.h"

// Brings log files into the order in which they were written. Their times tell it, and for the parts of one log their
// names before that, since a copy may have any time: "access.log.2.gz" is older than "access.log.1", and
// "access.log-20260101" older than "access.log-20260102". The oldest comes first.
void SortByAge(std::vector<ListedFile>& files);
