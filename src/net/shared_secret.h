#pragma once

#include <string>

class RunContext;

// The password that the machines of an administrator share: parsing servers and those who send them their logs, and
// servers that give each other log entries. Without one, only processes of one installation know each other.
std::string GetSharedSecret(RunContext& ctx);
