#pragma once

#include <string>

class PISocket;

// The next answer of a server whose answers begin with a number of three digits, as those of FTP and SMTP: its lines,
// with a blank between them. Empty when none came in time, or when the connection has ended.
std::string ReadFTPResponse(PISocket& socket);
