#pragma once

#include <string>
#include <vector>

class RunContext;

// Puts the files of a new version of the program in the place of the old ones, and back. Whenever that is interrupted,
// UndoInterruptedExchange makes the old version whole again.
//
// LogAnalysisInfo/update/ holds these files, by their paths in LogAnalysisInfo:
//   new/      what comes, until it is in place
//   old/      what gives way
//   changes   exists from before the first change until the new version has proved itself. Its first line is the path
//             of the program, whose old version lies beside it as "korvane.old"; the others are files that had none.
class FileExchange {
 public:
  // `program` is the path of the program.
  FileExchange(RunContext& ctx, const std::string& program);
  // Undoes what was not kept.
  ~FileExchange();
  FileExchange(const FileExchange&) = delete;
  FileExchange& operator=(const FileExchange&) = delete;

  // Where to store a new file for this path in LogAnalysisInfo.
  std::string GetNewPath(const std::string& path);
  // Where to store the new program.
  std::string GetNewProgramPath() const { return program + ".new"; }
  // This file goes, and no other one comes.
  void Remove(const std::string& path) { removed.push_back(path); }

  void PutInPlace();
  // The old files are not needed any more.
  void Keep();

 private:
  void PrepareUndo(const std::vector<std::string>& added);

  const std::string program;
  const unsigned permissions;  // of new directories
  std::vector<std::string> removed;
};

// Whether files have changed, and nobody knows yet whether they stay.
bool IsExchangeOpen();
void UndoInterruptedExchange();
