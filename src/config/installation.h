#pragma once

#include "base/sstring.h"

// What all threads of the process share about the installation: set at start-up, before any other thread runs.

// The directory of the installation's data, with a "/" at its end; "" until it has been located.
const sstring& GetLogAnalysisInfoDirectory();
void SetLogAnalysisInfoDirectory(const sstring& path);
// The file for a lock of the installation: "Locks/users.lock". Its directory exists then.
std::string GetLockPath(std::string_view name);
// Held by who reads a profile, changes it and writes it.
std::string GetSettingsLockPath(std::string_view profile);
// What is told of the first build of a profile, and was (app/talkback.h). It goes with the profile.
std::string GetTalkbackDirectory(std::string_view profile);
// Whether this user may write there. Others can do what needs no file of its own, such as lists and process_logs.
bool MayWriteInstallation();

// The switches that start-up reads from the command line and the KORVANE_ environment variables.
struct ProcessSwitches {
  bool cgiMode = false;         // standard output carries a response: no console output
  bool background = false;      // started by another process of the installation: nobody reads its standard output
  bool debug = false;           // debug lines reach standard output
  bool messageLogging = false;  // events go to Messages.log
  bool parsingDebug = false;
  bool configParsingDebug = false;
};
extern ProcessSwitches processSwitches;
