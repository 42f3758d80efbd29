/*
 * Turns blocks of parsed entries into the text of a parsing server's response, and such a text
 * back into a block. ParsedDataWriter collects records over several calls of Add, and Finish puts
 * the lists of items before them, one section for each field with items. ParsedDataReader reads
 * the sections first, since records name items only by their numbers. These numbers hold for one
 * response, while both sides remember the items themselves for longer. Writer and reader need the
 * same fields in the same order and the same ItemForm.
 */
#include "loading/parsing_servers/parsed_data.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "base/errors.h"
#include "config/log_fields.h"
#include "config/profile.h"

namespace {

constexpr std::string_view endOfItems = "items end";
constexpr std::string_view endOfSections = "all itemnums end";
constexpr std::string_view endOfRecords = "records end";
// Enough for an int64_t with 20 characters, or a double in "%.17g" with 24, and the NUL or comma
// behind it.
constexpr size_t longestNumber = 32;

// Plain items end at a NUL, as they do in a database.
std::string WriteItem(std::string_view item, ItemForm form) {
  if (form == ItemForm::Plain) return ReplaceAll(item.substr(0, item.find('\0')), "\n", "%0A");
  // The percent sign comes first, or it would escape the escapes: "50%" with a line end becomes
  // "50%25%0A", and not "50%25%250A".
  std::string text = ReplaceAll(item, "%", "%25");
  text = ReplaceAll(text, "\n", "%0A");
  // The length is given because a C string would end at the NUL and be empty.
  return ReplaceAll(text, {"\0", 1}, "%00");
}

char* WriteReal(char* at, double value) {
  // Whole numbers are written without a fraction or exponent. The limit keeps the cast defined and
  // turns away NaN and infinity.
  if (std::fabs(value) < 1e15) {
    const auto integer = static_cast<int64_t>(value);
    // Compares bits, since -0.0 == 0 is true and the sign would be lost.
    if (std::bit_cast<uint64_t>(static_cast<double>(integer)) == std::bit_cast<uint64_t>(value))
      return std::to_chars(at, at + longestNumber, integer).ptr;
  }
  int length = std::snprintf(at, longestNumber, "%.16g", value);
  // 16 digits do for 0.1, but turn 0.30000000000000004 into 0.3. Only when the text does not give
  // the same value back are 17 needed.
  if (std::strtod(at, nullptr) != value) length = std::snprintf(at, longestNumber, "%.17g", value);
  return at + length;
}

// The text up to the next line end, and moves behind that.
std::string_view TakeLine(std::string_view& data) {
  const size_t end = data.find('\n');
  // Every line has a line end, the last one too, so a missing one means that the response was cut
  // off.
  if (end == data.npos) throw PlainError("Invalid format of PARSED response from parsing server");
  const std::string_view line = data.substr(0, end);
  data.remove_prefix(end + 1);
  return line;
}

// Moves behind a number. Null when there is none.
template <class Number>
const char* ReadValue(const char* at, const char* end, Number& number) {
  // Also null for a number that is out of range. The variable then keeps its value, which
  // ReadRecord relies on.
  const std::from_chars_result result = std::from_chars(at, end, number);
  return result.ec == std::errc() ? result.ptr : nullptr;
}

}  // namespace

std::vector<SentField> GetSentFields(Profile& profile) {
  const LogFieldSet& logFields = profile.GetLogFields();
  const DatabaseFieldSet& set = profile.GetDatabaseFields();
  std::vector<SentField> fields;
  for (int i = 0; i < static_cast<int>(set.GetNumFields()); i++) {
    if (set.IsSessionField(i)) continue;
    const DatabaseFieldDef& field = set.GetField(i);
    const int source = logFields.FindField(field.GetLogFieldName());
    // Records have the time itself in front of the value of such a field.
    const bool hasTime = source != -1 && logFields.GetField(source).GetType() == LogFieldType::DateTime;
    fields.push_back({i, field.GetName(), field.GetType(), hasTime});
  }
  return fields;
}

ParsedDataWriter::ParsedDataWriter(const std::vector<SentField>& sentFields, ItemForm form)
    : form(form), line(2 * longestNumber * (sentFields.size() + 1)) {
  for (const SentField& field : sentFields) fields.push_back({field});
}

