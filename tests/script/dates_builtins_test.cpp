#include "script/builtins_fixture.h"

using BuiltinsDatesTest = BuiltinsTest;

TEST_F(BuiltinsDatesTest, ConvertsDatesAndTimes) {
  ExpectValues({
      {"date_time_to_epoc('01/Jan/1970 00:00:01')", "1"},
      {"date_time_to_epoc('31/Dec/2037 23:59:59')", "2145916799"},
      {"date_time_to_epoc('01/Jan/2040 00:00:00')", "0"},
      {"date_time_to_epoc('1/Jan/1970')", "0"},
      {"epoc_to_date_time(-5) . epoc_to_date_time(2147483647)", "01/Jan/1970 00:00:0001/Jan/1970 00:00:00"},
      {"epoc_to_date_time('2211876000')", "03/Feb/2040 10:00:00"},
      {"epoc_to_date_time(date_time_to_epoc('29/Feb/2008 12:34:56'))", "29/Feb/2008 12:34:56"},
      {"length(epoc_to_local_date_time(now()))", "20"},
      {"date_time_duration('__/Feb/2000 __:__:__')", "2505600"},
      {"date_time_duration('12/Feb/2008 14:__:__')", "3600"},
  });
}

TEST_F(BuiltinsDatesTest, NormalizesTheLayoutsOfLogs) {
  ExpectValues({
      {"normalize_date('5/Mar/2024', 'dd/mmm/yyyy')", "05/Mar/2024"},
      {"normalize_date('never', 'yyyy-mm-dd')", "{corrupt}"},
      {"normalize_time('140309', 'hhmmss')", "14:03:09"},
      // Another layout at the same place in the script.
      {"string layout; for (int i = 0; i < 2; i++) (if (i == 0) then layout = 'mm/dd/yyyy' else layout = 'dd/mm/yyyy';"
       "normalize_date('03/05/2024', layout) . ' ')",
       "05/Mar/2024 03/May/2024 "},
      // Without a year it is the last one that had the day: of this one the first day is never in the future.
      {"substr(normalize_date('01/01', 'mm/dd'), 7) eq substr(epoc_to_date_time(now()), 7, 4)", "true"},
  });
  ExpectErrors({
      {"normalize_date('', 'no layout')", "$lang_messages.ERROR_LOG_DATE_FORMAT"},
      {"normalize_time('', 'no layout')", "$lang_messages.ERROR_LOG_TIME_FORMAT"},
  });
}
