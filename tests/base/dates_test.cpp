/*
 * Checks the calendar, the conversion between texts and seconds since 1970, and the readers of
 * dates and times in logs. Most tests are tables: each row holds an input and the result expected,
 * and a loop below runs all rows. For logs, a layout's name is first turned into a layout, which
 * then reads the text; what cannot be read gives "{corrupt}" and no exception. Only an unknown
 * name of a layout raises an error.
 */
#include "base/dates.h"

#include <gtest/gtest.h>

#include <climits>

#include "base/errors.h"
#include "base/log_dates.h"

namespace {

TEST(Dates, KnowTheCalendar) {
  // The arguments are day, month and year, and the week begins with Sunday as 0, so that Saturday
  // is 6.
  EXPECT_EQ(DayOfWeek(1, 1, 2000), 6);
  EXPECT_EQ(DayOfWeek(29, 2, 2004), 0);
  EXPECT_EQ(DayOfWeek(31, 12, 1969), 3);
  // 1900 can be divided by 100 but not by 400 and has no leap day; 2000 has one.
  EXPECT_EQ(GetDaysInMonth(2, 1900), 28);
  EXPECT_EQ(GetDaysInMonth(2, 2000), 29);
  EXPECT_EQ(ParseMonth("dECember"), 12);
  // 0 means that the name is not an English month.
  EXPECT_EQ(ParseMonth("Mai"), 0);
}

TEST(Dates, TextsAndSecondsAgree) {
  struct {
    int64_t seconds;
    const char* text;
  } cases[] = {
      {0, "01/Jan/1970 00:00:00"},
      {1, "01/Jan/1970 00:00:01"},
      {951'868'799, "29/Feb/2000 23:59:59"},
      {2'208'988'800, "01/Jan/2040 00:00:00"},
  };
  for (const auto& c : cases) {
    EXPECT_STREQ(FormatLogDateTime(c.seconds).c_str(), c.text);
    EXPECT_EQ(ParseDateTimeToEpoch(c.text), c.seconds);
  }
  // These values are shown as the beginning of 1970. INT32_MAX is refused for itself and not as an
  // upper limit: the larger 2'208'988'800 above gives a date in 2040.
  for (int64_t odd : {int64_t{-5}, int64_t{INT32_MAX}, INT64_MAX, INT64_MIN})
    EXPECT_STREQ(FormatLogDateTime(odd).c_str(), "01/Jan/1970 00:00:00") << odd;
  // The text depends on the time zone of the machine, so the call only has to return.
  FormatLocalDateTime(INT64_MIN);
  EXPECT_EQ(ParseDateTimeToEpoch(""), 0);
  // The day needs both digits here, unlike in ParseLogDate; 0 is the answer to text that cannot be
  // read, and also that of the epoch itself.
  EXPECT_EQ(ParseDateTimeToEpoch("1/Jan/1980"), 0);
  EXPECT_EQ(ParseDateTimeToEpoch("__/Feb/2000 __:__:__"), 949'363'200) << "the beginning of the period";
  EXPECT_STREQ(FormatSecondsAsClock(3725).c_str(), "01:02:05");
  // The hours do not start again after a day: 360'000 / 3'600 = 100.
  EXPECT_STREQ(FormatSecondsAsClock(360'000).c_str(), "100:00:00");
}

// The finest part that is filled in decides the length: with an hour it is 3'600 seconds, with a
// day 86'400. Months and years follow the calendar, so February 2000 has 29 * 86'400 = 2'505'600
// seconds. An empty period counts as a year of 365 days.
TEST(Dates, PeriodsHaveTheirLength) {
  struct {
    const char* period;
    int64_t seconds;
  } cases[] = {
      {"", 31'536'000},
      {"__/___/2008 __:__:__", 31'622'400},
      {"__/___/2009 __:__:__", 31'536'000},
      {"__/Feb/2000 __:__:__", 2'505'600},
      {"__/Feb/1900 __:__:__", 2'419'200},
      {"__/Apr/2001 __:__:__", 2'592'000},
      {"12/Feb/2008", 86'400},
      {"12/Feb/2008 __:__:__", 86'400},
      {"12/Feb/2008 14:__:__", 3'600},
      {"12/Feb/2008 14:05:__", 60},
      {"12/Feb/2008 14:05:06", 1},
  };
  for (const auto& c : cases) EXPECT_EQ(GetDateBucketSeconds(c.period), c.seconds) << c.period;
}

TEST(LogDates, AreReadInEveryLayout) {
  // The layout is not taken to the letter. Separators may differ, as in 2000-10-05 for yyyy/mm/dd,
  // and a day may have one digit. With "auto", numbers between slashes are read month first, so
  // 31/12/1999 is corrupt, but with dots day first, so 03.04.1999 is the 3rd of April.
  struct {
    // A zone such as -0700 does not shift the result. Seconds since 1970 may have a fraction, and
    // 1291704950123 is taken as milliseconds.
    const char* format;
    const char* text;
    // A year of two digits gets its century by the layout: mm/dd/yyyy makes 2079 of 79, and
    // dd/mm/yy makes 1980 of 80, yet y/m/d makes 1970 of 70.
    const char* date;
  } cases[] = {
      {"dd/mmm/yyyy:hh:mm:ss", "10/Oct/2000:13:55:36 -0700", "10/Oct/2000"},
      {"dd/mmm/yyyy:hh:mm:ss", "[10/Oct/2000:13:55:36 -0700]", "10/Oct/2000"},
      {"dd/mmm/yyyy hh:mm:ss", "1/OCT/2000:13:55:36 -0700", "01/Oct/2000"},
      {"dd/mmm/yyyy:hh:mm:ss", "1/Oct/2000", "01/Oct/2000"},
      {"dd/mmm/yyyy:hh:mm:ss", "-", "{corrupt}"},
      {"www mmm dd hh:mm:ss GMT-hh:mm yyyy", "Tue Oct 10 13:55:36 GMT-07:00 2000", "10/Oct/2000"},
      {"yyyy/mm/dd hh:mm:ss", "2000-10-05 13:55:36.123", "05/Oct/2000"},
      {"yyyy/mm/dd hh:mm:ss", "2000-13-05 13:55:36", "{corrupt}"},
      {"mm/dd/yyyy:hh:mm:ss", "10/05/2000:13:55:36.5", "05/Oct/2000"},
      {"mm/dd/yyyy:hh:mm:ss", "10/05/99:13:55:36", "05/Oct/1999"},
      {"mm/dd/yy", "10/05/99", "05/Oct/1999"},
      {"mm/dd/yyyy", "12/31/99", "31/Dec/1999"},
      {"mm/dd/yyyy", "01/02/79", "02/Jan/2079"},
      {"mm/dd/yyyy", "01/02/1980", "02/Jan/1980"},
      {"dd/mm/yy", "31/12/80", "31/Dec/1980"},
      {"dd/mm/yyyy", "31/12/2005", "31/Dec/2005"},
      {"ddmmmyy", "05Oct00", "05/Oct/2000"},
      {"ddmmmyyyy", "5Oct2000", "05/Oct/2000"},
      {"dmmmyyyy", " 5Oct2000", "05/Oct/2000"},
      {"dd/mmm/yyyy", "5/Oct/2000", "05/Oct/2000"},
      {"d/mmm/yyyy", "15/Oct/2000", "15/Oct/2000"},
      {"mmm/dd/yyyy", "Oct/15/2000", "15/Oct/2000"},
      {"mmm/dd/yy", "Oct/15/00", "15/Oct/2000"},
      {"yyyymmdd", "20001015", "15/Oct/2000"},
      {"yymmdd", "991015", "15/Oct/1999"},
      {"yyyy-mm-dd", "2000-1-5", "05/Jan/2000"},
      {"yyyy/mm/dd", "2000/10/15", "15/Oct/2000"},
      {"mmddyyyy", "10152000", "15/Oct/2000"},
      {"yyyymmddhhmmss", "20001015135536", "15/Oct/2000"},
      {"yymmdd-hhmmss", "001015-135536", "15/Oct/2000"},
      {"m/d/yy h:mm", "1/5/00 3:04", "05/Jan/2000"},
      {"m/d/y", "1/15/5", "15/Jan/2005"},
      {"y/m/d", "70/1/15", "15/Jan/1970"},
      {"m/d/yyyy", "1/15/2005", "15/Jan/2005"},
      {"d/m/yyyy", "15/1/2005", "15/Jan/2005"},
      {"d/m/y", "15/13/2005", "{corrupt}"},
      {"mmdd", "1015", "15/Oct/2021"},
      {"mm/dd", "10/15", "15/Oct/2021"},
      {"mmm dd", "Oct  5", "05/Oct/2021"},
      {"dd mmm", " 5 Oct", "05/Oct/2021"},
      {"mmm dd yyyy", "Oct 15, 2000", "15/Oct/2000"},
      {"yyyy/mmm/dd", "2000/Oct/ 5", "05/Oct/2000"},
      {"mmmmm/dd/yyyy", "October/5/2000", "05/Oct/2000"},
      {"seconds_since_jan1_1970", "971186136", "10/Oct/2000"},
      {"seconds_since_jan1_1970", "971186136.789012", "10/Oct/2000"},
      {"seconds_since_jan1_1970", "1291704950123", "07/Dec/2010"},
      {"seconds_since_jan1_1970", "22895999", "{corrupt}"},
      {"TAI64N", "4000000037c219bf2ef02e94", "24/Aug/1999"},
      {"mmm dd hh:mm:ss yyyy", "Oct  5 13:55:36 2000", "05/Oct/2000"},
      {"mmm dd hh:mm:ss yyyy", "Oct 15 13:55:36     ", "{corrupt}"},
      {"auto", "Dec 31 1999", "31/Dec/1999"},
      {"auto", "12/31/1999", "31/Dec/1999"},
      {"auto", "31/12/1999", "{corrupt}"},
      {"auto", "03.04.1999", "03/Apr/1999"},
      {"auto", "1999.04.03", "03/Apr/1999"},
      {"auto", "2000-10-15 13:55:36", "15/Oct/2000"},
      {"auto", "[Tue Oct 10 13:55:36 2000]", "10/Oct/2000"},
      {"auto", "10/Oct/2035:13:55:36", "10/Oct/2035"},
      {"auto", "01/Jan/1970", "{corrupt}"},
      {"auto", "Feb  9", "09/Feb/2021"},
      {"auto", "", "{corrupt}"},
  };
  for (const auto& c : cases) {
    // {2021} is the year for layouts that have none: "Oct  5" becomes 05/Oct/2021.
    const DateLayout* format = ParseDateFormatName(c.format);
    EXPECT_STREQ(ParseLogDate(c.text, format, {2021}).c_str(), c.date) << c.format << " reads '" << c.text << "'";
  }
  // Names come from a fixed set and are not put together from their parts: dd/mmm/yyyy is known,
  // dd/mmm/yy is not.
  EXPECT_THROW(ParseDateFormatName("dd/mmm/yy"), Error);
  EXPECT_THROW(ParseDateFormatName(""), Error);
  // No text makes a reader look past its end.
  for (const auto& c : cases) {
    // Cuts off one character at a time, so that the text ends within every part once. The copy has
    // storage of its own, while pop_back keeps the old capacity; a memory checker can thus notice
    // a read behind the end.
    for (std::string text = "1/2 3:Oct 4-5 6 12:34:56 PM 2000 xyz"; !text.empty(); text.pop_back())
      ParseLogDate(std::string(text), ParseDateFormatName(c.format), {2021});
  }
}

// A date without a year belongs to the latest year in which it is not after today. On 3 January
// 2022, Jan 3 is in 2022, but Jan 4 would lie ahead and goes to 2021. Feb 29 goes back to a leap
// year, from March 2023 to 2020; Feb 30 is in no year and is corrupt.
TEST(LogDates, WithoutAYearLieBeforeToday) {
  const DateLayout* format = ParseDateFormatName("mmm dd");
  struct {
    const char* today;
    const char* text;
    const char* date;
  } cases[] = {
      {"03/Jan/2022 12:00:00", "Dec 31", "31/Dec/2021"}, {"03/Jan/2022 12:00:00", "Jan  4", "04/Jan/2021"},
      {"03/Jan/2022 12:00:00", "Jan  3", "03/Jan/2022"}, {"31/Dec/2021 12:00:00", "Jan  1", "01/Jan/2021"},
      {"31/Dec/2021 12:00:00", "Dec 31", "31/Dec/2021"}, {"05/Mar/2024 12:00:00", "Feb 29", "29/Feb/2024"},
      {"05/Mar/2023 12:00:00", "Feb 29", "29/Feb/2020"}, {"05/Mar/2023 12:00:00", "Feb 30", "{corrupt}"},
  };
  for (const auto& c : cases) {
    MissingYear year = ReadMissingYear("thisyear", ParseDateTimeToEpoch(c.today));
    EXPECT_STREQ(ParseLogDate(c.text, format, year).c_str(), c.date) << "on " << c.today;
  }
}

TEST(LogTimes, AreReadInEveryLayout) {
  struct {
    // Digits without separators are counted from the right, so 93000 is 09:30:00. At 12 o'clock AM
    // means hour 0 and PM hour 12; other PM hours get 12 added, so 1:15 pm is 13:15.
    const char* format;
    // In "2026-07-26:09:03:46" the reader must not take the day for the hour, and in
    // "20001015-13:55:36:12" it must leave the last number alone.
    const char* text;
    const char* time;
  } cases[] = {
      {"dd/mmm/yyyy:hh:mm:ss", "[10/Oct/2000:13:55:36 -0700]", "13:55:36"},
      {"dd/mmm/yyyy:hh:mm:ss", "1/Oct/2000:13:55:36 -0700", "13:55:36"},
      {"dd/mmm/yyyy:hh:mm:ss", "10/Oct/2000", "{corrupt}"},
      {"mm/dd/yyyy:hh:mm:ss", "10/05/2000:13:55:36", "13:55:36"},
      {"mm/dd/yyyy:hh:mm:ss", "10/05/00:13:55:36", "13:55:36"},
      {"www mmm dd hh:mm:ss GMT-hh:mm yyyy", "Tue Oct 10 13:55:36 GMT-07:00 2000", "13:55:36"},
      {"yyyy/mm/dd hh:mm:ss", "2000-10-05T13:55:36.123Z", "13:55:36"},
      {"yyyymmddhhmmss", "20001015135536", "13:55:36"},
      {"yymmdd-hhmmss", "001015-135536", "13:55:36"},
      {"hh:mm:ss", "13.55.36", "13:55:36"},
      {"hh:mm:ss", "13:55", "{corrupt}"},
      {"hh:mm:ss", "25:00:00", "{corrupt}"},
      {"hhmmss", "93000", "09:30:00"},
      {"h:mm:ss", " 9:05:07", "09:05:07"},
      {"h:mm:ss", "9:05:07", "09:05:07"},
      {"h:mm:ss GMT", "9:5:7 GMT", "09:05:07"},
      {"hhmm", "0930", "09:30:00"},
      {"hhmm", "09:30", "09:30:00"},
      {"h:mm", "9:30", "09:30:00"},
      {"h:mm:ss AM/PM", "12:15:00 AM", "00:15:00"},
      {"h:mm:ss AM/PM", "12:15:00 PM", "12:15:00"},
      {"h:mm:ss AM/PM", "1:15:00 pm", "13:15:00"},
      {"h:mm:ss AM/PM", "1:15:00 am", "01:15:00"},
      {"h:mm AM/PM", "12:30 PM", "12:30:00"},
      {"seconds_since_jan1_1970", "971186136", "13:55:36"},
      {"mmm dd hh:mm:ss yyyy", "Oct  5 13:55:36 2000", "13:55:36"},
      {"auto", "3:04pm", "15:04:00"},
      {"auto", "12.04 a.m.", "00:04:00"},
      {"auto", "2000-10-15 13:55:36", "13:55:36"},
      {"auto", "10/Oct/2000:13:55:36 -0700", "13:55:36"},
      {"auto", "2026-07-26:09:03:46", "09:03:46"},
      {"auto", "20001015-13:55:36:12", "13:55:36"},
      {"auto", "noon", "{corrupt}"},
  };
  for (const auto& c : cases) {
    const TimeLayout* format = ParseTimeFormatName(c.format);
    EXPECT_STREQ(ParseLogTime(c.text, format).c_str(), c.time) << c.format << " reads '" << c.text << "'";
  }
  // This name is known for dates but not for times.
  EXPECT_THROW(ParseTimeFormatName("m/d/yy h:mm"), Error);
  for (const auto& c : cases) {
    for (std::string text = "Oct  5 12:34:56 PM 2000 xyz 987654"; !text.empty(); text.pop_back())
      ParseLogTime(std::string(text), ParseTimeFormatName(c.format));
  }
}

}  // namespace
