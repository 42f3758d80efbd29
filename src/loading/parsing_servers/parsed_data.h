#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "config/database_fields.h"
#include "loading/entry_block.h"
#include "loading/known_texts.h"

// The entries of some log lines as the text that parsing servers send:
//
//   page                  for each field that has items: its name,
//   1=                    its items, numbered for this text alone; the first is the empty text,
//   2=/docs/{default}
//   items end             and this line
//   all itemnums end
//   1709267106,2,17       for each entry the values of all fields: numbers as they are, items by their numbers; in
//   1709267109,2,0        front of a date and time it stands in seconds since 1970, too
//   records end

// A field of the database. Those of sessions do not travel.
struct SentField {
  int number;
  std::string name;
  DatabaseFieldType type;
  bool hasTime;  // the seconds stand in front of the value

  bool HasItems() const { return type != DatabaseFieldType::Int && type != DatabaseFieldType::Float; }
};
std::vector<SentField> GetSentFields(Profile& profile);

// A line end in an item travels as "%0A", which items may hold as well. Where both sides agree on it, "%" is escaped,
// too.
enum class ItemForm : bool { Plain, Escaped };

class ParsedDataWriter {
 public:
  ParsedDataWriter(const std::vector<SentField>& fields, ItemForm form);

  // The blocks of one packer, in their order.
  void Add(const EntryBlock& block);
  // The text for the entries since the last call.
  std::string Finish();

 private:
  struct Field {
    SentField sent;
    KnownTexts known{};               // all items that came
    TextList items{};                 // the same, by their place
    std::vector<uint32_t> numbers{};  // the same, in the text at hand; 0: it does not have them yet
    std::vector<uint32_t> used{};     // the places of those that it has
    std::string section{};
    // Where an entry has its value: in a text of the plan, which decides about several fields, or among its numbers.
    size_t text = 0, placeInText = 0, number = 0;
  };

  void UsePlan(std::shared_ptr<const EntryPlan> newPlan);
  void ForgetItems(size_t text);
  void AddItems(const EntryBlock& block, size_t text);
  uint32_t GetItemNumber(Field& field, uint32_t item);
  char* WriteValue(char* at, Field& field, const uint32_t* texts, const EntryBlock::Number* numbers);

  ItemForm form;
  std::vector<Field> fields;
  std::shared_ptr<const EntryPlan> plan;
  std::vector<std::vector<uint32_t>> itemsOfText;  // places of the items that follow from each text of the packer
  std::vector<char> line;                          // long enough for any record
  std::string records;
};

// Makes of each such text a block, as a packer would.
class ParsedDataReader {
 public:
  ParsedDataReader(const std::vector<SentField>& fields, ItemForm form);

  // Raises when the text is anything else. Then the reader is of no more use.
  EntryBlock Read(std::string_view data);
  // The last block is lost: those that follow do not refer to its items.
  void BeginAnew() { beginsAnew = true; }

 private:
  struct Field {
    SentField sent;
    size_t text = 0;                // of the plan
    KnownTexts known{};             // items that came in this text or one before it
    std::vector<uint32_t> items{};  // by their numbers in the text at hand: one more than their number in `known`
  };

  void ReadItems(std::string_view& data, EntryBlock& block);
  const char* ReadRecord(const char* at, const char* end, EntryBlock& block) const;

  ItemForm form;
  std::vector<Field> fields;
  std::shared_ptr<EntryPlan> plan;  // each field for itself
  bool beginsAnew = true;
};
