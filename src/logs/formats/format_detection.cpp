/*
 * Tries the detection rule of each format in log_formats on the first lines of the sampled files,
 * and tells which formats recognised something, in which files and with what weight. ReadRules
 * builds the rules anew for each search, and FindFormats runs them over the lines and collects the
 * counts. AutoDetectLogFormat and FindAllFormats both start from its result, and differ in the
 * order and in what becomes of the formats marked as last. Rules written as script get their line
 * through a volatile node and share the control flags of the RunContext, so they are evaluated one
 * after the other.
 */
#include "logs/formats/format_detection.h"

#include <algorithm>

#include "base/errors.h"
#include "base/regexp.h"
#include "config/config_node.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "logs/sources/table_lines.h"
#include "script/interp/evaluate.h"

namespace {

// For formats without log.format.autodetect_lines. ExpectsOtherStart measures against it as well.
constexpr int defaultLineCount = 10;

struct FormatRule {
  DetectedFormat format;
  size_t lineCount;   // of the first lines that are tested
  Regexp expression;  // not valid when the rule is script
  ConfigNode* script = nullptr;
  Regexp filename, lineOfNamedFile;  // not valid where names of files do not matter
  // Summed over all files. A line counts in one of them only: in linesByName just if the rule
  // itself did not match.
  size_t knownLines = 0, linesByName = 0;
};

int GetLineCount(ConfigNode* format) {
  return OptionInt(format, "log.format.autodetect_lines", defaultLineCount);
}

bool IsGeneric(ConfigNode* format) {
  return Contains(std::string_view(format->GetName()), "(Generic)") ||
         Contains(OptionText(format, "log.format.format_label"), "(Generic)");
}

// A regular expression takes precedence over script. With neither, the format cannot be detected
// and this throws, which ReadRules turns into a warning.
FormatRule ReadRule(ConfigNode* node) {
  FormatRule rule;
  rule.format.name = node->GetName();
  rule.format.isLast = OptionBool(node, "log.format.autodetect_last", false);
  rule.lineCount = GetLineCount(node);
  rule.format.isGeneric = IsGeneric(node);

  if (ConfigNode* expression = node->GetSubnodeByPath("log.format.autodetect_regular_expression")) {
    rule.expression = CompileRegexp(expression->GetStringValue());
  } else {
    rule.script = node->GetSubnodeByPath("log.format.autodetect_expression");
    if (!rule.script)
      throw Error("$lang_messages.ERROR_NO_AUTODETECT_FORMAT_FOUND", {OptionText(node, "log.format.format_label")});
  }
  if (ConfigNode* named = node->GetSubnodeByPath("log.format.autodetect_named_files")) {
    rule.filename = CompileRegexp(GetNodeString(named, "filename_regular_expression"));
    rule.lineOfNamedFile = CompileRegexp(GetNodeString(named, "line_regular_expression"));
  }
  return rule;
}

ConfigNode* GetFormats(RunContext& ctx) {
  return ctx.processState.root->GetSubnodeByPath("log_formats", IfMissing::Raise);
}

// A file that cannot be read keeps its format to itself; the others are tried.
std::vector<FormatRule> ReadRules(RunContext& ctx) {
  std::vector<FormatRule> rules;
  for (ConfigNode* node : GetFormats(ctx)->Subnodes()) {
    try {
      rules.push_back(ReadRule(node));
    } catch (const Error& error) {
      ReportWarning(ctx, "$lang_messages.MSG_FORMAT_PASSED_OVER", {node->GetFilePath(), GetErrorText(ctx, error)});
    }
  }
  return rules;
}

// A format without named files has invalid expressions here, so that is tested before they are
// used. Line and path must both match.
bool RecognisesByName(const FormatRule& rule, const std::string& pathname, const std::string& line) {
  return rule.filename.IsValid() && rule.lineOfNamedFile.Matches(line) && rule.filename.Matches(pathname);
}

bool Recognises(RunContext& ctx, const FormatRule& rule, const std::string& line) {
  if (!rule.script) return rule.expression.Matches(line);
  // The script reads the line from this node, so it has to be set before each evaluation. The
  // flags are cleared so that none left by an earlier script carries over into this one.
  ctx.processState.volatileNode->GetSubnodeByPath("log_data_line", IfMissing::Create)->SetStringValue(line);
  ctx.nextFlag = ctx.lastFlag = ctx.returnFlag = false;
  return GetCompiledCode(rule.script).Bool();
}

// A format ships if the list of checksums has its file as "log_formats/<name>.cfg". Without that
// list no format is marked.
void FindOutWhichShip(RunContext& ctx, std::vector<DetectedFormat>& formats) {
  ConfigNode* shipped = ctx.processState.root->GetSubnodeByPath("checksums.files");
  if (!shipped) return;
  for (ConfigNode* file : shipped->Subnodes()) {
    for (DetectedFormat& format : formats) {
      if (OptionText(file, "pathname") == "log_formats/" + format.name + ".cfg") format.ships = true;
    }
  }
}

std::vector<DetectedFormat> FindFormats(RunContext& ctx, const LogSample& sample) {
  std::vector<FormatRule> rules = ReadRules(ctx);
  // Points into `rules`, which therefore must not grow or be reordered until the formats are moved
  // out below.
  std::vector<DetectedFormat*> found;
  for (size_t file = 0; file < sample.files.size(); file++) {
    const LogSample::File& tested = sample.files[file];
    size_t lineCount = 0;
    for (size_t i = 0; i < tested.lines.size(); i++) {
      // Blank rows at the start of a file use up none of the lines that a rule may see; later ones
      // do.
      if (lineCount == 0 && IsBlankRow(tested.lines[i])) continue;
      // A line that counts on from the one before does not raise the number, so a rule for 10
      // lines may be tried on more than 10.
      if (i == 0 || !CountsOn(tested.lines[i - 1], tested.lines[i])) lineCount++;
      for (FormatRule& rule : rules) {
        // The limits differ from rule to rule, so the others still have to be tried.
        if (lineCount > rule.lineCount) continue;
        DetectedFormat& format = rule.format;
        if (Recognises(ctx, rule, tested.lines[i])) {
          rule.knownLines++;
        } else if (!RecognisesByName(rule, tested.pathname, tested.lines[i])) {
          continue;
        } else {
          rule.linesByName++;
        }
        // An empty list of files marks the first recognition, so this must come before the file is
        // added. Files are visited in order, so comparing with the last one is enough to list each
        // once.
        if (format.files.empty()) found.push_back(&format);
        if (format.files.empty() || format.files.back() != file) format.files.push_back(file);
        format.weight += static_cast<double>(tested.size);
      }
    }
  }
  // Has to be set before the formats are moved out of their rules. A tie counts as recognised by
  // the rule.
  for (FormatRule& rule : rules) rule.format.isByName = rule.linesByName > rule.knownLines;
  std::vector<DetectedFormat> formats;
  for (DetectedFormat* format : found) formats.push_back(std::move(*format));
  if (formats.size() > 1) FindOutWhichShip(ctx, formats);
  return formats;
}

}  // namespace

