#pragma once

#include <algorithm>

#include "logs/sources/log_source.h"

// All sources of a profile, one after another. Each is a step of the run's progress. What concerns the current file may
// be asked only while there is one.
// A server that cannot be reached does not keep an update from the data of the others. A new database waits for all of
// them; only what is lost after hours of reading is left to the next update.
class MultiPartLogSourceFile : public LogSource {
 public:
  MultiPartLogSourceFile(ConfigNode* group, std::vector<std::unique_ptr<LogSource>> parts, ReadMode mode);

  // "reading_log_data", with the number of the part when there are several.
  static sstring GetStepName(size_t part, size_t partCount);

  void ScanForMatches() override;
  bool HasNewFiles() const override {
    return std::ranges::any_of(parts, [](const auto& part) { return part->HasNewFiles(); });
  }
  void Open() override;
  bool OpenNextFile() override;
  size_t ReadRaw(char* buffer, size_t size) override;
  bool IsStream() const override { return parts[current]->IsStream(); }
  bool IsSilent(int milliseconds) override { return parts[current]->IsSilent(milliseconds); }
  bool SkipRaw(uint64_t bytes) override { return parts[current]->SkipRaw(bytes); }
  void Restart() override { parts[current]->Restart(); }

  sstring GetTypeName() const override { return parts[current]->GetTypeName(); }
  sstring GetNameOfLog() const override { return parts[current]->GetNameOfLog(); }
  uint64_t GetFileSize() const override { return parts[current]->GetFileSize(); }
  bool IsLocalFile() const override { return parts[current]->IsLocalFile(); }
  int64_t GetLatestTime() const override { return parts[current]->GetLatestTime(); }
  bool IsQuickToRead() const override { return parts[current]->IsQuickToRead(); }
  sstring GetFileState() const override { return parts[current]->GetFileState(); }
  bool IsBeingWritten(bool endsInLine) const override { return parts[current]->IsBeingWritten(endsInLine); }
  bool IsComplete() const override { return parts[current]->IsComplete(); }
  bool HasFailed() const override { return parts[current]->HasFailed(); }
  Memory GetMemory() const override { return parts[current]->GetMemory(); }
  LastRow GetLastRow() const override { return parts[current]->GetLastRow(); }
  sstring GetReadingMessage() override;
  sstring GetProgressLabel() override { return parts[current]->GetProgressLabel(); }
  double GetTotalSize() const override;
  double GetPosition() const override { return parts[current]->GetPosition(); }

 private:
  bool OpenNextFileOfPart();

  std::vector<std::unique_ptr<LogSource>> parts;
  size_t current = 0;
  bool hasData = false;  // some file was opened
  bool started = false;  // the current part
};
