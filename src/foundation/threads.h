#pragma once

#include <functional>
#include <thread>

class RunContext;

// Every thread of the program is started here. Threads are off until the run turns out to need them.
void EnableThreads();

// Runs the body in a thread of its own; the caller joins or detaches it. While threads are off nothing runs and the
// result is not joinable. No error may leave the body.
std::thread StartThread(RunContext& ctx, std::function<void()> body);
