#pragma once

class RunContext;

// Another web server may run the program as a CGI program: the request stands in environment variables, its body comes
// from standard input, and the answer goes to standard output.

// Whether a web server has started this process for a request. It is asked once: the processes that this one starts
// have no request. The arguments of such a process come from the visitor, since web servers hand over a query without
// "=" as words. Scripts of a web server that run this program as a command set KORVANE_NONCGI.
bool TakeCgiMark();
void AnswerCgiRequest(RunContext& ctx);
