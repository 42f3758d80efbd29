/*
 * Copies the settings of a profile for reading logs into the members of LogOptions. Load opens a
 * Group for each path in the configuration and asks it for typed values, with defaults for missing
 * options. It assigns every member, so loading again leaves nothing of the old settings. The order
 * matters within the format: the flags for tables are worked out from options read before them.
 */
#include "logs/entries/log_options.h"

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/profile.h"
#include "net/host_name_cache.h"

namespace {

// A group of options of the profile; a missing one has its default.
class Group {
 public:
  Group(Profile& profile, const char* path) : node(profile.GetNode()->GetSubnodeByPath(path)) {}
  std::string Text(const char* name) { return std::string(OptionText(node, name)); }
  bool Bool(const char* name, bool whenMissing = false) { return OptionBool(node, name, whenMissing); }
  int32_t Int(const char* name) { return OptionInt(node, name, 0); }
  // Only an option that is present reaches GetNodeInt64; otherwise the size is 0.
  int64_t Size(const char* name) { return node && node->FindSubnode(name) ? GetNodeInt64(node, name) : 0; }

 private:
  ConfigNode* node;
};

}  // namespace

void LogOptions::Load(Profile& profile) {
  Group log(profile, "log.format");
  format.parsingRegularExpression = log.Text("parsing_regular_expression");
  format.fieldSeparator = log.Text("field_separator");
  format.ignoreNewlinesAfterLogLineRegexp = log.Text("ignore_newlines_after_log_line_regexp");
  format.parseOnlyWithFilters = log.Bool("parse_only_with_filters");
  format.treatBracketsAsQuotes = log.Bool("treat_brackets_as_quotes");
  // On unless the profile turns it off, unlike the other options about quotes.
  format.treatApostrophesAsQuotes = log.Bool("treat_apostrophes_as_quotes", true);
  format.commonLogFormat = log.Bool("common_log_format");
  format.ignoreQuotes = log.Bool("ignore_quotes");
  format.quotesMayBeText = log.Bool("quotes_may_be_text");
  const std::string_view kind = profile.GetOption("log.miscellaneous.log_data_type");
  format.isCsv = EqualsIgnoreCase(kind, "csv");
  format.isTable = format.isCsv || EqualsIgnoreCase(kind, "table");
  // Uses four members set above. Since apostrophes count as quotes by default, a "csv" profile
  // with the separator "," gets this only once treat_apostrophes_as_quotes is off. The separator
  // must not be empty because QuotedValues looks at its first character.
  format.quotesBeginValues =
      format.isCsv && !format.fieldSeparator.empty() && !format.ignoreQuotes && !format.treatApostrophesAsQuotes;
  format.backslashEscapes = log.Bool("backslash_escapes");
  format.ignoreFormatLines = log.Bool("ignore_format_lines");
  format.allowSpacesInListedFieldValues = log.Bool("allow_spaces_in_listed_field_values");
  format.allowNewlinesInsideQuotes = log.Bool("allow_newlines_inside_quotes");
  format.collectedEntryLifespan = log.Int("collected_entry_lifespan");
  format.discardExpiredEntries = log.Bool("discard_expired_entries", true);
  const std::string dateFormat = log.Text("date_format");
  const std::string timeFormat = log.Text("time_format");
  // An empty name counts as "auto", here and for the time.
  format.dateFormat = ParseDateFormatName(dateFormat.empty() ? "auto" : dateFormat);
  format.timeFormat = ParseTimeFormatName(timeFormat.empty() ? "auto" : timeFormat);

  Group process(profile, "log.processing");
  processing.defaultLogDateYear = process.Text("default_log_date_year");
  processing.dateOffset = process.Int("date_offset");
  processing.lookUpLocationWithGeoip = process.Bool("look_up_location_with_geoip");
  processing.readBlockSize = process.Size("read_block_size");

  Group net(profile, "network");
  // Decided by WantsHostNames, not read from the group like the option below.
  network.lookUpIpNumbers = WantsHostNames(profile);
  network.lookUpIpNumbersBeforeFiltering = net.Bool("look_up_ip_numbers_before_filtering");

  Group print(profile, "log.processing.output");
  output.fieldDelimiter = print.Text("field_delimiter");
  // A backslash and a "t" typed as two characters mean a tab. Only that exact text is converted;
  // other delimiters stay as typed.
  if (output.fieldDelimiter == "\\t") output.fieldDelimiter = "\t";
  output.outputDateTimeFormat = print.Text("output_date_time_format");
}
