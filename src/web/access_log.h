#pragma once

#include "web/page_request.h"

// Adds a line for the request to the file WebServerAccessLog, in the format of other web servers' logs ("combined"), so
// that any log analyser can read it. A log that cannot be written is passed over.
void WriteAccessLogLine(const PageRequest& request, const PageAnswer& answer);
