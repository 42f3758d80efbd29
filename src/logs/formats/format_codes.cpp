/*
 * Turns a log format string into a regular expression, and the codes in it into log fields of a
 * profile. Both converters walk the string once, look each code up in a table and hand it to a
 * Conversion, which appends to the expression and at once puts the fields at the front of
 * log.fields. Groups and fields are matched by position alone, so both must grow in the same
 * order. The expression and the date formats reach the profile only with Store, at the end of the
 * walk. FeedReportedFields works on the fields that are there by then, and renames some of them
 * for reports.
 */
#include "logs/formats/format_codes.h"

#include <algorithm>
#include <cctype>
#include <string>
#include <string_view>

#include "base/errors.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "logs/formats/format_fields.h"

namespace {

using std::string_view;

constexpr LogFieldLayout plain{};
constexpr LogFieldLayout dotted{.hierarchyDividers = "."};
constexpr LogFieldLayout urlLayout{.hierarchyDividers = "/", .leftToRight = true};

// In Code::fields a null name marks an unused place, which AddCode skips.
struct Field {
  const char* name = nullptr;
  const char* type = "flat";
  LogFieldLayout layout = plain;
};

// What a code stands for: up to three fields, each a group of the expression.
struct Code {
  char letter;
  // As many named fields as the expression has capturing groups, and in the same order. A code
  // without an expression has exactly one, because AddText writes a single group.
  Field fields[3];
  const char* expression = nullptr;  // null: everything up to the character behind the code
  // Null leaves the format that an earlier code has set; otherwise the last code with one wins.
  const char* dateFormat = nullptr;
  const char* timeFormat = nullptr;
};

// The only group holds date and time together: of "[10/Oct/2023:13:55:36 +0200]" it takes
// "10/Oct/2023:13:55:36". The zone must be there for a match, but is not captured.
constexpr const char* bracketedDate =
    "\\[([0-9][0-9]/[A-Z][a-z][a-z]/[0-9][0-9][0-9][0-9]:[0-9][0-9]:[0-9][0-9]:[0-9][0-9]) "
    "[+-][0-9][0-9][0-9][0-9]\\]";
// Serves as date and as time format alike, since one date/time field holds both.
constexpr const char* commonDate = "dd/mmm/yyyy:hh:mm:ss";
constexpr const char* word = "([^ ]*)";
// What visitors send may hold anything, but servers escape the quotes in it.
constexpr const char* textInQuotes = R"_(([^"\\]*(?:\\.[^"\\]*)*))_";
// The second alternative is for values with blanks, where a single word would not let the rest of
// the line match.
constexpr const char* textWithoutQuotes = R"_(([^ ]*|[^"\\]*(?:\\.[^"\\]*)*))_";  // mostly a word
// The addresses that a header names, with commas between them; "-" for none. Anybody can send other things in it.
constexpr const char* listWithoutQuotes = R"_((-|[0-9a-fA-F]*[.:][0-9a-fA-F.:]*(?:, ?[^ ,]*)*|[^"\\]*(?:\\.[^"\\]*)*))_";
// Both blanks are optional, so that a request of just "-" still matches: it lands in the first
// group and the others stay empty. The last group may hold blanks: "GET /a b HTTP/1.1" gives
// "GET", "/a" and "b HTTP/1.1".
constexpr const char* request = R"_(([^ "]*) ?([^ "\\]*(?:\\.[^ "\\]*)*) ?([^"\\]*(?:\\.[^"\\]*)*))_";

// Letters are case-sensitive. Most codes have no expression, as the character behind them in the
// format decides where their value ends; %r and %t bring their own because their values have an
// inner structure.
constexpr Code serverCodes[] = {
    {'a', {{"source_ip", "flat", dotted}}},
    {'A', {{"local_ip"}}},
    {'b', {{"bytes"}}},
    {'B', {{"content_bytes"}}},
    {'C', {{"cookie"}}},
    {'D', {{"time_taken"}}},
    {'f', {{"filename"}}},
    {'h', {{"hostname", "host", dotted}}},
    {'H', {{"protocol"}}},
    {'I', {{"bytes_received"}}},
    {'k', {{"requests before"}}},
    {'l', {{"client_id"}}},
    {'L', {{"log id"}}},
    {'m', {{"operation"}}},
    {'O', {{"bytes_sent"}}},
    {'p', {{"server port"}}},
    {'P', {{"process_id"}}},
    {'q', {{"query"}}},
    {'r', {{"operation"}, {"page", "page", pageLayout}, {"protocol"}}, request},
    {'R', {{"handler"}}},
    {'s', {{"server_response", "integer"}}},
    {'t', {{"date/time", "date/time"}}, bracketedDate, commonDate, commonDate},
    {'T', {{"duration"}}},
    {'u', {{"authenticated_user"}}},
    {'U', {{"uri_stem", "page", pageLayout}}},
    {'v', {{"server_hostname"}}},
    {'V', {{"server_name"}}},
    {'X', {{"connection status"}}},
};

