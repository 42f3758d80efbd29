#pragma once

class RunContext;

// Another web server may run the program as a CGI program: the request stands in environment variables, its body comes
// from standard input, and the answer goes to standard output.

// Whether the environment holds a request.
bool HasCgiRequest();
void AnswerCgiRequest(RunContext& ctx);
