#pragma once

class RunContext;

// Computes under which URLs pages find the files written for them, and where these files lie, and creates the
// directories. The values are in the WebState of the context.
void ComputeServerURLs(RunContext& ctx);