// Each code here brings its own expression, so AddText is never reached from this table. A new
// entry without one would get its group by the letter rules meant for serverCodes.
constexpr Code proxyCodes[] = {
    {'a', {{"source IP", "flat", dotted}}, word},
    {'A', {{"agent", "agent"}}, word},
    {'b', {{"sc-bytes", "size"}}, word},
    {'B', {{"cs-bytes"}}, word},
    {'c', {{"content type"}}, word},
    {'C', {{"cookie"}}, word},
    {'d', {{"supplier name"}}, word},
    {'D', {{"supplier IP"}}, word},
    {'e', {{"time taken"}}, word},
    {'f', {{"filter category"}}, word},
    {'g', {{"date/time", "date/time"}}, "([0-9]*\\.[0-9]*)", "seconds_since_jan1_1970", "seconds_since_jan1_1970"},
    {'h', {{"source IP", "host", dotted}}, word},
    {'H', {{"hierarchy"}}, word},
    {'i', {{"URL", "page", pageLayout}}, word},
    {'I', {{"server IP"}}, word},
    {'k', {{"akamaization"}}, word},
    {'l', {{"client id"}}, word},
    {'L', {{"date/time", "date/time"}}, bracketedDate, commonDate, commonDate},
    {'m', {{"operation"}}, word},
    {'N', {{"server name"}}, word},
    {'p', {{"origin server port"}}, word},
    {'P', {{"server port"}}, word},
    {'Q', {{"query"}}, word},
    {'r', {{"operation"}, {"URL", "page", pageLayout}, {"protocol"}}, "([^ ]*) ([^ ]*) ([^ ]*)"},
    {'R', {{"referrer", "URL", urlLayout}}, word},
    {'s', {{"server response", "integer"}}, word},
    {'S', {{"site name"}}, word},
    {'t',
     {{"date", "date"}, {"time", "time"}},
     "\\[([0-9][0-9]/[0-9][0-9]/[0-9][0-9][0-9][0-9]):([0-9][0-9]:[0-9][0-9]:[0-9][0-9]) GMT\\]",
     "dd/mm/yyyy",
     "hh:mm:ss"},
    {'T', {{"duration"}}, word},
    {'u', {{"authenticated user"}}, word},
    {'U', {{"URI stem"}}, word},
    {'v', {{"hostname", "host", dotted}}, word},
    {'V', {{"protocol"}}, word},
    {'w', {{"action"}}, word},
    {'W', {{"filter result"}}, word},
    {'x', {{"date", "date"}}, word, "dd/mm/yyyy"},
    {'y', {{"time", "time"}}, word, nullptr, "hh:mm:ss"},
};

// %{...}t: dates and times as the server's own format string writes them.
struct TimeForm {
  // Compared with the whole text between the braces, case included.
  string_view text;
  Code code;
};
constexpr Field dateField = {"date", "date"};
constexpr Field timeField = {"time", "time"};
// Takes both dividers, so that the forms with "-" and with "/" can share it.
constexpr const char* isoDate = "([0-9][0-9][0-9][0-9][-/][0-9][0-9][-/][0-9][0-9])";
constexpr const char* clockTime = "([0-9][0-9]:[0-9][0-9]:[0-9][0-9])";
// Date and time may come from separate codes: "%{%Y-%m-%d}t %{%T}t" first sets the date format to
// "auto", then the time format to "hh:mm:ss", and neither touches the other. A text that is not in
// this table makes AddBracedCode throw.
constexpr TimeForm timeForms[] = {
    {"%Y-%m-%d", {'t', {dateField}, isoDate, "auto"}},
    {"%Y/%m/%d", {'t', {dateField}, isoDate, "auto"}},
    {"%T", {'t', {timeField}, clockTime, nullptr, "hh:mm:ss"}},
    {"%H:%M:%S", {'t', {timeField}, clockTime, nullptr, "hh:mm:ss"}},
    {"%Y-%m-%d %H:%M:%S",
     {'t',
      {dateField, timeField},
      "([0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9]) ([0-9][0-9]:[0-9][0-9]:[0-9][0-9])",
      "auto",
      "auto"}},
    {"%Y-%m-%dT%H:%M:%S",
     {'t',
      {dateField, timeField},
      "([0-9][0-9][0-9][0-9]-[0-9][0-9]-[0-9][0-9])T([0-9][0-9]:[0-9][0-9]:[0-9][0-9])",
      "auto",
      "auto"}},
    {"usec_frac", {'t', {{"fraction"}}, "([0-9]*)"}},
    {"msec_frac", {'t', {{"fraction"}}, "([0-9]*)"}},
    {"[%Y/%m/%d:%H:%M:%S %z]",
     {'t',
      {dateField, timeField},
      "\\[([0-9][0-9][0-9][0-9]/[0-9][0-9]/[0-9][0-9]):([0-9][0-9]:[0-9][0-9]:[0-9][0-9]) [+-][0-9]+\\]",
      "auto",
      "auto"}},
};

