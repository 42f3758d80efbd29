#include "engine/items/list_files.h"

#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"

// All integers are little-endian. header.dat:
//
//    0  4  size of this header: 60
//    4  8  0
//   12  4  number of lists
//   16  8  number of lists x 4
//   24  8  number of lists x 8
//   32  8  a sum of this header with 0 here; 0 for none
//   40  8  where in lists.dat the next area begins
//   48  8  size of all areas
//   56  4  the next list number to hand out
//   60     for each list: elements (4), offset of its area (8; all ones without an area), elements in the area (4)
//
// Older files have a header of nine 32-bit words, 36 first, with the same meaning, and a 32-bit offset for each list.
// They are kept as they are.
//
// lists.dat: the area with offset o begins at byte o + 36. It holds 32-bit elements; those behind the list's own are
// free. The first 36 bytes are never used.
//
// A commit never touches bytes that hold lists until it is complete: new elements go to free places, everything else
// to a file changes.dat. That appears under its name when it is finished; then the changes are made, and it is deleted.
// Whoever opens the directory and finds it makes the changes first.
//
// The files have sums (file_sums.cpp) as long as each commit brings new lists only, such as the sets of totals.
static_assert(std::endian::native == std::endian::little);

namespace {

constexpr size_t placeOfHeaderSum = 32;
constexpr uint32_t firstLists = 5;
// Numbers are taken before there are lists, as many again as a table has, and those of a killed writer stay unused.
constexpr uint64_t mostUnusedLists = 1 << 16;
constexpr uint64_t mostEmptyLists = 1 << 22;  // that are added in advance
constexpr size_t mostNewBytes = 1 << 20;      // that wait to be written together

template <class Integer>
Integer ReadInteger(const char* bytes) {
  Integer value;
  memcpy(&value, bytes, sizeof value);
  return value;
}

// Returns the byte behind it.
template <class Integer>
char* WriteInteger(char* place, Integer value) {
  memcpy(place, &value, sizeof value);
  return place + sizeof value;
}

}  // namespace

ListFiles::ListFiles(const std::string& path, bool readOnly) : directory(path), readOnly(readOnly) {
  if (!directory.ends_with('/')) directory += "/";
  if (readOnly && !FileExists(directory + "header.dat"))
    throw PlainError("Internal error: mapping '" + path + "' read-only, but it does not exist");
  if (!readOnly) CreateParentDirectories(directory);

  lock.emplace(directory + "lock.lck", readOnly ? FileLock::Shared : FileLock::Exclusive);
  while (FileExists(directory + "changes.dat")) {
    if (readOnly) lock.emplace(directory + "lock.lck", FileLock::Exclusive);
    RecoverChanges();
    if (readOnly) lock.emplace(directory + "lock.lck", FileLock::Shared);
  }
  if (!readOnly && !FileExists(directory + "header.dat")) Create();
  Open();
  ReadHeader();
}

std::vector<std::string> ListFiles::FindChangedFiles(const std::string& directory) {
  std::vector<std::string> changed;
  try {
    const ListFiles files(directory, true);
    if (!files.headerSums->IsWhole(0, files.header->Size())) changed.push_back(files.directory + "header.dat");
    if (!files.listSums->IsWhole(0, files.lists->Size())) changed.push_back(files.directory + "lists.dat");
  } catch (const Error&) {
    changed.push_back(directory + "/header.dat");
  }
  return changed;
}

// What no commit has told of is of no use to anybody.
ListFiles::~ListFiles() {
  if (readOnly || !lists || lists->Size() <= areasStart + committedPoolPos) return;
  lists.reset();
  (void)!truncate((directory + "lists.dat").c_str(), static_cast<off_t>(areasStart + committedPoolPos));
}

void ListFiles::Create() {
  numLists = firstLists;
  std::vector<char> bytes = HeaderBytes();
  bytes.resize(HeaderSize() + numLists * EntrySize());
  for (uint32_t n = 0; n < numLists; n++) EncodeEntry({}, bytes.data() + HeaderSize() + n * EntrySize());
  // Last the header, by which others see that there are lists.
  MappedFile(directory + "lists.dat", MappedFile::ReadWrite, areasStart);
  WriteTemporaryFile({bytes.data(), bytes.size()}, directory + "header.dat");
}

