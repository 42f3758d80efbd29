/*
 * Takes query strings apart into fields, changes them and writes them as addresses again. The
 * table of names decides both what belongs to an address and in which order it is written.
 * ParseAddress leaves out other names and reduces repeated ones, while ParseForm keeps all that
 * was sent. MergeFormFields starts from the address in "v" and lays the fields of the form over
 * it; its result is in no special order until BuildAddress sorts it.
 */
#include "web/view_address.h"

#include <algorithm>

#include "base/sstring.h"
#include "config/web_text.h"

namespace {

// All that an address may hold, in its order.
constexpr std::string_view names[] = {
    "dp",                                    // the page; without it, the profiles
    "p",    "r",                             // profile and report
    "d",    "f",       "in",  "find",        // which entries: dates, filters, the item gone into, part of a name
    "n",    "s",       "at",  "rows",  "c",  // how a report shows them
    "open", "through", "m",   "begin", "as",   "graph", "saved",
    "task", "user",    "job", "path",  "file", "doc",              // what other pages are about
    "v",    "from",    "to",  "field", "how",  "value", "column",  // of forms only, see MergeFormFields
};

// Those that may occur several times.
constexpr std::string_view lists[] = {"f", "c", "open", "column"};

// Those that name a text of the log, which may have tabs and several lines.
constexpr std::string_view textsOfLog[] = {"f", "in"};

// For an unknown name this is the size of the table, which ParseAddress tests for. MergeFormFields
// compares with the place of "v", so a name added behind "v" counts as one of forms only.
size_t GetPlace(std::string_view name) {
  return std::ranges::find(names, name) - std::begin(names);
}

// Cuts the piece off the caller's text, which becomes empty when there is no divider. The piece
// points into the same characters.
std::string_view TakePiece(std::string_view& text, char divider) {
  const size_t end = text.find(divider);
  const std::string_view piece = text.substr(0, end);
  text.remove_prefix(end == text.npos ? text.size() : end + 1);
  return piece;
}

std::string Decode(std::string_view text) {
  // Blanks come first, so that an encoded plus survives: "1%2B1+x" becomes "1+1 x".
  std::string value = UrlDecode(ReplaceAll(text, "+", " "));
  std::erase(value, '\0');
  return value;
}

// Divides before it decodes, so "f=a%26b" is one field with the value "a&b". Only the first "="
// divides: "f=a=b" has the value "a=b".
AddressFields ParseFields(std::string_view text) {
  AddressFields fields;
  while (!text.empty()) {
    std::string_view piece = TakePiece(text, '&');
    std::string name = Decode(TakePiece(piece, '='));
    if (!name.empty()) fields.emplace_back(std::move(name), Decode(piece));
  }
  return fields;
}

// "-dp+report+-p+site" and "view+site"
AddressFields ParseWords(std::string_view query) {
  std::vector<std::string> words;
  while (!query.empty()) {
    if (const std::string_view word = TakePiece(query, '+'); !word.empty()) words.push_back(Decode(word));
  }
  if (words.size() > 1 && words[0] == "view") return {{"dp", "report"}, {"p", words[1]}};
  AddressFields fields;
  // Goes by pairs. A last word without a partner is dropped, and a pair that does not begin with
  // "-" is skipped whole.
  for (size_t i = 0; i + 1 < words.size(); i += 2) {
    if (words[i].starts_with('-')) fields.emplace_back(words[i].substr(1), words[i + 1]);
  }
  return fields;
}

// Of any other name the last value counts, for everybody who reads the address.
void KeepLastValues(AddressFields& fields) {
  // Runs backwards, so the first one met is the last one given: "p=a&f=1&p=b" keeps p=b and f=1,
  // and turning them round gives f=1, p=b.
  AddressFields kept;
  for (auto field = fields.rbegin(); field != fields.rend(); ++field) {
    const bool isList = std::ranges::find(lists, field->first) != std::end(lists);
    const bool isKnown = std::ranges::find(kept, field->first, &AddressFields::value_type::first) != kept.end();
    if (isList || !isKnown) kept.push_back(std::move(*field));
  }
  std::ranges::reverse(kept);
  fields = std::move(kept);
}

void Remove(AddressFields& fields, std::string_view name) {
  std::erase_if(fields, [&](const auto& field) { return field.first == name; });
}

// A missing field and an empty one look the same.
std::string Find(const AddressFields& fields, std::string_view name) {
  const auto found = std::ranges::find(fields, name, &AddressFields::value_type::first);
  return found == fields.end() ? "" : found->second;
}

// "2026-09-01~2026-09-30", in whatever order the days were given; one day alone when there is only one.
std::string JoinDates(std::string from, std::string to) {
  if (from.empty() || to.empty() || from == to) return from.empty() ? to : from;
  // Comparing as text gives the order of days, because year, month and day follow each other with
  // fixed widths.
  if (to < from) std::swap(from, to);
  return from + "~" + to;
}

}  // namespace