// The result points into the table itself. It is null for an unknown letter, and also for the 0
// that stands for the end of the format, as no code has that letter.
const Code* FindCode(const auto& codes, char letter) {
  auto found = std::find_if(std::begin(codes), std::end(codes), [&](const Code& c) { return c.letter == letter; });
  return found == std::end(codes) ? nullptr : found;
}

// Collects what one format string yields. Use one object for one format, add the parts from left
// to right and call Store last.
class Conversion {
 public:
  explicit Conversion(FormatFields& fields) : formatFields(fields) {}

  // Escapes what has a meaning in expressions, so that the "[" of a format matches just a bracket.
  void AddCharacter(char c) {
    if (string_view("^|$*+?()[].{}").find(c) != string_view::npos) expression += '\\';
    expression += c;
  }

  // `next` is the character behind the code; 0 at the end of the format.
  void AddCode(const Code& code, char next) {
    for (const Field& field : code.fields) {
      if (field.name) AddField(field);
    }
    if (code.dateFormat) dateFormat = code.dateFormat;
    if (code.timeFormat) timeFormat = code.timeFormat;
    if (code.expression) {
      expression += code.expression;
    } else {
      // Without an expression the group depends on the character that ends the value, and on who
      // wrote the value.
      AddText(code.letter, next);
    }
  }

  // `before` and `after` are for anchors. Where no code had a date or time, the formats are stored
  // as empty strings.
  void Store(string_view before = "", string_view after = "") {
    ConfigNode* profile = formatFields.profile;
    SetNodeString(profile, "log.format.parsing_regular_expression",
                  std::string(before) + expression + std::string(after));
    SetNodeString(profile, "log.format.date_format", dateFormat);
    SetNodeString(profile, "log.format.time_format", timeFormat);
  }

 private:
  // The groups of the expression feed the log fields in their order: each needs a field of its own, and the
  // fields of the format stand before all others.
  void AddField(const Field& field) {
    ConfigNode* fields = formatFields.profile->GetSubnodeByPath("log.fields", IfMissing::Create);
    std::string name = field.name;
    // A repeated name gets a number from 2 on: "%b %b" gives "bytes" and "bytes_2". Fields that
    // the profile had before do not count as taken.
    for (int copy = 2; IsAdded(fields, name); copy++) name = std::string(field.name) + "_" + std::to_string(copy);
    ConfigNode* added = formatFields.AddLogField(name, field.type, field.layout);
    // Wherever AddLogField puts the node, it has to stand at `position`, behind the fields of the
    // earlier codes. It is detached before the list is indexed, or it could be counted among its
    // own neighbours.
    fields->DetachSubnode(added);
    const auto& others = fields->Subnodes();
    fields->InsertSubnode(added, position < others.size() ? others[position] : nullptr);
    position++;
  }

  // Compares in the form that MakeLogFieldName gives to names, as nodes may be called differently
  // from the tables, which have names such as "client id". Only the first `position` nodes belong
  // to this format.
  bool IsAdded(ConfigNode* fields, const std::string& name) {
    const auto& all = fields->Subnodes();
    for (size_t i = 0; i < position; i++) {
      if (MakeLogFieldName(name) == all[i]->GetName()) return true;
    }
    return false;
  }

