#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "base/file_lock.h"
#include "base/mapped_file.h"
#include "engine/items/file_sums.h"
#include "engine/items/integer_hash_map.h"

// The files of a directory of integer lists, locked as long as the object lives: by one writer or by any number of
// readers. The next process finds what was written when Commit has ended, all of it; when the writer is killed before,
// nothing. Reading lists that the disk has changed is an error.
class ListFiles {
 public:
  static constexpr uint64_t noOffset = -1;
  struct Entry {
    uint32_t length = 0;         // in elements
    uint64_t offset = noOffset;  // of the area that holds them
    uint32_t max = 0;            // elements that the area has room for
  };

  // Waits for the lock. A writer makes what does not exist.
  ListFiles(const std::string& directory, bool readOnly);
  ~ListFiles();
  ListFiles(const ListFiles&) = delete;
  ListFiles& operator=(const ListFiles&) = delete;

  // The files of a directory of lists that the disk has changed.
  static std::vector<std::string> FindChangedFiles(const std::string& directory);

  const std::string& GetDirectory() const { return directory; }
  uint32_t GetNumLists() const { return numLists; }
  // The empty entry for a list that the files do not have.
  Entry GetEntry(uint32_t listnum);
  // Good until a list is written.
  std::span<const int32_t> GetElements(const Entry& entry);

  uint32_t nextListNum = 0;  // for AllocateListNum

  // The list gets the first `kept` elements that it has in the files, and the added ones behind them. If nobody reads
  // it before Commit has ended, it need not be moved when only its end changes.
  void Write(uint32_t listnum, uint32_t kept, std::span<const int32_t> added, bool commitFollows);
  // The list gets these elements, and is not expected to change again.
  void WriteWhole(uint32_t listnum, std::span<const int32_t> elements);
  void Commit();

  uint64_t GetDiskSize() const { return header->Size() + lists->Size() + newAreas.size() * sizeof(int32_t); }
  uint64_t GetPoolSize() const { return poolSize; }

 private:
  static constexpr uint64_t areasStart = 36;

  // A few bytes that replace others in one of the files.
  struct Change {
    uint32_t isInLists;
    uint32_t size;
    uint64_t position;
    char bytes[16];
  };
  using Changes = std::vector<Change>;

  void Open();
  void Create();
  void ReadHeader();
  void OpenSums(uint64_t headerEnd);
  void RequireWhole(const FileSums& sums, uint64_t first, uint64_t size) const {
    if (!sums.IsWhole(first, first + size)) RaiseChanged();
  }
  [[noreturn]] void RaiseChanged() const;
  std::vector<char> HeaderBytes() const;
  static void AddChange(Changes& changes, bool isInLists, uint64_t position, std::span<const char> bytes);
  void ApplyChanges(const Changes& changes);
  void RecoverChanges();

  size_t HeaderSize() const { return oldFormat ? 36 : 60; }
  size_t EntrySize() const { return oldFormat ? 12 : 16; }
  // Returns the byte behind it.
  char* EncodeEntry(const Entry& entry, char* place) const;
  char* EntryPlace(uint32_t listnum);
  void SetEntry(uint32_t listnum, const Entry& entry);
  void GrowNumLists(uint64_t count);
  uint64_t TakeArea(uint32_t max);
  uint64_t SizeOfAreasInFile() const { return std::max(lists->Size(), areasStart) - areasStart; }
  int32_t* Area(uint64_t offset);
  void WriteNewEntries();
  void WriteNewAreas();

  std::string directory;  // with a "/" at its end
  bool readOnly;
  std::optional<FileLock> lock;
  std::optional<MappedFile> header;
  std::optional<MappedFile> lists;
  std::optional<FileSums> headerSums, listSums;
  // What comes behind the ends of these files, and is written in large pieces.
  std::vector<char> newEntries;
  std::vector<int32_t> newAreas;

  // Since the last Commit:
  IntegerHashMap<Entry> written;  // by list number, of lists that existed before; the others are in the header already
  Changes newEnds;                // of lists that stay where they are
  bool hasOnlyNewLists = true;

  bool oldFormat = false;
  uint32_t numLists = 0;
  uint32_t committedNumLists = 0;
  uint64_t poolPos = 0;  // where the next area begins
  uint64_t committedPoolPos = 0;
  uint64_t poolSize = 1000;
};
