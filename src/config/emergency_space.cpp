#include "config/emergency_space.h"

#include <cstdio>

#include "base/errors.h"
#include "base/files.h"
#include "config/installation.h"

static std::string GetPath() {
  return GetLogAnalysisInfoDirectory() + "EmergencySpace";
}

void KeepEmergencySpace() {
  if (FileExists(GetPath())) return;
  try {
    WriteStringToFile(std::string(100'000, '#'), GetPath());
  } catch (const Error&) {
    // The disk is still full, and much can be done all the same.
  }
}

void WriteInEmergency(const std::function<void()>& write) {
  try {
    write();
  } catch (const WriteError&) {
    if (remove(GetPath().c_str()) != 0) throw;
    write();
  }
}