// The number of lines a format asks for serves as the sign: 50 is enough, 49 is not.
bool SharesLog(ConfigNode* format) {
  constexpr int linesOfManyPrograms = 50;
  return GetLineCount(format) >= linesOfManyPrograms && !IsGeneric(format);
}

// A format that asks for 10 lines, the default, does not qualify; 11 do.
bool ExpectsOtherStart(ConfigNode* format) {
  return GetLineCount(format) > defaultLineCount && !IsGeneric(format);
}

int GetFormatDetectionLineLimit(RunContext& ctx) {
  int limit = 0;
  for (ConfigNode* format : GetFormats(ctx)->Subnodes()) {
    // One unreadable format must not keep the limit of the others from being found. The result is
    // 0 if there are none.
    try {
      limit = std::max(limit, GetLineCount(format));
    } catch (const Error&) {
      // ReadRules reports it.
    }
  }
  return limit;
}

std::vector<DetectedFormat> AutoDetectLogFormat(RunContext& ctx, const LogSample& sample) {
  std::vector<DetectedFormat> formats = FindFormats(ctx, sample);
  const auto isLast = [](const DetectedFormat& format) { return format.isLast; };
  // If all are marked as last, they stay, for there is nothing better; an empty list stays empty.
  if (!std::ranges::all_of(formats, isLast)) std::erase_if(formats, isLast);
  return formats;
}

std::vector<DetectedFormat> FindAllFormats(RunContext& ctx, const LogSample& sample) {
  std::vector<DetectedFormat> formats = FindFormats(ctx, sample);
  SortByFitness(formats);
  // Stable, so that within both parts the order by fitness remains. It must follow the sorting,
  // which does not look at isLast.
  std::stable_partition(formats.begin(), formats.end(), [](const DetectedFormat& format) { return !format.isLast; });
  return formats;
}

std::vector<DetectedFormat> WithoutGenericFormats(std::vector<DetectedFormat> formats) {
  // Several formats that are all generic leave an empty list, which callers have to expect.
  if (formats.size() > 1) std::erase_if(formats, [](const DetectedFormat& format) { return format.isGeneric; });
  return formats;
}

void SortByFitness(std::vector<DetectedFormat>& formats) {
  // Among the messages of one program there may be some that its format does not know.
  const auto weight = [](const DetectedFormat& format) { return format.weight * (format.isGeneric ? 1 : 2); };
  // With weights of 1000 for a generic format and 600 for another, 1000 stands against 1200 and
  // the other comes first. At 1200 against 600 both count 1200, and the pair decides: first the
  // one that is not generic, then the one that ships. What is still equal keeps its order.
  std::ranges::stable_sort(formats, [&](const DetectedFormat& a, const DetectedFormat& b) {
    if (weight(a) != weight(b)) return weight(a) > weight(b);
    return std::pair(!a.isGeneric, a.ships) > std::pair(!b.isGeneric, b.ships);
  });
}
