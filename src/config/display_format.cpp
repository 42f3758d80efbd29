/*
 * Turns stored values into the text that reports show. FormatByDisplayType picks a formatter by
 * the name of the type, and the formatters read the text as a number where they need one. The
 * dividers come from GetDividers, which looks them up once and keeps them in the ConfigState of
 * the context. Durations are worded by a template of the language, which finds its numbers in
 * nodes under volatileNode.
 */
#include "config/display_format.h"

#include <algorithm>
#include <cinttypes>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "base/dates.h"
#include "base/errors.h"
#include "config/config_state.h"
#include "config/encrypted_values.h"
#include "config/hooks.h"
#include "config/labels.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/size_units.h"

namespace {

// Long enough for every number in fixed notation.
constexpr size_t longestNumber = 350;

// The option of the profile comes first, then the text of the language, then whenMissing. An empty
// option counts as not set, so a profile that wants no divider says "none".
std::string ReadDivider(RunContext& ctx, const std::string& name, const char* whenMissing) {
  ProcessState& state = ctx.processState;
  ConfigNode* option = state.profile ? state.profile->GetSubnodeByPath("output.number_" + name) : nullptr;
  if (option && !option->GetText().empty()) return std::string(option->GetText() == "none" ? "" : option->GetText());
  ConfigNode* text = state.root->GetSubnodeByPath("lang_stats.numbers." + name);
  return text ? text->GetStringValue() : whenMissing;
}

const NumberDividers& GetDividers(RunContext& ctx) {
  std::optional<NumberDividers>& dividers = ctx.State<ConfigState>().dividers;
  // Looked up at the first use and then kept: a later change of the option or the language has no
  // effect here until dividers is reset.
  if (!dividers) dividers = {ReadDivider(ctx, "thousands_divider", ","), ReadDivider(ctx, "decimal_divider", ".")};
  return *dividers;
}

// Puts the divider between the digits in front of `end`, in threes.
void InsertThousandsDividers(std::string& number, size_t end, const std::string& divider) {
  // Going from right to left, an insertion never moves the places still to come. "1234567" with
  // end 7 gets dividers at 4 and then at 1: "1,234,567". The test for a digit in front keeps
  // "-123" from becoming "-,123". The position is signed because end may be less than 3.
  for (int64_t at = static_cast<int64_t>(end) - 3; at > 0 && isdigit(static_cast<unsigned char>(number[at - 1]));
       at -= 3)
    number.insert(at, divider.c_str());
}

template <class... Values>
std::string Print(const char* format, Values... values) {
  char text[longestNumber];
  int length = snprintf(text, sizeof text, format, values...);
  // snprintf returns the length that the whole text would have, even if it was cut, so the length
  // is limited to what the buffer holds.
  return {text, std::min<size_t>(length, sizeof text - 1)};
}

// Large sums arrive in exponential notation.
int64_t ReadInteger(const std::string& value) {
  if (value.find_first_of("eE") == value.npos) return atoll(value.c_str());
  // The clamp comes before the conversion because llround has no defined result outside 64 bits;
  // the limit is about 9.22e18. "1.5e3" gives 1500.
  return std::llround(std::trunc(std::clamp(atof(value.c_str()), -9.2e18, 9.2e18)));
}

std::string FormatFloat(RunContext& ctx, const std::string& value) {
  const NumberDividers& dividers = GetDividers(ctx);
  std::string number = Print("%.2f", atof(value.c_str()));
  size_t point = std::min(number.find('.'), number.size());
  // The decimal divider goes in first: the thousands dividers shift all that follows them, and
  // `point` would then be wrong.
  if (point < number.size() && !dividers.decimal.empty()) number[point] = dividers.decimal[0];
  InsertThousandsDividers(number, point, dividers.thousands);
  return number;
}

std::string FormatClock(const std::string& value) {
  // Negative values count as 0, and the upper bound stays below the 64-bit limit of about 1.84e19.
  // 3725 gives "1:02:05"; hours are not turned into days.
  auto seconds = static_cast<uint64_t>(std::clamp(atof(value.c_str()), 0.0, 1.8e19));
  return Print("%" PRIu64 ":%02d:%02d", seconds / 3600, static_cast<int>(seconds / 60 % 60),
               static_cast<int>(seconds % 60));
}

// A duration in units of 1/perSecond seconds.
std::string FormatFineDuration(RunContext& ctx, const std::string& value, int perSecond, int digits) {
  double all = atof(value.c_str());
  // 1500 with 1000 units per second gives 1 second and a rest of 500, printed as ".500". The
  // digits must match perSecond, as zeros fill the fraction up: a rest of 5 milliseconds is
  // ".005".
  double seconds = std::floor(all / perSecond);
  return FormatDuration(ctx, seconds, true) + Print(".%0*d", digits, static_cast<int>(all - seconds * perSecond));
}

std::string FormatDayOfWeek(RunContext& ctx, const std::string& value) {
  const bool isDay = value.size() == 1 && value[0] >= '1' && value[0] <= '7';  // "1" is Sunday
  return GetNodeString(ctx.processState.root, "lang_stats.weekdays." + (isDay ? value : "corrupt_date_time"));
}

std::string FormatHourOfDay(RunContext& ctx, const std::string& value) {
  // Reading the number and writing it again drops a leading zero: "07" looks up hours.7. An hour
  // without a name is shown as it came.
  const std::string path = "lang_stats.hours." + std::to_string(atol(value.c_str()));
  ConfigNode* name = ctx.processState.root->GetSubnodeByPath(path);
  return name ? name->GetStringValue() : value;
}

}  // namespace

