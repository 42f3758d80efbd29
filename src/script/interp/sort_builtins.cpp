// Sorting the subnodes of a node.

#include <algorithm>
#include <cmath>

#include "base/dates.h"
#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "script/interp/builtin.h"

namespace {

enum class SortType { Integer, Float, Alphabetical, Chronological };

// "field:NAME,TYPE,DIRECTION". The field "value" stands for the subnodes' own values.
struct SortMethod {
  std::string_view field;
  SortType type;
  bool ascending;
  bool expand;  // compare texts such as "$lang_stats.hits" as the user sees them
};

// A number or a text, depending on the type. What has no place in the order, such as a date that is none, is a number
// below all others.
struct SortKey {
  double number = 0;
  std::string text;

  auto operator<=>(const SortKey&) const = default;
};

struct SortedNode {
  SortKey key;
  ConfigNode* node;
};

}  // namespace

[[noreturn]] static void RaiseSortError(Call&, const char* message, const char* parameter, std::string_view value) {
  throw Error(message).With(parameter, value);
}

static SortType ParseSortType(Call& call, std::string_view name) {
  if (name == "integer") return SortType::Integer;
  if (name == "float") return SortType::Float;
  if (name == "alphabetical") return SortType::Alphabetical;
  if (name == "chronological") return SortType::Chronological;
  RaiseSortError(call, "Evaluation error: $lang_messages.ERROR_UNKNOWN_SORT_TYPE", "type", name);
}

static SortMethod ParseSortMethod(Call& call, std::string_view text) {
  constexpr std::string_view prefix = "field:";
  if (!text.starts_with(prefix))
    RaiseSortError(call, "Evaluation error: $lang_messages.ERROR_UNKNOWN_SORT_METHOD", "method", text);
  size_t typeStart = text.find(',', prefix.size());
  size_t directionStart = typeStart == text.npos ? text.npos : text.find(',', typeStart + 1);
  if (directionStart == text.npos)
    RaiseSortError(call, "Evaluation error: $lang_messages.ERROR_INVALID_FIELD_SORT_SYNTAX", "method", text);

  SortMethod method;
  method.field = text.substr(prefix.size(), typeStart - prefix.size());
  method.type = ParseSortType(call, text.substr(typeStart + 1, directionStart - typeStart - 1));
  method.ascending = text.substr(directionStart + 1) == "ascending";
  method.expand = !call.Has(2) || call.Bool(2);
  bool isCounted = method.field == "hour_of_day" || method.field == "day_of_week";
  if (method.type == SortType::Chronological && isCounted) method.type = SortType::Integer;
  return method;
}

// Compares without regard to case, and bytes from 128 on come before the letters.
static std::string AlphabeticalKey(std::string text) {
  for (char& c : text) {
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c + ('a' - 'A'));
    c = static_cast<char>(c ^ 0x80);
  }
  return text;
}

// A date and time of 20 characters, or one with a second date in the middle: "05/Mar/2024_..." and its time at the end.
static double ChronologicalKey(std::string_view text) {
  if (text.size() < 20) return -1;
  if (text[11] != '_') return static_cast<double>(ParseDateTimeToEpoch(text));
  std::string dateTime(text.substr(0, 11));
  dateTime += ' ';
  if (text.size() > 23) dateTime += text.substr(23, 8);
  return static_cast<double>(ParseDateTimeToEpoch(dateTime));
}

static SortKey GetSortKey(const SortMethod& method, ConfigNode* value) {
  switch (method.type) {
    case SortType::Integer:
      return {static_cast<double>(Value::Of(value).Int64()), {}};
    case SortType::Float: {
      double number = value->GetFloatValue();
      return {std::isnan(number) ? -INFINITY : number, {}};
    }
    case SortType::Chronological:
      return {ChronologicalKey(value->GetText()), {}};
    case SortType::Alphabetical:
      break;
  }
  return {0, AlphabeticalKey(method.expand ? GetShownText(value) : std::string(value->GetText()))};
}

static Value Sort(Call& call) {
  ConfigNode* node = call.Node(0);
  std::string_view methodText = call.Text(1);
  const std::vector<ConfigNode*>& subnodes = node->Subnodes();
  if (subnodes.empty()) return {};

  SortMethod method = ParseSortMethod(call, methodText);
  std::vector<SortedNode> sorted;
  sorted.reserve(subnodes.size());
  for (ConfigNode* subnode : subnodes) {
    ConfigNode* value = method.field == "value" ? subnode : subnode->FindSubnode(method.field);
    if (!value) throw PlainError("Subnode " + std::string(method.field) + " not found in first node of data");
    sorted.push_back({GetSortKey(method, value), subnode});
  }
  std::stable_sort(sorted.begin(), sorted.end(), [&](const SortedNode& a, const SortedNode& b) {
    return method.ascending ? a.key < b.key : b.key < a.key;
  });

  std::vector<ConfigNode*> order;
  order.reserve(sorted.size());
  for (const SortedNode& entry : sorted) order.push_back(entry.node);
  node->ReorderSubnodes(std::move(order));
  node->MarkModified();
  return {};
}

static const BuiltinFamily sortBuiltins{{"sort", Sort}};
