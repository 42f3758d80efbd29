// Comparing, searching, cutting and rewriting of texts. Everything counts and compares bytes.

#include <algorithm>
#include <charconv>

#include "base/split_string.h"
#include "config/config_node.h"
#include "script/interp/builtin.h"

// The value borrows a literal, so no text is allocated for a result.
static Value TrueOrFalse(bool condition) {
  return Value::Borrowed(condition ? "true" : "false");
}

// Shared by the comparisons and searches below, which differ only in their test and trace message.
// The test receives the first argument on the left, so its order matters for all but equality.
template <class Test>
static Value TestTexts(Call& call, const char* message, Test test) {
  std::string_view left = call.Text(0);
  std::string_view right = call.Text(1);
  Value result = TrueOrFalse(test(left, right));
  if (call.Tracing()) call.Trace(message, {left, right, result.Text(call.ctx)});
  return result;
}

static Value Equal(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_STRING_EQUAL", std::equal_to<>());
}
static Value NotEqual(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_STRING_NOT_EQUAL", std::not_equal_to<>());
}
static Value LessThan(Call& call) {
  // Bytes are ordered as unsigned numbers and a prefix comes before the longer text: "10" is less
  // than "9", "Z" less than "a", and "ab" less than "abc".
  return TestTexts(call, "$lang_messages.MSG_STRING_LESS_THAN", std::less<>());
}
static Value LessThanOrEqual(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_STRING_LESS_THAN_OR_EQUAL", std::less_equal<>());
}
static Value GreaterThan(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_STRING_GREATER_THAN", std::greater<>());
}
static Value GreaterThanOrEqual(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_STRING_GREATER_THAN_OR_EQUAL", std::greater_equal<>());
}

static Value StartsWith(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_VALUE1_STARTS_WITH_VALUE2",
                   [](std::string_view text, std::string_view prefix) { return text.starts_with(prefix); });
}
static Value EndsWith(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_VALUE1_ENDS_WITH_VALUE2",
                   [](std::string_view text, std::string_view suffix) { return text.ends_with(suffix); });
}
// An empty second text is contained in every text, just as it starts and ends every text in the
// two tests above.
static Value Contains(Call& call) {
  return TestTexts(call, "$lang_messages.MSG_VALUE1_CONTAINS_VALUE2",
                   [](std::string_view text, std::string_view part) { return text.find(part) != text.npos; });
}

static Value ReplaceEvery(Call& call) {
  std::string_view text = call.Text(0);
  std::string_view part = call.Text(1);
  std::string result = ReplaceAll(text, part, call.Text(2));
  if (call.Tracing()) call.Trace("$lang_messages.MSG_REPLACE_ALL", {result});
  return result;
}

// Replaces the occurrence of the second argument that starts at this place, if there is one.
static std::string ReplaceAt(Call& call, size_t place) {
  std::string result(call.Text(0));
  // The place must come from a search for the second argument in the first, because as many bytes
  // as that argument has are cut out there. Without an occurrence the copy is returned unchanged.
  if (place != std::string::npos) result.replace(place, call.Text(1).size(), call.Text(2));
  return result;
}

// With "a-b-c", "-" and "+" the place is 1 and the result "a+b-c". An empty second argument is
// found at 0, so the third is put in front.
static Value ReplaceFirst(Call& call) {
  std::string_view text = call.Text(0);
  std::string result = ReplaceAt(call, text.find(call.Text(1)));
  if (call.Tracing()) call.Trace("$lang_messages.MSG_REPLACE_FIRST", {result});
  return result;
}

// Searches from the end: "a-b-c", "-" and "+" give place 3 and "a-b+c". An empty second argument
// is found at the end, so the third is appended.
static Value ReplaceLast(Call& call) {
  std::string_view text = call.Text(0);
  std::string result = ReplaceAt(call, text.rfind(call.Text(1)));
  if (call.Tracing()) call.Trace("$lang_messages.MSG_REPLACE_LAST", {result});
  return result;
}

static Value Length(Call& call) {
  // A letter that takes two bytes in UTF-8 counts as 2.
  return std::to_string(call.Text(0).size());
}

// A start outside the text counts as the nearest end of it, a negative length as 0.
static Value Substring(Call& call) {
  std::string_view text = call.Text(0);
  // A negative start is raised to 0 while it is still signed; converted first, it would become a
  // huge number and select the end. The upper limit keeps substr from throwing.
  size_t start = std::min<size_t>(std::max(call.Int(1), 0), text.size());
  if (!call.Has(2)) return text.substr(start);
  // The length may reach past the end: "abcdef" with start 4 and length 10 gives "ef".
  return text.substr(start, std::max(call.Int(2), 0));
}

// -1 when the part does not occur.
static int32_t PlaceOrNone(size_t place) {
  return place == std::string_view::npos ? -1 : static_cast<int32_t>(place);
}

static Value Index(Call& call) {
  std::string_view text = call.Text(0);
  std::string_view part = call.Text(1);
  // The optional start only limits the search, and the result still counts from the beginning of
  // the text: "banana", "an" and 2 give 3. A start beyond the end gives -1.
  return PlaceOrNone(text.find(part, call.Has(2) ? std::max(call.Int(2), 0) : 0));
}

static Value LastIndex(Call& call) {
  std::string_view text = call.Text(0);
  // The place is returned as a text of digits, whereas index returns the number itself.
  return std::to_string(PlaceOrNone(text.rfind(call.Text(1))));
}

// Moves the letters of one range by a fixed distance: for lowercase, 'A' (65) plus 32 becomes 'a'
// (97). Other bytes, including those of accented letters in UTF-8, stay as they are.
template <char first, char last, int distance>
static Value ShiftLetters(Call& call) {
  std::string text(call.Text(0));
  for (char& c : text) {
    if (c >= first && c <= last) c = static_cast<char>(c + distance);
  }
  return text;
}

// The pieces become the subnodes "0", "1", ... of the result. Subnodes that it had beyond them stay.
static Value Split(Call& call) {
  std::string_view text = call.Text(0);
  std::string_view divider = call.Text(1);
  ConfigNode* result = call.NodeToFill(2);
  result->SetStringValue("");
  unsigned number = 0;
  for (const sstring& piece : SplitString(text, divider)) {
    // The pieces "a", "b" and "c" go to "0", "1" and "2"; a subnode that exists already is reused
    // and gets the new text.
    result->GetSubnodeByPath(std::to_string(number++), IfMissing::Create)->SetStringValue(piece);
  }
  result->MarkModified(true, true);
  return {};
}

static const PureBuiltinFamily stringsBuiltins{
    {"string_equal", Equal},
    {"string_not_equal", NotEqual},
    {"string_less_than", LessThan},
    {"string_less_than_or_equal", LessThanOrEqual},
    {"string_greater_than", GreaterThan},
    {"string_greater_than_or_equal", GreaterThanOrEqual},
    {"starts_with", StartsWith},
    {"ends_with", EndsWith},
    {"contains", Contains},
    {"replace_all", ReplaceEvery},
    {"replace_first", ReplaceFirst},
    {"replace_last", ReplaceLast},
    {"length", Length},
    {"substr", Substring},
    {"index", Index},
    {"last_index", LastIndex},
    {"lowercase", ShiftLetters<'A', 'Z', 'a' - 'A'>},
    {"uppercase", ShiftLetters<'a', 'z', 'A' - 'a'>},
};
// Kept out of the pure family because it writes to a node and returns nothing useful.
static const BuiltinFamily splitBuiltin{{"split", Split}};
