#pragma once

#include "app/early_options.h"

// What the process needs before anything else: switches from the environment, its working directory (where the
// program lies), its signal handlers. Paths that the user gave are made independent of the working directory.
void SetUpProcess(ProcessArguments& arguments);
