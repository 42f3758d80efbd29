#pragma once

#include <string>
#include <string_view>

class RunContext;

// A new installation has no users. Whoever knows the code that the server prints may make the first administrator, in
// the browser; nobody else may do anything until then. The code stays the same until it is used, and lies in the file
// SetupCode, for a server without a terminal.

bool IsSetUp(RunContext& ctx);
std::string GetSetupCode();

// Makes the administrator, who is signed in at once. Returns what to tell the person, "" when all is well.
std::string SetUp(RunContext& ctx, std::string_view code, std::string_view username, std::string_view password);
