#pragma once

#include <cstdint>
#include <string>
#include <vector>

class RunContext;

// Prints a message of the language, such as "$lang_messages.SERVING_MESSAGE", for the person who started the server.
void PrintServerMessage(RunContext& ctx, const char* message);

// How many bytes the form that a browser sends may have.
uint64_t GetLongestForm(RunContext& ctx);

// The web server is two processes and its page workers. The one that the user starts supervises: it starts the server
// proper, starts it again when that ends unexpectedly, and does what the installation needs regularly, such as
// scheduled tasks.

// Ends the process when the server is not wanted any more. `words` are those of the command line, without the program;
// the server gets them as well.
[[noreturn]] void SuperviseSubordinateServer(RunContext& ctx, const std::vector<std::string>& words);

// The server proper. Returns when it was asked to end. Raises when it cannot start.
void RunWebServer(RunContext& ctx);