void ListFiles::Open() {
  MappedFile::Access access = readOnly ? MappedFile::ReadOnly : MappedFile::ReadWrite;
  header.emplace(directory + "header.dat", access);
  lists.emplace(directory + "lists.dat", access, areasStart);
}

void ListFiles::ReadHeader() {
  const char* bytes = header->Data();
  uint32_t size = header->Size() >= sizeof(uint32_t) ? ReadInteger<uint32_t>(bytes) : 0;
  oldFormat = size == 36;
  if (size != HeaderSize() || header->Size() < size)
    throw DamagedFile("$lang_messages.ERROR_LIST_HEADER_SIZE", {directory, std::to_string(size)});
  if (oldFormat) {
    numLists = ReadInteger<uint32_t>(bytes + 8);
    poolPos = ReadInteger<uint32_t>(bytes + 24);
    poolSize = ReadInteger<uint32_t>(bytes + 28);
    nextListNum = ReadInteger<uint32_t>(bytes + 32);
  } else {
    numLists = ReadInteger<uint32_t>(bytes + 12);
    poolPos = ReadInteger<uint64_t>(bytes + 40);
    poolSize = ReadInteger<uint64_t>(bytes + 48);
    nextListNum = ReadInteger<uint32_t>(bytes + 56);
  }
  const uint64_t sum = oldFormat ? 0 : ReadInteger<uint64_t>(bytes + placeOfHeaderSum);
  if (sum != 0 && HeaderBytes() != std::vector<char>(bytes, bytes + size)) RaiseChanged();
  committedPoolPos = poolPos;
  committedNumLists = numLists;
  const uint64_t headerEnd = HeaderSize() + numLists * EntrySize();
  if (headerEnd > header->Size() || nextListNum / 2 > numLists + mostUnusedLists || poolPos > SizeOfAreasInFile())
    throw DamagedFile("$lang_messages.ERROR_LISTS_DAMAGED", {directory});
  OpenSums(headerEnd);
  if (readOnly) return;
  header->Resize(headerEnd);  // a writer that was killed may have left more
  lists->Resize(areasStart + poolPos);
}

void ListFiles::OpenSums(uint64_t headerEnd) {
  const uint64_t listsEnd = areasStart + poolPos;
  headerSums.emplace(directory + "header.dat", header->GetDescriptor(), HeaderSize());
  listSums.emplace(directory + "lists.dat", lists->GetDescriptor(), areasStart);
  if (!readOnly && !(headerSums->Cut(headerEnd) && listSums->Cut(listsEnd))) RaiseChanged();
  headerSums->SetEnd(headerEnd);
  listSums->SetEnd(listsEnd);
}

void ListFiles::RaiseChanged() const {
  throw DamagedFile("$lang_messages.ERROR_TABLE_CHANGED", {directory});
}

std::vector<char> ListFiles::HeaderBytes() const {
  const uint64_t count = numLists;
  std::vector<char> bytes(HeaderSize());
  char* place = bytes.data();
  if (oldFormat) {
    for (uint64_t word : {uint64_t{36}, uint64_t{0}, count, count * 4, count * 8, uint64_t{0}, poolPos, poolSize,
                          uint64_t{nextListNum}})
      place = WriteInteger(place, static_cast<uint32_t>(word));
  } else {
    place = WriteInteger(WriteInteger(WriteInteger(place, uint32_t{60}), uint64_t{0}), numLists);
    for (uint64_t word : {count * 4, count * 8, uint64_t{0}, poolPos, poolSize}) place = WriteInteger(place, word);
    WriteInteger(place, nextListNum);
    if (hasOnlyNewLists) WriteInteger(bytes.data() + placeOfHeaderSum, FileSums::SumUp({bytes.data(), bytes.size()}));
  }
  return bytes;
}