void ParsedDataWriter::UsePlan(std::shared_ptr<const EntryPlan> newPlan) {
  plan = std::move(newPlan);
  // The numbers of texts start from 0 again with a new plan, so the table for the old one is of no
  // use.
  itemsOfText.assign(plan->texts.size(), {});
  for (Field& field : fields) {
    for (size_t text = 0; text < plan->texts.size(); text++) {
      // A field gets its value either from a text, at a place among the fields which that text
      // decides, or from a number of the entry.
      const std::vector<int>& decided = plan->texts[text].fields;
      auto found = std::ranges::find(decided, field.sent.number);
      if (found == decided.end()) continue;
      field.text = text;
      field.placeInText = static_cast<size_t>(found - decided.begin());
    }
    auto number = std::ranges::find(plan->numbers, field.sent.number, &EntryPlan::Number::field);
    field.number = static_cast<size_t>(number - plan->numbers.begin());
  }
}

void ParsedDataWriter::ForgetItems(size_t text) {
  for (Field& field : fields) {
    if (field.text != text) continue;
    field.known.Clear();
    field.items = {};
    field.numbers.clear();
  }
}

void ParsedDataWriter::AddItems(const EntryBlock& block, size_t text) {
  const std::vector<int>& decided = plan->texts[text].fields;
  // Each text brings one item for each field that it decides, in turn. With two fields, items 0
  // and 1 are of the first text, 2 and 3 of the second.
  for (size_t i = 0; i < block.newItems[text].Size(); i++) {
    Field& field = *std::ranges::find(fields, decided[i % decided.size()], [](Field& f) { return f.sent.number; });
    const std::string_view item = block.newItems[text][i];
    const KnownTexts::Known known = field.known.Find(item);
    // The lists of items and numbers grow together with the known texts, so that one index fits
    // all three.
    if (known.isNew) {
      field.items.Add(item);
      field.numbers.push_back(0);
    }
    itemsOfText[text].push_back(known.number);
  }
}

// Items get their numbers when an entry first has them.
uint32_t ParsedDataWriter::GetItemNumber(Field& field, uint32_t item) {
  uint32_t& number = field.numbers[item];
  if (number != 0) return number;
  // Number 1 is the empty item at the head of each list that is not empty, so used items start at
  // 2: "1=", "2=GET", "3=POST".
  if (field.used.empty()) field.section += "1=\n";
  field.used.push_back(item);
  number = static_cast<uint32_t>(field.used.size()) + 1;
  field.section += std::to_string(number) + "=" + WriteItem(field.items[item], form) + "\n";
  return number;
}

char* ParsedDataWriter::WriteValue(char* at, Field& field, const uint32_t* texts, const EntryBlock::Number* numbers) {
  if (field.sent.type == DatabaseFieldType::Int)
    return std::to_chars(at, at + longestNumber, numbers[field.number].integer).ptr;
  if (field.sent.type == DatabaseFieldType::Float) return WriteReal(at, numbers[field.number].real);
  // The table has a row for each text and a column for each field that it decides. For text 3 of a
  // plan with two fields, the second field is at 3 * 2 + 1 = 7.
  const size_t place = texts[field.text] * plan->texts[field.text].fields.size() + field.placeInText;
  return std::to_chars(at, at + longestNumber, GetItemNumber(field, itemsOfText[field.text][place])).ptr;
}

void ParsedDataWriter::Add(const EntryBlock& block) {
  if (plan != block.plan) UsePlan(block.plan);
  for (size_t text = 0; text < itemsOfText.size(); text++) {
    if (block.beginAnew[text]) {
      itemsOfText[text].clear();
      // Records that are waiting for Finish refer to these items by number, so they can be
      // forgotten only when there are none.
      if (records.empty()) ForgetItems(text);
    }
    AddItems(block, text);
  }
  for (size_t entry = 0; entry < block.numEntries; entry++) {
    // Nothing checks the length here: the constructor has made room for two numbers per field, and
    // for one field more.
    char* at = line.data();
    for (Field& field : fields) {
      if (at != line.data()) *at++ = ',';
      if (field.sent.hasTime) {
        at = std::to_chars(at, at + longestNumber, block.times[entry]).ptr;
        *at++ = ',';
      }
      at = WriteValue(at, field, block.GetTexts(entry), block.GetNumbers(entry));
    }
    *at++ = '\n';
    records.append(line.data(), at);
  }
}

std::string ParsedDataWriter::Finish() {
  std::string data;
  for (Field& field : fields) {
    if (!field.sent.HasItems()) continue;
    data.append(field.sent.name).append("\n").append(field.section).append(endOfItems).append("\n");
    // Only the numbers are taken back. The items stay known, and get new numbers and a line in the
    // next section when an entry has them again.
    for (uint32_t item : field.used) field.numbers[item] = 0;
    field.used.clear();
    field.section.clear();
  }
  data.append(endOfSections).append("\n").append(records).append(endOfRecords).append("\n");
  records.clear();
  return data;
}

