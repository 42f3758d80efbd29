/*
 * Merges the chosen log format into a new profile and works out the fields that the format leaves
 * open, from a format string, the header lines and the values in the sample. FindFormatsToTry
 * comes first: it either settles the format in the answers or returns candidates, each of which
 * the caller then writes into "log_format" for a draft of its own. SetLogFormat does the work for
 * one draft, and its steps share the profile node, so each sees what the earlier ones have set.
 * Problems with the format are raised as errors, which lets a caller go on to the next candidate.
 */
#include "loading/profiles/profile_format.h"

#include <string>

#include "base/errors.h"
#include "base/regexp.h"
#include "config/cfg_reader.h"
#include "config/config_node.h"
#include "config/log_fields.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "loading/profiles/column_values.h"
#include "loading/profiles/table_sample.h"
#include "logs/entries/log_options.h"
#include "logs/formats/format_codes.h"
#include "logs/formats/format_detection.h"
#include "logs/formats/format_fields.h"
#include "logs/formats/header_line.h"

namespace {

// Formats whose columns a format string says
constexpr const char* apacheCustom = "apache_custom";
constexpr const char* proxyCustom = "tarnfield_custom";

std::string ListFormatNames(RunContext& ctx) {
  std::string names;
  for (ConfigNode* format : ctx.processState.root->GetSubnodeByPath("log_formats", IfMissing::Raise)->Subnodes()) {
    names += (names.empty() ? "" : ", ") + std::string(format->GetName());
  }
  return names;
}

void OverlayFormat(ConfigNode* profile, const std::string& name) {
  ConfigNode* formats = profile->GetContext().processState.root->GetSubnodeByPath("log_formats", IfMissing::Raise);
  ConfigNode* format = formats->FindSubnode(name);
  if (!format) throw Error("$lang_messages.ERROR_UNKNOWN_LOG_FORMAT", {name, ListFormatNames(profile->GetContext())});
  MergeNode(profile, format);
}

// Behind syslog two formats are merged, first that of the syslog lines, then that of the messages
// in them; the second finds the first already in the profile.
void OverlayFormats(ConfigNode* profile, ConfigNode* answers) {
  if (OptionText(answers, "log_format_type") == "standalone") {
    OverlayFormat(profile, GetNodeString(answers, "log_format"));
  } else {
    OverlayFormat(profile, GetNodeString(answers, "syslog_format"));
    OverlayFormat(profile, GetNodeString(answers, "syslog_required_format"));
  }
}

// `LogFormat "%h ..." name`, a line of the server's configuration, without what stands around the format.
std::string_view FindFormatOfDirective(std::string_view text) {
  text = TrimLeadingWhitespace(TrimTrailingWhitespace(text));
  constexpr std::string_view directive = "LogFormat";
  if (!EqualsIgnoreCase(text.substr(0, directive.size()), directive)) return text;
  // From the first quote to the last one, so that escaped quotes within the format stay. In
  // `LogFormat "%h %l" common` they are at 10 and 16, which gives the 5 characters from 11 on.
  // With one quote or none both searches agree, and the text is returned whole.
  const size_t first = text.find('"');
  const size_t last = text.rfind('"');
  return last == first ? text : text.substr(first + 1, last - first - 1);
}

// nginx has a directive and codes of its own: log_format main '$remote_addr - ...';
bool IsFormatOfNginx(std::string_view text) {
  return !Contains(text, '%') && CompileRegexp("[$][{]?[a-z]").Matches(text);
}

// An empty string is an error just for the two formats that consist of nothing else; others go on
// with the fields they have.
void ReadFormatString(FormatFields& fields, ConfigNode* answers) {
  const std::string_view format = OptionText(answers, "log_format");
  const std::string text(FindFormatOfDirective(OptionText(answers, "log_format_string")));
  if (IsFormatOfNginx(text)) throw Error("$lang_messages.ERROR_LOG_FORMAT_OF_NGINX");
  if (!text.empty()) {
    (format == proxyCustom ? SpaceFormatCodesToRegexp : FormatCodesToRegexp)(fields, text.c_str());
    FeedReportedFields(fields);
  } else if (format == apacheCustom || format == proxyCustom) {
    throw Error("$lang_messages.ERROR_NO_LOG_FORMAT_STRING");
  }
}

LinePlace GetPlace(size_t line, bool isCsv) {
  return !isCsv ? LinePlace::InLog : line == 0 ? LinePlace::BeginsTable : LinePlace::InTable;
}

void ReadHeaders(FormatFields& fields, const LogSample& sample, bool isCsv) {
  for (const LogSample::File& file : sample.files) {
    // Counted anew for each file, and passed on as it stands at the header: a date line below a
    // header doesn't change what was derived from that one.
    bool hasDate = false;
    for (size_t i = 0; i < file.lines.size(); i++) {
      if (file.lines[i].starts_with("#Date: ")) hasDate = true;
      const char* kind = FindFormatLineKind(file.lines[i], GetPlace(i, isCsv));
      if (kind) DeriveFormatFromFieldsLine(fields, file.lines[i], kind, hasDate);
    }
  }
}

// Behind the last header, which says what the columns are.
std::vector<std::string> GetLinesOfLastHeader(const LogSample& sample) {
  const std::vector<std::string>& lines = sample.files.back().lines;
  size_t start = 0;
  for (size_t i = 0; i < lines.size(); i++) {
    if (FindFormatLineKind(lines[i], LinePlace::InLog)) start = i + 1;
  }
  return {lines.begin() + static_cast<ptrdiff_t>(start), lines.end()};
}

// What the names of the columns leave open, their values tell.
void ReadColumns(FormatFields& fields, ConfigNode* answers, LogSample& sample) {
  if (sample.files.empty()) return;
  ConfigNode* profile = fields.profile;
  const bool isCsv = GetProfile(profile).Prepared<LogOptions>().format.isCsv;
  if (isCsv) ReadTableSample(profile, answers, sample);
  const std::vector<std::string> lines = isCsv ? GetTableRows(profile, sample) : GetLinesOfLastHeader(sample);
  if (isCsv) DecideColumns(profile, ReadColumnValues(profile, lines), lines.size());
  ReadHeaders(fields, sample, isCsv);
  // Read a second time, since ReadHeaders may have changed the fields after DecideColumns used the
  // first values.
  const std::vector<ColumnValues> columns = ReadColumnValues(profile, lines);
  // "auto_setup" has to be there still: RemoveSetupOptions deletes it once the profile is
  // complete.
  OfferNumbers(profile, columns, OptionBool(profile, "auto_setup.offer_numbers", false));
  ChooseFiltersOfTime(profile, columns);
}

// Fields that the format leaves to the log, or to the format string of the server.
void ReadFieldsOfLog(ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  FormatFields fields(profile, FormatFields::DatabaseFields::Add);
  ReadFormatString(fields, answers);
  if (!GetProfile(profile).Prepared<LogOptions>().format.ignoreFormatLines) ReadColumns(fields, answers, sample);
}

// A format that splits lines into columns has none before a header line has named them.
void CheckHasColumns(Profile& profile, const LogSample& sample) {
  const LogFormatOptions& options = profile.Prepared<LogOptions>().format;
  // Filters or a regular expression fill the fields of these formats, so they need no columns.
  if (options.parseOnlyWithFilters || !options.parsingRegularExpression.empty()) return;
  const LogFieldSet& fields = profile.GetLogFields();
  for (size_t i = 0; i < fields.GetNumFields(); i++) {
    if (fields.GetField(i).HasColumn()) return;
  }
  if (sample.files.empty()) throw Error("$lang_messages.ERROR_COLUMNS_OF_EMPTY_LOG");
  throw Error("$lang_messages.ERROR_NO_COLUMNS_IN_LOG", {sample.files[0].pathname});
}

}  // namespace

