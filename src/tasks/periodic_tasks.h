#pragma once

class RunContext;

// Whether the process with this id is a living master process: it holds its lock file.
bool IsMasterProcessAlive(long pid);

// Ends this process when the master process that started it has disappeared. For loops that wait.
void ExitIfMasterProcessGone();

// What every process does now and then: the hourly clean-up; in a server, once a second, also the requests to end.
void DoPeriodicTasks(RunContext& ctx, bool handleRequests);
