#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "paths.h"
#include "support/wait_for.h"

// How a run of the program ended.
struct RunResult {
  int status = -1;  // exit status; 128 + n after signal n
  std::string output;
  std::string errors;
};

// Runs the built program on a LogAnalysisInfo directory of the test's own, which holds the data that ships.
class ProgramTest : public testing::Test {
 protected:
  ProgramTest();
  ~ProgramTest() override;

  // Runs "korvane ARGUMENTS" and waits for its end; a run that hangs is killed.
  RunResult Run(const std::vector<std::string>& arguments, const std::vector<std::string>& environment = {},
                const std::string& input = "");
  // The same when all that counts is the output. The run must succeed and print no error.
  std::string Output(const std::vector<std::string>& arguments);

  // Files of LogAnalysisInfo, by their path in it. Directories are made as needed.
  void WriteFile(const std::string& path, const std::string& text);
  std::string ReadFile(const std::string& path);
  bool Exists(const std::string& path);
  std::vector<std::string> Files();  // all of them

  // Changes an option in the preferences, which the first start of the program has made.
  void SetPreference(const std::string& name, const std::string& value);

  // Adds an action that prints the value of a Tivlex expression, without its single quotes being touched.
  void AddAction(const std::string& name, const std::string& expression);
  // The value of an expression, evaluated by the program with these options.
  std::string Evaluate(const std::string& expression, const std::vector<std::string>& options = {});
  // Adds a profile: the default profile with these groups laid over it.
  void AddProfile(const std::string& name, const std::string& groups = "");

  std::string program = KORVANE_INSTALLATION "/korvane";
  std::string directory;        // scratch directory of the test, with a "/" at its end
  std::string logAnalysisInfo;  // the same
};
