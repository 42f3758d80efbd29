#pragma once

#include <vector>

#include "base/sstring.h"

// The arguments of the process, and what start-up must know of them before there is a node tree.
struct ProcessArguments {
  std::vector<sstring> words;  // what is left for the options of the run; the first is the program's path

  // The process was started by a person or a program of theirs, not by Korvane itself.
  bool startedByUser = true;

  sstring startingDirectory;  // where the user was when he started the program

  // Leading words
  bool subordinate = false;  // the web server proper, started by the process that supervises it
  bool debugFile = false;
  bool background = false;
  bool pageWorker = false;  // makes pages for the web server

  // Options
  sstring logAnalysisInfoDirectory;
  long masterProcessId = 0;
};

// --- The first steps of a process, before it has data: main() takes them in this order.
// Takes the early options off the words that the process got; the first is the program's path.
ProcessArguments TakeEarlyOptions(std::vector<sstring> words);
// Sets switches from the environment, the working directory (where the program lies) and the signal handlers. Paths
// that the user gave are made independent of the working directory.
void SetUpProcess(ProcessArguments& arguments);