// The sample must have at least one file, as its path goes into the message. FindFormatsToTry
// makes sure of that before it detects anything.
Error MakeUnknownFormatError(RunContext& ctx, const LogSample& sample) {
  return Error("$lang_messages.ERROR_LOG_FORMAT_NOT_DETECTED", {sample.files[0].pathname, ListFormatNames(ctx)});
}

// An empty result means that the answers already say which format to take, not that none was
// found, which raises an error. May write "log_format" or "autodetected_formats" into the answers.
std::vector<DetectedFormat> FindFormatsToTry(RunContext& ctx, ConfigNode* answers, const LogSample& sample) {
  if (OptionText(answers, "log_format_type") != "standalone") return {};
  if (!OptionText(answers, "log_format").empty()) return {};
  if (!OptionText(answers, "log_format_string").empty()) {
    SetNodeString(answers, "log_format", apacheCustom);
    return {};
  }
  if (sample.files.empty()) throw Error("$lang_messages.ERROR_FORMAT_OF_EMPTY_LOG");
  std::vector<DetectedFormat> formats = FindAllFormats(ctx, sample);
  if (formats.empty()) throw MakeUnknownFormatError(ctx, sample);
  std::string names;
  for (const DetectedFormat& detected : formats) names += (names.empty() ? "" : ",") + detected.name;
  SetNodeString(answers, "autodetected_formats", names);
  return formats;
}

// The order matters: the options that decide how the sample is read come from the merged format,
// and columns can be checked only after the header lines have named them.
void SetLogFormat(ConfigNode* profile, ConfigNode* answers, LogSample& sample) {
  OverlayFormats(profile, answers);
  ReadFieldsOfLog(profile, answers, sample);
  CheckHasColumns(GetProfile(profile), sample);
}
