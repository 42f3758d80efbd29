// The current time, and conversions between seconds since 1970 and date/time texts.

#include <sys/time.h>

#include <ctime>

#include "base/dates.h"
#include "base/log_dates.h"
#include "config/node_access.h"
#include "script/interp/builtin.h"

// 32 bits end in 2038.
static Value Now(Call&) {
  const time_t now = time(nullptr);
  // Up to 2,147,483,647 the result is a 32-bit number; from the next second on it is a 64-bit one,
  // so it does not turn negative.
  return now <= INT32_MAX ? Value(static_cast<int32_t>(now)) : Value(static_cast<uint64_t>(now));
}

static Value NowInMicroseconds(Call&) {
  timeval now{};
  gettimeofday(&now, nullptr);
  // Widened before the multiplication, which would overflow 32 bits: 1,700,000,000 seconds and
  // 250,000 microseconds give 1,700,000,000,250,000.
  return static_cast<uint64_t>(now.tv_sec) * 1'000'000 + static_cast<uint64_t>(now.tv_usec);
}

// The layout that the second argument names; looked up again only when the name changes.
template <class Layout>
static const Layout* GetLayout(Call& call, const Layout* (*parseName)(std::string_view)) {
  struct NamedLayout {
    std::string name;
    const Layout* layout = nullptr;
  };
  auto& known = call.Prepared<NamedLayout>([] { return NamedLayout(); });
  std::string_view name = call.Text(1);
  // The name is copied because the argument's text lasts only as long as this call, while the slot
  // stays with the place in the script. A name that gave no layout is looked up again each time,
  // as null does not count as known.
  if (!known.layout || known.name != name) known = {std::string(name), parseName(name)};
  return known.layout;
}

static Value NormalizeDate(Call& call) {
  std::string_view date = call.Text(0);
  const DateLayout* layout = GetLayout(call, ParseDateFormatName);
  MissingYear year = ReadMissingYear(GetOption(call.ctx, "log.processing.default_log_date_year", "thisyear"));
  return ParseLogDate(date, layout, year).c_str();
}

static Value NormalizeTime(Call& call) {
  std::string_view time = call.Text(0);
  return ParseLogTime(time, GetLayout(call, ParseTimeFormatName)).c_str();
}

// Scripts count in 32 bits: 0 for the dates after 2037, as for what is no date.
static Value DateTimeToSeconds(Call& call) {
  // This limit lies below the largest 32-bit number, 2,147,483,647, so the cast cannot overflow
  // upwards. 2,145,916,799 is returned as it is, 2,145,916,800 becomes 0.
  constexpr int64_t endOf2037 = 2'145'916'799;
  int64_t seconds = ParseDateTimeToEpoch(call.Text(0));
  return seconds > endOf2037 ? 0 : static_cast<int32_t>(seconds);
}

static Value SecondsToDateTime(Call& call) {
  // Read as 64 bits, so that the larger numbers now() can return are accepted too.
  return FormatLogDateTime(call.Argument(0).Int64()).c_str();
}

static Value SecondsToLocalDateTime(Call& call) {
  return FormatLocalDateTime(call.Argument(0).Int64()).c_str();
}

static Value PeriodLength(Call& call) {
  return static_cast<int32_t>(GetDateBucketSeconds(call.Text(0)));
}

// normalize_date also reads an option, but that is a setting of the run, so its result still
// counts as pure.
static const PureBuiltinFamily datesBuiltins{
    {"normalize_date", NormalizeDate},
    {"normalize_time", NormalizeTime},
    {"date_time_to_epoc", DateTimeToSeconds},
    {"epoc_to_date_time", SecondsToDateTime},
    {"epoc_to_local_date_time", SecondsToLocalDateTime},
    {"date_time_duration", PeriodLength},
};
// The clock gives another result for the same arguments, so these must stay out of the pure
// family.
static const BuiltinFamily clockBuiltins{
    {"now", Now},
    {"now_us", NowInMicroseconds},
};
