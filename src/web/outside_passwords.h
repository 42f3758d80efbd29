#pragma once

#include <string_view>

class ConfigNode;
class RunContext;

// The preference "security.authentication_command_line" may name a program that knows names and passwords, in place of
// the installation. A command that ends in " -" gets both on its standard input, a line each; any other as its last two
// arguments, which every user of the machine can read meanwhile. It prints a line for each profile whose reports the
// user may see, or "*ADMIN*" for an administrator. "*FAILED*", or an exit status other than 0, refuses him.

bool HasOutsidePasswords(RunContext& ctx);

// Asks the program, and notes among the users who he is and what he may see.
bool CheckOutsidePassword(RunContext& ctx, std::string_view username, std::string_view password);