ListFiles::Entry ListFiles::GetEntry(uint32_t listnum) {
  if (listnum >= numLists) return {};
  const Entry* entry = listnum < committedNumLists ? written.FindValue(listnum) : nullptr;
  if (entry) return *entry;
  if (listnum < committedNumLists) RequireWhole(*headerSums, HeaderSize() + listnum * EntrySize(), EntrySize());
  const char* bytes = EntryPlace(listnum);
  if (oldFormat)
    return {ReadInteger<uint32_t>(bytes), ReadInteger<uint32_t>(bytes + 4), ReadInteger<uint32_t>(bytes + 8)};
  return {ReadInteger<uint32_t>(bytes), ReadInteger<uint64_t>(bytes + 4), ReadInteger<uint32_t>(bytes + 12)};
}

char* ListFiles::EntryPlace(uint32_t listnum) {
  const uint64_t position = HeaderSize() + listnum * EntrySize();
  return position < header->Size() ? header->Data() + position : &newEntries[position - header->Size()];
}

char* ListFiles::EncodeEntry(const Entry& entry, char* place) const {
  place = WriteInteger(place, entry.length);
  if (oldFormat) {
    if (entry.offset != noOffset && entry.offset >= UINT32_MAX)
      throw Error("$lang_messages.ERROR_OLD_LISTS_FULL", {directory});
    place = WriteInteger(place, static_cast<uint32_t>(entry.offset));
  } else {
    place = WriteInteger(place, entry.offset);
  }
  return WriteInteger(place, entry.max);
}

// Of a list that no commit has told of yet the entry goes where it belongs: nobody else looks there.
void ListFiles::SetEntry(uint32_t listnum, const Entry& entry) {
  if (listnum < committedNumLists) {
    written.SetValue(listnum, entry);
  } else {
    EncodeEntry(entry, EntryPlace(listnum));
  }
}

std::span<const int32_t> ListFiles::GetElements(const Entry& entry) {
  if (entry.length == 0) return {};
  const uint64_t room = SizeOfAreasInFile() / sizeof(int32_t) + newAreas.size();
  if (entry.offset / sizeof(int32_t) > room || entry.length > room - entry.offset / sizeof(int32_t))
    throw DamagedFile("$lang_messages.ERROR_LISTS_DAMAGED", {directory});
  RequireWhole(*listSums, areasStart + entry.offset, entry.length * sizeof(int32_t));
  return {Area(entry.offset), entry.length};
}

int32_t* ListFiles::Area(uint64_t offset) {
  const uint64_t inFile = SizeOfAreasInFile();
  if (offset >= inFile) return newAreas.data() + (offset - inFile) / sizeof(int32_t);
  return reinterpret_cast<int32_t*>(lists->Data() + areasStart + offset);
}

void ListFiles::Write(uint32_t listnum, uint32_t kept, std::span<const int32_t> added, bool commitFollows) {
  hasOnlyNewLists = false;
  if (listnum >= numLists) GrowNumLists(listnum + std::min<uint64_t>(listnum, mostEmptyLists) + 1);
  Entry entry = GetEntry(listnum);
  std::span<const int32_t> old = GetElements(entry);
  uint32_t length = kept + static_cast<uint32_t>(added.size());
  if (length == 0) {
    entry = {};
  } else if (length <= entry.max && entry.offset >= committedPoolPos) {
    // Nobody else knows the area.
    std::ranges::copy(added, Area(entry.offset) + kept);
  } else if (length <= entry.max && kept + 2 >= entry.length && commitFollows) {
    // Only the last elements may be different.
    size_t common = std::min<size_t>(entry.length - kept, added.size());
    for (size_t i = 0; i < common; i++) {
      if (old[kept + i] == added[i]) continue;
      uint64_t position = areasStart + entry.offset + (kept + i) * sizeof(int32_t);
      AddChange(newEnds, true, position, {reinterpret_cast<const char*>(&added[i]), sizeof(int32_t)});
    }
    std::copy(added.begin() + common, added.end(), Area(entry.offset) + kept + common);
  } else {
    const uint32_t max = length + length / 2 + 1;
    const uint64_t area = TakeArea(max);
    old = GetElements(entry);  // it may lie elsewhere now
    std::ranges::copy(added, std::copy(old.begin(), old.begin() + kept, Area(area)));
    entry = {.offset = area, .max = max};
  }
  entry.length = length;
  SetEntry(listnum, entry);
}

