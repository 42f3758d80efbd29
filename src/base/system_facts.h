#pragma once

#include <cstdint>
#include <ctime>

#include "base/sstring.h"

// Facts about the machine, the process and its user.
uint64_t GetUsedMemoryBytes();  // of this process
uint64_t GetMemorySize();       // that of the machine, or less where the process is in a container with a limit
bool IsMemoryShort();           // whether programs can get less than a quarter of that
unsigned GetProcessorCount();   // those that the process may use
// Lets the process open as many files at once as the system allows it, and returns how many that are.
size_t RaiseOpenFileLimit();
long GetProcessId();
// What the programs that are built for this kind of machine have in their names: "x86_64_linux".
std::string DetectPlatformArchitecture();
// The login name of the process's user, or his number when the user database has none.
sstring GetCurrentUserName();
// The absolute path of the program that is running, for starting it again.
const sstring& GetExecutablePathname();

// Microseconds since 1970 by the system clock.
uint64_t GetTimeMicroseconds();
tm GetLocalTime();
void SleepMilliseconds(unsigned long milliseconds);

// The system's words for an error number.
sstring SystemErrorText(int error);
