#pragma once

class RunContext;

// Computes under which URLs pages find the files written for them, and where these files lie, and creates the
// directories. The values are in the WebState of the context.
void ComputeServerURLs(RunContext& ctx);

// Computes the address under which others reach this server, WebState::serverHostAddress: the option
// "server.server_hostname", else the address of this machine, which is looked up once.
void ComputeServerHostname(RunContext& ctx);

// Gives every log field of the profile a label where the language module has none.
void SetUpFieldLabels(RunContext& ctx);
// The same, and nothing without a profile.
void SetUpFieldLabelsIfNeeded(RunContext& ctx);