  // Chooses the group by `next`. The letter matters because values from the server end at the
  // first such character, while those from visitors may contain it. Headers come with the letter
  // 'i', which is not among `words`, and so count as sent by visitors.
  void AddText(char letter, char next) {
    constexpr string_view words = "aAbBDhHIlmOpPsTvVX";  // the codes for what the server says
    // Nothing follows that could end the value, so it takes the rest of the line.
    if (next == '\0') {
      expression += "(.*)";
    } else if (!Contains(words, letter)) {
      // Inside quotes a \" belongs to the value and must not end it.
      expression += next == '"' ? textInQuotes : textWithoutQuotes;
    } else {
      expression += "([^";
      // These values end at a blank or comma too, whatever follows: "%h]" gives the characters "
      // ,]" in the negated set.
      if (Contains("ahl", letter)) expression += " ,";  // who asks
      expression += next;
      expression += "]*)";
    }
  }

  FormatFields& formatFields;
  std::string expression;
  std::string dateFormat;
  std::string timeFormat;
  // How many fields this format has added. They are the first ones in log.fields, and AddField
  // relies on nothing else being put in front of them meanwhile.
  size_t position = 0;
};

// Reports find these under one name, whichever code of the format tells them.
struct ReportedField {
  const char* name;
  const char* type;
  LogFieldLayout layout;
  string_view sources[4];  // the best first
};
// The first source that exists is renamed, the others keep their names: with both "bytes" and
// "bytes_sent" in the log, "bytes" becomes "size".
constexpr ReportedField reportedFields[] = {
    {"hostname", "host", dotted, {"x_forwarded_for", "source_ip"}},
    {"page", "page", pageLayout, {"url", "uri_stem"}},
    {"size", "size", plain, {"bytes", "content_bytes", "bytes_sent", "sc_bytes"}},
};

// The groups of the expression go by the order of the fields, so that any name will do.
void FeedReportedField(FormatFields& fields, const ReportedField& field, string_view source) {
  // A field can be known in three places, and all must change together. Numerical fields refer to
  // it by the value of log_field rather than by their own name, so they are searched one by one.
  // `source` points into the constant table and stays valid while nodes are renamed.
  for (const char* kind : {"log.fields", "database.fields"}) {
    ConfigNode* named = fields.profile->GetSubnodeByPath(kind, IfMissing::Create)->FindSubnode(source);
    if (named) named->SetName(field.name);
  }
  ConfigNode* numbers = fields.profile->GetSubnodeByPath("database.numerical_fields", IfMissing::Create);
  for (ConfigNode* number : numbers->Subnodes()) {
    if (OptionText(number, "log_field") == source) SetNodeString(number, "log_field", field.name);
  }
  fields.AddLogField(field.name, field.type, field.layout);
}

// A "%" at the very end arrives here as 0 and is reported with an empty text.
[[noreturn]] void RaiseUnknownCode(char letter) {
  throw Error("$lang_messages.ERROR_UNRECOGNIZED_FORMAT_CODE", {std::string(letter ? 1 : 0, letter)});
}

// The character that ends the value in front of `rest`; 0 at the end of the format.
char FirstCharacter(string_view rest) {
  // Must read a backslash as FormatCodesToRegexp does, or the value would end at a character that
  // the expression does not have next: behind %r in \"%r\" comes a quote, not a backslash.
  if (rest.starts_with("\\t")) return '\t';
  if (rest.starts_with('\\')) rest.remove_prefix(1);
  return rest.empty() ? '\0' : rest[0];
}

// By a header the proxy says for whom it asks: X-Forwarded-For, X-Real-IP, CF-Connecting-IP, True-Client-IP.
bool NamesVisitor(string_view header) {
  // The header must be longer than the ending, so "-IP" alone is no match.
  const auto endsWith = [&](string_view end) {
    return header.size() > end.size() && EqualsIgnoreCase(header.substr(header.size() - end.size()), end);
  };
  return endsWith("-For") || endsWith("-IP");
}