ParsedDataReader::ParsedDataReader(const std::vector<SentField>& sentFields, ItemForm form)
    : form(form), plan(std::make_shared<EntryPlan>()) {
  for (const SentField& field : sentFields) {
    // The index of the text that is added next, if the field has items. In this plan each item is
    // a text of its own, deciding a single field.
    fields.push_back({field, plan->texts.size()});
    if (field.HasItems()) {
      plan->texts.push_back({-1, std::string_view::npos, {field.number}});
    } else {
      plan->numbers.push_back(
          {field.number, field.type == DatabaseFieldType::Float ? NumberKind::Real : NumberKind::Integer});
    }
  }
}

// One section, whose name has been read.
void ParsedDataReader::ReadItems(std::string_view& data, EntryBlock& block) {
  const std::string_view name = TakeLine(data);
  auto field = std::ranges::find_if(fields, [&](const Field& f) { return f.sent.name == name && f.sent.HasItems(); });
  if (field == fields.end()) {
    throw PlainError("Parsing server returned itemnums list for unknown database field '" + std::string(name) + "'");
  }
  // An item takes more than one byte, so no valid number exceeds the bytes that are left. This
  // bounds the resize below.
  const size_t mostItems = data.size();
  for (std::string_view line = TakeLine(data); line != endOfItems; line = TakeLine(data)) {
    size_t number = 0;
    const char* behind = ReadValue(line.data(), line.data() + line.size(), number);
    if (!behind || !line.substr(behind - line.data()).starts_with('=') || number == 0 || number > mostItems)
      throw PlainError("Invalid format of PARSED response from parsing server");
    std::string_view item = line.substr(behind + 1 - line.data());
    std::string decoded;
    // The decoded string must live as long as the view of it, until the item has been added.
    if (form == ItemForm::Escaped && Contains(item, '%')) item = decoded = UrlDecode(item);

    const KnownTexts::Known known = field->known.Find(item);
    if (known.isNew) block.newItems[field->text].Add(item);
    if (number >= field->items.size()) field->items.resize(number + 1);
    // Leads from the number in this response to that of the text in the block, plus 1, so that 0
    // means a number that was not listed. If item 5 is known as text 7, items[5] is 8.
    field->items[number] = known.number + 1;
  }
}

// Returns the place behind the record, or null when it makes no sense.
const char* ParsedDataReader::ReadRecord(const char* at, const char* end, EntryBlock& block) const {
  // Makes room for one entry, which is filled in the order of the fields, the order in which the
  // constructor built the plan.
  uint32_t* text = block.AddTexts();
  EntryBlock::Number* number = block.AddNumbers();
  int64_t time = 0;
  for (const Field& field : fields) {
    if (&field != &fields.front() && (at == end || *at++ != ',')) return nullptr;
    if (field.sent.hasTime) {
      at = ReadValue(at, end, time);
      if (!at || at == end || *at++ != ',') return nullptr;
    }
    if (field.sent.type == DatabaseFieldType::Int) {
      at = ReadValue(at, end, number++->integer);
    } else if (field.sent.type == DatabaseFieldType::Float) {
      at = ReadValue(at, end, number++->real);
    } else {
      size_t item = 0;
      at = ReadValue(at, end, item);
      // After a failed read the item is still 0, which ReadItems never accepts as a number, so
      // this catches it as well.
      if (item >= field.items.size() || field.items[item] == 0) return nullptr;
      *text++ = field.items[item] - 1;
    }
    if (!at) return nullptr;
  }
  block.times.push_back(time);
  block.numEntries++;
  return at != end && *at == '\n' ? at + 1 : nullptr;
}

EntryBlock ParsedDataReader::Read(std::string_view data) {
  EntryBlock block;
  block.plan = plan;
  block.newItems.resize(plan->texts.size());
  // When one field has no room for more texts, all begin anew together, and the block says so to
  // whoever keeps its items.
  beginsAnew = beginsAnew || std::ranges::any_of(fields, [](const Field& field) { return field.known.IsFull(); });
  block.beginAnew.assign(plan->texts.size(), beginsAnew);
  for (Field& field : fields) {
    if (beginsAnew) field.known.Clear();
    field.items.clear();
  }
  beginsAnew = false;

  while (!data.starts_with(endOfSections)) ReadItems(data, block);
  TakeLine(data);
  const char* at = data.data();
  const char* end = at + data.size();
  // Ends for a cut off response too: at the end of the data ReadRecord finds no value and returns
  // null.
  while (!std::string_view(at, end).starts_with(endOfRecords)) {
    at = ReadRecord(at, end, block);
    if (!at) throw PlainError("Invalid record in PARSED response from parsing server");
  }
  return block;
}
