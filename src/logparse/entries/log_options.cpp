/*
 * Reads the options for parsing, processing, network, output and database tuning from the profile
 * once and keeps them in the context. Every getter goes through Current, which compares profile
 * and modification stamp and loads all five groups anew when they differ. The references handed
 * out point into that one state object, so a later load changes what they show; text views taken
 * from them may not outlast it.
 */
#include "logparse/entries/log_options.h"

#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "foundation/run_context.h"

namespace {

// A group of options of the current profile; a missing one has its default.
class Group {
 public:
  // Without a profile, or without this group in it, node stays null and the option readers are
  // asked with null.
  Group(RunContext& ctx, const char* path) : ctx(ctx) {
    if (ctx.processState.profile) node = ctx.processState.profile->GetSubnodeByPath(ctx, path);
  }
  sstring Text(const char* name) { return std::string(OptionText(ctx, node, name)); }
  bool Bool(const char* name, bool whenMissing = false) { return OptionBool(ctx, node, name, whenMissing); }
  int32_t Int(const char* name) { return OptionInt(ctx, node, name, 0); }
  // For sizes beyond 32 bits; 0 when the option is missing.
  int64_t Size(const char* name) {
    ConfigNode* option = node ? node->FindSubnode(ctx, name) : nullptr;
    return option ? option->GetInt64Value(ctx) : 0;
  }

 private:
  RunContext& ctx;
  ConfigNode* node = nullptr;
};

struct LogOptionsState : FolderState {
  static constexpr ContextSlot slot = ContextSlot::LogOptions;
  explicit LogOptionsState(RunContext&) {}

  void Load(RunContext& ctx);

  LogFormatOptions format{};
  LogProcessingOptions processing{};
  NetworkOptions network{};
  LogProcessingOutputOptions output{};
  DatabaseTuningOptions tuning{};

  // What the options were read from: a change anywhere in the profile gives it a new stamp.
  ConfigNode* profile = nullptr;
  uint64_t profileStamp = 0;
  bool loaded = false;
};

void LogOptionsState::Load(RunContext& ctx) {
  loaded = false;  // stays so when an option cannot be read
  // Noted before the options are read, so a load that fails half-way already matches here; only
  // loaded being false makes the next getter try again.
  profile = ctx.processState.profile;
  profileStamp = profile ? profile->GetModificationStamp() : 0;

  Group log(ctx, "log.format");
  format.parsingRegularExpression = log.Text("parsing_regular_expression");
  format.fieldSeparator = log.Text("field_separator");
  format.ignoreNewlinesAfterLogLineRegexp = log.Text("ignore_newlines_after_log_line_regexp");
  format.parseOnlyWithFilters = log.Bool("parse_only_with_filters");
  format.treatBracketsAsQuotes = log.Bool("treat_brackets_as_quotes");
  // This one and discard_expired_entries are on unless the profile turns them off; the other
  // switches are off when missing. It has no effect while quotes are ignored.
  format.treatApostrophesAsQuotes = log.Bool("treat_apostrophes_as_quotes", true);
  format.commonLogFormat = log.Bool("common_log_format");
  format.ignoreQuotes = log.Bool("ignore_quotes");
  format.ignoreFormatLines = log.Bool("ignore_format_lines");
  format.allowSpacesInListedFieldValues = log.Bool("allow_spaces_in_listed_field_values");
  format.allowNewlinesInsideQuotes = log.Bool("allow_newlines_inside_quotes");
  format.collectedEntryLifespan = log.Int("collected_entry_lifespan");
  format.discardExpiredEntries = log.Bool("discard_expired_entries", true);
  sstring dateFormat = log.Text("date_format");
  sstring timeFormat = log.Text("time_format");
  // An empty name never reaches the name parser; it selects the automatic format.
  format.dateFormat = dateFormat.empty() ? autoDateFormat : ParseDateFormatName(ctx, dateFormat);
  format.timeFormat = timeFormat.empty() ? autoTimeFormat : ParseTimeFormatName(ctx, timeFormat);

  Group process(ctx, "log.processing");
  processing.defaultLogDateYear = ReadMissingYear(process.Text("default_log_date_year"));
  // Kept as written; LineLayout::Load multiplies it by 3600, so 2 becomes 7200 there.
  processing.dateOffset = process.Int("date_offset");
  processing.lookUpLocationWithGeoip = process.Bool("look_up_location_with_geoip");
  processing.readBlockSize = process.Size("read_block_size");
  processing.threadDataBlockSize = process.Size("thread_data_block_size");

  Group net(ctx, "network");
  network.lookUpIpNumbers = net.Bool("look_up_ip_numbers");
  network.lookUpIpNumbersBeforeFiltering = net.Bool("look_up_ip_numbers_before_filtering");

  Group print(ctx, "log.processing.output");
  output.fieldDelimiter = print.Text("field_delimiter");
  // The profile holds a backslash and a t as two characters. Only a delimiter that is exactly
  // these becomes a tab.
  if (output.fieldDelimiter == "\\t") output.fieldDelimiter = "\t";
  output.outputDateTimeFormat = print.Text("output_date_time_format");

  Group database(ctx, "database.tuning");
  tuning.hashTableSurplusFactor = database.Int("hash_table_surplus_factor");
  tuning.buildXrefTablesDuringLogProcessing = database.Bool("build_xref_tables_during_log_processing");
  tuning.buildIndicesDuringLogProcessing = database.Bool("build_indices_during_log_processing");
  loaded = true;
}

const LogOptionsState& Current(RunContext& ctx) {
  LogOptionsState& state = ctx.State<LogOptionsState>();
  ConfigNode* profile = ctx.processState.profile;
  // A fresh state has a null profile too, so without loaded it would pass for current with its
  // options unread. With no profile there is no stamp to compare.
  bool isCurrent =
      state.loaded && state.profile == profile && (!profile || state.profileStamp == profile->GetModificationStamp());
  if (!isCurrent) state.Load(ctx);
  return state;
}

}  // namespace

const LogFormatOptions& GetLogFormatOptions(RunContext& ctx) {
  return Current(ctx).format;
}
const LogProcessingOptions& GetLogProcessingOptions(RunContext& ctx) {
  return Current(ctx).processing;
}
const NetworkOptions& GetNetworkOptions(RunContext& ctx) {
  return Current(ctx).network;
}
const LogProcessingOutputOptions& GetLogProcessingOutputOptions(RunContext& ctx) {
  return Current(ctx).output;
}
const DatabaseTuningOptions& GetDatabaseTuningOptions(RunContext& ctx) {
  return Current(ctx).tuning;
}

// Reads the profile even if its stamp has not changed; the getters then use the result until
// profile or stamp differ.
void LoadLogProcessingOptions(RunContext& ctx) {
  ctx.State<LogOptionsState>().Load(ctx);
}