std::string FormatIntegerWithDividers(RunContext& ctx, int64_t value) {
  std::string number = std::to_string(value);
  InsertThousandsDividers(number, number.size(), GetDividers(ctx).thousands);
  return number;
}

std::string FormatByteCount(RunContext& ctx, int64_t value) {
  constexpr const char* units[] = {"K", "M", "G", "T", "P"};
  const double base = GetByteUnitBase(ctx);
  double size = static_cast<double>(value);
  // A size equal to the base still counts as bytes: with a base of 1024, 1024 gives "1024 B" and
  // 1536 gives "1.50 K". Negative values end here too.
  if (size <= base) return std::to_string(value) + " B";
  int unit = 0;
  // Ends at the last unit, which keeps the index inside the array. With a base of 1024, 1572864 is
  // divided twice and gives "1.50 M".
  for (size /= base; unit < 4 && size > base; ++unit) size /= base;
  return ReplaceAll(Print("%.2f %s", size, units[unit]), ".", GetDividers(ctx).decimal);
}

std::string FormatDuration(RunContext& ctx, double seconds, bool compact) {
  constexpr int64_t day = 24 * 60 * 60;
  // Scripts count with 32 bits: that is enough for the days.
  auto wholeSeconds = static_cast<int64_t>(std::clamp(seconds, 0.0, static_cast<double>(INT32_MAX) * day));
  // Without the hook or the template there are no words to use, so the duration comes out as a
  // clock.
  if (!hooks.expandText || !ctx.processState.root->HasSubnode("lang_stats.duration.calculation"))
    return FormatSecondsAsClock(wholeSeconds).c_str();
  // The template reads these nodes, so they are set before it is expanded, and each call
  // overwrites them. 183845 seconds become 2 days, 3 hours, 4 minutes and 5 seconds.
  ConfigNode* parameters = ctx.processState.volatileNode;
  SetNodeInt(parameters, "duration_days", wholeSeconds / day);
  SetNodeInt(parameters, "duration_hours", wholeSeconds % day / 3600);
  SetNodeInt(parameters, "duration_minutes", wholeSeconds % 3600 / 60);
  SetNodeInt(parameters, "duration_seconds", wholeSeconds % 60);
  SetNodeBool(parameters, "duration_compact", compact);
  return hooks.expandText(ctx, "$lang_stats.duration.calculation");
}

std::string FormatByDisplayType(RunContext& ctx, std::string_view value, std::string_view displayType) {
  const std::string text(value);
  const auto is = [&](std::string_view type) { return displayType == type; };
  if (is("")) return text;
  if (is("integer")) return FormatIntegerWithDividers(ctx, ReadInteger(text));
  if (is("float") || is("two_digit_fixed")) return FormatFloat(ctx, text);
  if (is("bandwidth")) return FormatByteCount(ctx, ReadInteger(text));
  if (is("duration")) return FormatDuration(ctx, atof(text.c_str()), false);
  if (is("duration_compact")) return FormatDuration(ctx, atof(text.c_str()), true);
  if (is("duration_hhmmss")) return FormatClock(text);
  if (is("duration_milliseconds")) return FormatFineDuration(ctx, text, 1000, 3);
  if (is("duration_microseconds")) return FormatFineDuration(ctx, text, 1'000'000, 6);
  if (is("date_time") || is("date/time")) return text.empty() ? "" : DescribeDateRangeText(ctx, text);
  if (is("day_of_week")) return FormatDayOfWeek(ctx, text);
  if (is("hour_of_day")) return FormatHourOfDay(ctx, text);
  if (is("page")) return LabelDefaultPageUrl(ctx, text);
  if (is("hostname")) return hooks.hostNameForDisplay ? hooks.hostNameForDisplay(ctx, text) : text;
  // What follows "!Encryption:" plays no part here: the text is encrypted as for the other two
  // names.
  if (is("encrypt") || is("!encrypt") || displayType.starts_with("!Encryption:")) return EncryptText(text);
  if (is("!decrypt")) return DecryptIfEncrypted(text);
  throw PlainError("Invalid format specifier: '" + std::string(displayType) + "'");
}