void ListFiles::WriteWhole(uint32_t listnum, std::span<const int32_t> elements) {
  if (listnum >= numLists) GrowNumLists(listnum + uint64_t{1});
  Entry entry;
  if (!elements.empty()) {
    entry.length = entry.max = static_cast<uint32_t>(elements.size());
    entry.offset = TakeArea(entry.max);
    std::ranges::copy(elements, Area(entry.offset));
  }
  SetEntry(listnum, entry);
}

void ListFiles::GrowNumLists(uint64_t count) {
  for (; numLists < std::min<uint64_t>(count, UINT32_MAX); numLists++) {
    if (newEntries.size() >= mostNewBytes) WriteNewEntries();
    newEntries.resize(newEntries.size() + EntrySize());
    EncodeEntry({}, EntryPlace(numLists));
  }
}

uint64_t ListFiles::TakeArea(uint32_t max) {
  if ((newAreas.size() + max) * sizeof(int32_t) > mostNewBytes) WriteNewAreas();
  newAreas.resize(newAreas.size() + max);
  return std::exchange(poolPos, poolPos + uint64_t{max} * sizeof(int32_t));
}

void ListFiles::WriteNewEntries() {
  header->Append({newEntries.data(), newEntries.size()});
  newEntries.clear();
}

void ListFiles::WriteNewAreas() {
  lists->Append({reinterpret_cast<const char*>(newAreas.data()), newAreas.size() * sizeof(int32_t)});
  newAreas.clear();
}

void ListFiles::AddChange(Changes& changes, bool isInLists, uint64_t position, std::span<const char> bytes) {
  while (!bytes.empty()) {
    Change& change = changes.emplace_back();
    change.isInLists = isInLists;
    change.size = static_cast<uint32_t>(std::min(bytes.size(), sizeof change.bytes));
    change.position = position;
    std::copy_n(bytes.begin(), change.size, change.bytes);
    position += change.size;
    bytes = bytes.subspan(change.size);
  }
}

void ListFiles::Commit() {
  WriteNewAreas();
  WriteNewEntries();
  Changes changes = newEnds;
  char bytes[16];
  for (const auto& [listnum, entry] : written.GetSortedRecords()) {
    char* end = EncodeEntry(entry, bytes);
    AddChange(changes, false, HeaderSize() + listnum * EntrySize(), {bytes, end});
  }
  poolSize = std::max(poolSize, poolPos);
  AddChange(changes, false, 0, HeaderBytes());
  static_assert(sizeof(Change) == 32);
  if (!hasOnlyNewLists || written.GetNumRecords() > 0) headerSums->Forget();
  if (!hasOnlyNewLists) listSums->Forget();
  WriteTemporaryFile({reinterpret_cast<const char*>(changes.data()), changes.size() * sizeof(Change)},
                     directory + "changes.dat");

  newEnds.clear();
  written = {};
  committedPoolPos = poolPos;
  committedNumLists = numLists;
  ApplyChanges(changes);
  if (std::exchange(hasOnlyNewLists, true)) {
    headerSums->Extend(header->Size());
    listSums->Extend(lists->Size());
  }
}

void ListFiles::ApplyChanges(const Changes& changes) {
  for (const Change& change : changes) {
    MappedFile& file = change.isInLists ? *lists : *header;
    if (change.size > sizeof change.bytes || change.position + change.size > file.Size())
      throw DamagedFile("$lang_messages.ERROR_LISTS_DAMAGED", {directory});
    memcpy(file.Data() + change.position, change.bytes, change.size);
  }
  unlink((directory + "changes.dat").c_str());
}

// Finishes the commit of a process that was killed in the middle of it.
void ListFiles::RecoverChanges() {
  if (!FileExists(directory + "changes.dat")) return;  // somebody else was faster
  std::string bytes = ReadWholeFile(directory + "changes.dat");
  Changes changes(bytes.size() / sizeof(Change));
  memcpy(changes.data(), bytes.data(), changes.size() * sizeof(Change));
  header.emplace(directory + "header.dat", MappedFile::ReadWrite);
  lists.emplace(directory + "lists.dat", MappedFile::ReadWrite);
  ApplyChanges(changes);
}
