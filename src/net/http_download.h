#pragma once

#include <string>

#include "net/server_address.h"
#include "net/sockets.h"

class RunContext;

// Stores what a web server has at the path of the address in a local file, which appears when it is complete. When the
// connection breaks meanwhile, tries up to ten times. False when the server has no such file.
bool DownloadFileByHTTP(RunContext& ctx, const ServerAddress& address, const std::string& localPath);

// Asks a web server for a page, and returns the first line of its answer, such as "HTTP/1.1 200 OK"; "" when there came
// none. Raises when it cannot be reached.
std::string RequestStatus(const ServerAddress& address, Certificates accepted);
