#pragma once

#include "logs/sources/log_file.h"
#include "net/remote_file_client.h"

// A log file on another machine, which is read while it comes. When the connection breaks, reading goes on where it
// stopped, as long as new data comes. The client reads nothing else meanwhile.
// Null, with what the server says, when the file cannot be opened.
std::unique_ptr<LogFile> OpenRemoteLogFile(RunContext& ctx, std::shared_ptr<RemoteFileClient> client,
                                           const std::string& path, std::string& reason);
