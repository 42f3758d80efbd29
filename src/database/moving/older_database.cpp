#include "database/moving/older_database.h"

#include <algorithm>
#include <charconv>

#include "base/directories.h"
#include "base/errors.h"
#include "base/files.h"
#include "config/database_fields.h"
#include "config/node_access.h"
#include "database/database_place.h"

// The folder main/ of earlier versions. All numbers are little-endian.
//
//   config                    the fields with which the data was stored
//   info.cfg                  what is known of the log data
//   items/<field>/            the items of a field, as ItemNums has them
//   main_table/<n>/table.dat  the log entries, n = 0, 1, 2 ...
//
// An entry has a slot for each field, in their order:
//
//   float    8 bytes, at a multiple of 8
//   unique   8 bytes, at a multiple of 4; the item stands in the first 4
//   others   4 bytes, at a multiple of 4: an item or a number. That of date and time has the seconds since 1970.
//
// Nothing stands behind the last slot. Version 7 has none for the fields of sessions, and version 8 has. What else the
// folder holds follows from the entries.

namespace {

// Whether the items of a host field are packed: then the empty text, which is the first one, has a byte in front.
bool ArePacked(const std::string& directory) {
  ItemNums items(directory, ItemRules{}, true);
  const char* first = items.GetItemFromNum(1);
  return first && *first != '\0';
}

std::unique_ptr<ItemNums> OpenItems(const std::string& directory) {
  return std::make_unique<ItemNums>(directory, ItemRules{.packsIpAddresses = ArePacked(directory)}, true);
}

std::vector<std::string> FindSegments(const std::string& mainTable) {
  size_t count = 0;
  for (const DirectoryEntry& entry : ListDirectoryEntries(mainTable)) {
    size_t number = 0;
    const char* const end = entry.name.data() + entry.name.size();
    if (std::from_chars(entry.name.data(), end, number).ptr == end) count = std::max(count, number + 1);
  }
  if (count == 0) throw Error("$lang_messages.ERROR_NO_OLDER_DATABASE", {mainTable});
  std::vector<std::string> segments;
  for (size_t n = 0; n < count; n++) {
    segments.push_back(mainTable + "/" + std::to_string(n) + "/table.dat");
    if (!FileExists(segments.back())) throw Error("$lang_messages.ERROR_OLDER_FILE_MISSING", {segments.back()});
  }
  return segments;
}

}  // namespace

OlderProfile::OlderProfile(const Profile& current, const std::string& directory)
    : node(CopyProfileFor(current, directory)), profile(node.get()) {
  profile.GetDatabaseInfo().LoadConfigSnapshot();
}

OlderDatabase::OlderDatabase(Profile& olderProfile)
    : fields(olderProfile.GetDatabaseFields()), segments(FindSegments(olderProfile.GetMainDirectory() + "main_table")) {
  for (size_t field = 0; field < fields.GetNumFields(); field++)
    items.push_back(OpenItems(olderProfile.GetMainDirectory() + "items/" + fields.GetField(field).GetName()));
  if (fields.GetNumFields() == 0)
    throw Error("$lang_messages.ERROR_OLDER_CONFIG_DAMAGED", {olderProfile.GetMainDirectory() + "config"});
  const Layout shortLayout = MakeLayout(false), longLayout = MakeLayout(true);
  layout = CountGoodEntries(longLayout) > CountGoodEntries(shortLayout) ? longLayout : shortLayout;
}

OlderDatabase::Layout OlderDatabase::MakeLayout(bool hasSessionFields) const {
  Layout made{.offsets = std::vector<size_t>(fields.GetNumFields())};
  size_t& end = made.entrySize;
  for (size_t field = 0; field < fields.GetNumFields(); field++) {
    if (!hasSessionFields && fields.IsSessionField(static_cast<int>(field))) continue;
    const DatabaseFieldType type = fields.GetField(field).GetType();
    const size_t alignment = type == DatabaseFieldType::Float ? 8 : 4;
    made.offsets[field] = (end + alignment - 1) / alignment * alignment;
    end = made.offsets[field] + (type == DatabaseFieldType::Float || type == DatabaseFieldType::Unique ? 8 : 4);
  }
  return made;
}

// How many of the first entries have only items that exist. With the wrong layout that is hardly any.
size_t OlderDatabase::CountGoodEntries(const Layout& tried) const {
  constexpr uint64_t enough = 1'000;
  size_t count = 0;
  ReadEntries(segments[0], tried, enough, [&](const char* entry) {
    bool isGood = true;
    for (int field = 0; field < static_cast<int>(fields.GetNumFields()); field++) {
      if (!fields.GetField(field).HasItemNums() || fields.IsSessionField(field) || field == fields.Numbers().dateTime)
        continue;
      isGood &= Read<uint32_t>(entry, tried, field) <= items[field]->GetNumItems();
    }
    count += isGood;
  });
  return count;
}

uint64_t OlderDatabase::GetNumEntries() const {
  uint64_t count = 0;
  for (const std::string& path : segments) count += GetFileSize(path) / layout.entrySize;
  return count;
}

// A part of an entry at the end of a file does not count.
void OlderDatabase::ReadEntries(const std::string& path, const Layout& ofFile, uint64_t mostEntries,
                                const std::function<void(const char*)>& body) const {
  constexpr size_t entriesAtOnce = 16'384;
  std::vector<char> buffer(entriesAtOnce * ofFile.entrySize);
  const ScopedFile file(OpenFile(path, "rb"));
  while (const size_t count = fread(buffer.data(), ofFile.entrySize, entriesAtOnce, file)) {
    for (size_t i = 0; i < count; i++) {
      if (mostEntries-- == 0) return;
      body(buffer.data() + i * ofFile.entrySize);
    }
  }
  if (ferror(file)) throw Error("$lang_messages.ERROR_READ_FILE", {path});
}

void OlderDatabase::ForEachEntry(const std::function<void(const char* entry)>& body) const {
  for (const std::string& path : segments) ReadEntries(path, layout, UINT64_MAX, body);
}
