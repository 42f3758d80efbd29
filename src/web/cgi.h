#pragma once

class RunContext;

// Another web server may run the program as a CGI program and hands it the request in environment variables.
// Reads them into the WebState; `noncgi` says that they mean nothing here.
void ReadCgiEnvironment(RunContext& ctx, bool noncgi);