AddressFields ParseForm(std::string_view text) {
  AddressFields fields = ParseFields(text);
  // Pairs go first, otherwise "\r\n" would become two line feeds.
  for (auto& [name, value] : fields) value = ReplaceAll(ReplaceAll(value, "\r\n", "\n"), "\r", "\n");
  return fields;
}

std::optional<AddressFields> ParseAddress(std::string_view query) {
  const bool hasWords = query.find('=') == query.npos && query.find('+') != query.npos;
  AddressFields fields = hasWords ? ParseWords(query) : ParseFields(query);
  // Before the test for control characters, so that a strange field appended by others can't spoil
  // the whole address.
  std::erase_if(fields, [](const auto& field) { return GetPlace(field.first) == std::size(names); });
  for (const auto& [name, value] : fields) {
    const bool isOfLog = std::ranges::find(textsOfLog, name) != std::end(textsOfLog);
    if (!isOfLog && HasControlCharacter(value)) return std::nullopt;
  }
  KeepLastValues(fields);
  return fields;
}

std::string BuildAddress(const AddressFields& fields) {
  AddressFields ordered = fields;
  // Must be stable: several filters or columns keep their order among themselves.
  std::ranges::stable_sort(ordered, {}, [](const auto& field) { return GetPlace(field.first); });
  std::string address;
  for (const auto& [name, value] : ordered) {
    address += (address.empty() ? "?" : "&") + name + "=" + EncodeForAddress(value);
  }
  // An empty reference would keep the query of the present page; "?" alone clears it.
  return address.empty() ? "?" : address;
}

AddressFields ChangeAddress(const AddressFields& fields, std::string_view changes) {
  AddressFields changed = fields;
  while (!changes.empty()) {
    std::string_view piece = TakePiece(changes, '&');
    const char sign = piece.starts_with('+') || piece.starts_with('-') ? piece[0] : '=';
    if (sign != '=') piece.remove_prefix(1);
    const std::string name(TakePiece(piece, '='));
    AddressFields::value_type field(name, Decode(piece));
    // Removes all values of the name, so "c=a&c=b" leaves only b, while "c=a&+c=b" sets both. An
    // empty value is not added, so "at=" just removes.
    if (sign == '=') Remove(changed, name);
    if (sign == '-') {
      std::erase(changed, field);
    } else if (!field.second.empty() && std::ranges::find(changed, field) == changed.end()) {
      changed.push_back(std::move(field));
    }
  }
  return changed;
}

std::optional<AddressFields> MergeFormFields(const AddressFields& fields) {
  if (std::ranges::find(fields, "v", &AddressFields::value_type::first) == fields.end()) return std::nullopt;
  std::string present = Find(fields, "v");
  if (present.starts_with('?')) present.erase(0, 1);
  AddressFields merged = ParseAddress(present).value_or(AddressFields());
  Remove(merged, "at");  // the first row of another list means nothing here

  std::string_view replaced;
  for (const auto& [name, value] : fields) {
    if (GetPlace(name) >= GetPlace("v")) continue;
    // Only the first of a run clears the name: "r=x&c=a&c=b" keeps both c. Fields of one name must
    // therefore stand together.
    if (name != std::exchange(replaced, name)) Remove(merged, name);
    if (!value.empty()) merged.emplace_back(name, value);
  }
  const std::string dates = JoinDates(Find(fields, "from"), Find(fields, "to"));
  if (!dates.empty()) {
    Remove(merged, "d");
    merged.emplace_back("d", dates);
  }
  if (const std::string value = Find(fields, "value"); !value.empty()) {
    // Joins the filters already there, for example as "page~in~/shop/".
    merged.emplace_back("f", Find(fields, "field") + "~" + Find(fields, "how") + "~" + value);
  }
  // Done once before the loop, so that the chosen columns do not remove each other.
  if (!Find(fields, "column").empty()) Remove(merged, "c");
  for (const auto& [name, value] : fields) {
    if (name == "column") merged.emplace_back("c", value);
  }
  return merged;
}
