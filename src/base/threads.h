#pragma once

#include <cstddef>
#include <functional>
#include <thread>

// Every thread of the program is started here. Threads are off until the run turns out to need them, and while the
// memory of the process is limited: each counts there with its whole stack.
void EnableThreads(bool areOn = true);
bool AreThreadsOn();

// Runs the body in a thread of its own; the caller joins or detaches it. While threads are off nothing runs and the
// result is not joinable. No error may leave the body.
std::thread StartThread(std::function<void()> body);

// How many threads a large computation should have: one for each processor, or a share of these while other processes
// of the program compute as well. Then more threads would only get in each other's way.
size_t GetThreadCount();
void ShareProcessors(size_t processes);

// Runs the body for the numbers 0 to count - 1, each in a thread of its own, or one after the other while threads are
// off. When all have ended, the first error that left one of them is thrown again.
void RunSideBySide(size_t count, const std::function<void(size_t)>& body);

// What each thread writes often gets lines of its own in the caches of the processors, by alignas(cacheLine): on a
// common one, each thread would wait for the others.
inline constexpr size_t cacheLine = 64;