// "{Referer}i": returns what follows it.
string_view AddBracedCode(Conversion& conversion, string_view format) {
  // `format` starts with the brace. For "{Referer}i" `end` is 8, the name has the 7 characters
  // from 1 on, and "i" remains. Without a closing brace everything left is the name and nothing
  // remains.
  size_t end = std::min(format.find('}'), format.size());
  std::string name(format.substr(1, end - 1));
  string_view rest = format.substr(std::min(end + 1, format.size()));
  char letter = '\0';
  // The cast is needed because isalpha is undefined for negative values, which a plain char may
  // have.
  if (!rest.empty() && isalpha(static_cast<unsigned char>(rest[0]))) {
    letter = rest[0];
    rest.remove_prefix(1);
  }
  char next = FirstCharacter(rest);

  // These two go by name alone, whatever letter follows, and so come before the test for 't'.
  if (EqualsIgnoreCase(name, "Referer")) {
    conversion.AddCode({'i', {{"referrer", "URL", urlLayout}}}, next);
  } else if (EqualsIgnoreCase(name, "User-Agent")) {
    conversion.AddCode({'i', {{"agent", "agent"}}}, next);
  } else if (letter == 't') {
    auto form =
        std::find_if(std::begin(timeForms), std::end(timeForms), [&](const TimeForm& f) { return f.text == name; });
    if (form == std::end(timeForms)) {
      throw Error("$lang_messages.ERROR_TIME_IN_LOG_FORMAT_STRING", {name});
    }
    conversion.AddCode(form->code, next);
  } else if (NamesVisitor(name)) {
    // A list may have blanks behind its commas, so a blank in the format cannot simply end it.
    // Before other characters the usual choice of AddText does.
    conversion.AddCode({'i', {{"x_forwarded_for"}}, next == ' ' ? listWithoutQuotes : nullptr}, next);
  } else {
    // The field only borrows the text of `name`, which lives until this function returns; AddField
    // makes its own string of it in time.
    conversion.AddCode({'i', {{name.c_str()}}}, next);
  }
  return rest;
}

}  // namespace

void FormatCodesToRegexp(FormatFields& fields, const char* format) {
  Conversion conversion(fields);
  string_view rest = format;
  while (!rest.empty()) {
    char c = rest[0];
    rest.remove_prefix(1);
    // Apart from \t the backslash is dropped, and the character behind it is handled in the next
    // round as if it stood alone.
    if (c == '\\') {
      if (rest.starts_with('t')) {
        conversion.AddCharacter('\t');
        rest.remove_prefix(1);
      }
      continue;
    }
    if (c != '%') {
      conversion.AddCharacter(c);
      continue;
    }
    // Which of several requests is meant, and which responses: "%>s", "%!414r"
    rest.remove_prefix(std::min(rest.find_first_not_of("<>!,0123456789"), rest.size()));
    if (rest.starts_with('{')) {
      rest = AddBracedCode(conversion, rest);
      continue;
    }
    char letter = rest.empty() ? '\0' : rest[0];
    if (!rest.empty()) rest.remove_prefix(1);
    if (letter == '%') {
      conversion.AddCharacter('%');
      continue;
    }
    const Code* code = FindCode(serverCodes, letter);
    if (!code) RaiseUnknownCode(letter);
    conversion.AddCode(*code, FirstCharacter(rest));
  }
  // Anchored at both ends, so that the whole line has to fit.
  conversion.Store("^", "$");
}

void SpaceFormatCodesToRegexp(FormatFields& fields, const char* format) {
  Conversion conversion(fields);
  for (const char* p = format; *p; p++) {
    if (*p != '%') {
      conversion.AddCharacter(*p);
      continue;
    }
    // If "%" is the last character, this reads the terminating 0, finds no code and throws, so
    // that the loop never steps beyond the end. For the same reason p[1] below is at most the
    // terminator.
    const Code* code = FindCode(proxyCodes, *++p);
    if (!code) RaiseUnknownCode(*p);
    conversion.AddCode(*code, p[1]);
  }
  // Not anchored: the expression may match a part of the line.
  conversion.Store();
}

void FeedReportedFields(FormatFields& fields) {
  ConfigNode* logFields = fields.profile->GetSubnodeByPath("log.fields", IfMissing::Create);
  // Sources are padded with empty names up to four, and these must not be looked up.
  const auto isThere = [&](string_view name) { return !name.empty() && logFields->FindSubnode(name); };
  for (const ReportedField& field : reportedFields) {
    // A field that already has the name wins over every source: "%h %{X-Forwarded-For}i" keeps the
    // hostname of %h.
    if (isThere(field.name)) continue;
    const auto source = std::ranges::find_if(field.sources, isThere);
    if (source != std::end(field.sources)) FeedReportedField(fields, field, *source);
  }
  // The filter that counts page views asks for these, also where the log does not tell request, browser or response.
  for (const char* name : {"file_type", "spider", "server_response", "operation", "page", "query"}) {
    // Runs after the renaming, so that a "page" made from "url" is found here and not added again
    // as a flat field.
    if (GetProfile(fields.profile).GetLogFields().FindField(name) != -1) continue;
    FormatFields(fields.profile).AddLogField(name, "flat", plain);
  }
}
