/*
 * Turns a ProgressSnapshot into text, either a progress file with one group for each step or a
 * single line for a terminal. Both take the position of the meter from GetOverallFraction, which
 * weighs the steps with GetShare and adds the part that GetStepFraction finds for the reported
 * one. The functions keep no state and work on their arguments alone, so a caller can format a
 * copy without holding a lock.
 */
#include "tasks/progress_file.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "base/cfg_tokenizer.h"

namespace {

// Appends printf-like text.
template <class... Args>
void Print(std::string& out, const char* format, Args... args) {
  // snprintf returns the length that the whole text would have had, so the clamp keeps append
  // inside the buffer. At most 199 bytes come through; texts of unknown length go to PrintText
  // instead.
  char text[200];
  const int length = snprintf(text, sizeof text, format, args...);
  out.append(text, std::clamp<size_t>(length, 0, sizeof text - 1));
}

void PrintText(std::string& out, const char* name, const sstring& value) {
  out += name;
  out += " = ";
  AppendQuotedValue(out, value);
  out += '\n';
}

double GetStepFraction(const ProgressStep& step) {
  // An unknown maximum counts as nothing done, and a value past its maximum as complete: 120 of
  // 100 gives 1.
  const double fraction = step.maximum != 0 ? step.value / step.maximum : 0;
  return fraction >= 0 ? std::min(fraction, 1.0) : 0;  // also for a value that is no number
}

// Of the meter for the whole task steps have equal shares, but reading a log takes longer than what follows from it.
double GetShare(const ProgressStep& step) {
  return step.name.starts_with("reading_log_data") ? 8 : 1;
}

long GetElapsed(const ProgressStep& step, time_t now) {
  return step.startTime ? now - step.startTime : 0;
}

long GetRemaining(const ProgressStep& step, time_t now) {
  const long elapsed = GetElapsed(step, now);
  // Assumes that the rest goes at the speed so far: 30 seconds for 25 of 100 make 30 * 100 / 25 -
  // 30 = 90 to go. Without a value there is no speed to go by, and the result is 0.
  const double remaining = step.value > 0 ? elapsed * step.maximum / step.value - elapsed : 0;
  return remaining > 0 && remaining < 1e15 ? static_cast<long>(remaining) : 0;
}

// In quotes, "value" is an entry like any other; bare it would be the value of the group itself.
void PrintStep(std::string& out, const ProgressSnapshot& snapshot, int index, int reported) {
  const ProgressStep& step = snapshot.steps.All()[index];
  Print(out, "    %d = {\n", index);
  PrintText(out, "      label", step.label);
  PrintText(out, "      suboperation_description", step.description);
  Print(out, "      \"value\" = %.0f\n      max_value = %.0f\n", step.value, step.maximum);
  // Steps before the reported one count as complete, even one that the task has skipped: its two
  // times are still 0, and so is the time shown.
  if (index < reported) {
    Print(out, "      time_elapsed = %ld\n      time_remaining = 0\n      percent_complete = 100.0\n",
          static_cast<long>(step.endTime - step.startTime));
  } else if (index == reported) {
    Print(out, "      time_elapsed = %ld\n      time_remaining = %ld\n      percent_complete = %.2f\n",
          GetElapsed(step, snapshot.now), GetRemaining(step, snapshot.now), GetStepFraction(step) * 100);
  } else {
    out += "      time_elapsed = 0\n      time_remaining = 0\n      percent_complete = 0.0\n";
  }
  Print(out, "    } # %d\n", index);
}

void PrintDetail(std::string& out, const char* item, uint64_t value, const char* type) {
  Print(out, "    %s = {\n      label = \"$lang_stats.progress.details.%s\"\n", item, item);
  Print(out, "      \"value\" = %llu\n      display_format_type = \"%s\"\n", static_cast<unsigned long long>(value),
        type);
  Print(out, "    } # %s\n", item);
}

void PrintLogDetails(std::string& out, const ProgressSnapshot& s) {
  // A clock that was set back must not give a huge unsigned number. In the first second this is 0,
  // and the rates are left out, as the average would divide by it.
  const uint64_t seconds = std::max<time_t>(s.now - s.startTime, 0);
  PrintDetail(out, "log_lines_processed", s.logLines, "integer");
  if (seconds) {
    PrintDetail(out, "average_log_lines_per_second", s.logLines / seconds, "integer");
    PrintDetail(out, "current_log_lines_per_second", s.currentRates.lines, "integer");
    PrintDetail(out, "maximum_log_lines_per_second", s.maximumRates.lines, "integer");
  }
  PrintDetail(out, "log_bytes_processed", s.logBytes, "bandwidth");
  if (s.downloadedBytes) PrintDetail(out, "log_bytes_downloaded", s.downloadedBytes, "bandwidth");
  if (seconds) {
    PrintDetail(out, "average_log_bytes_per_second", s.logBytes / seconds, "bandwidth");
    PrintDetail(out, "current_log_bytes_per_second", s.currentRates.bytes, "bandwidth");
    PrintDetail(out, "maximum_log_bytes_per_second", s.maximumRates.bytes, "bandwidth");
  }
}

// Shortens a text to this many columns, with "..." in its middle, or pads it. Bytes of one UTF-8 character stay
// together, and a control character out of a file name cannot reach the terminal.
std::string FitText(std::string_view text, int columns) {
  std::vector<std::string> characters;
  for (const char c : text) {
    // Continuation bytes of UTF-8 have the form 10xxxxxx; one at the very start has no character
    // to join and becomes its own.
    const bool continues = (c & 0xC0) == 0x80 && !characters.empty();
    if (continues) {
      characters.back() += c;
    } else {
      characters.emplace_back(1, static_cast<unsigned char>(c) < ' ' || c == 127 ? '?' : c);
    }
  }
  const int length = static_cast<int>(characters.size());
  std::string out;
  const auto append = [&](int from, int to) {
    for (int i = std::max(from, 0); i < to; ++i) out += characters[i];
  };
  if (length <= columns) {
    append(0, length);
    return out.append(columns - length, ' ');
  }
  // The head, the three dots, the tail and the blank at the end add up to the columns: 10 gives 3
  // + 3 + 3 + 1, and 11 gives 3 + 3 + 4 + 1. Below 4 this cannot work out, so FormatProgressLine
  // asks only for more than 3.
  const int half = columns / 2;
  const int tail = columns % 2 ? half - 1 : half - 2;
  append(0, half - 2);
  out += "...";
  append(length - tail, length);
  return out += ' ';
}

std::string FormatBar(double fraction) {
  std::string positions(20, ' ');
  // Each position stands for 5 percent: 0.52 fills 10.4 of them, so ten get a # and the rest of
  // 0.4 a single dash. At 1 all 20 are full and there is no further one to set.
  const double filled = fraction * 20;
  const size_t whole = static_cast<size_t>(filled);
  std::fill_n(positions.begin(), whole, '#');
  const double rest = filled - whole;
  if (whole < positions.size() && rest > 1.0 / 3) positions[whole] = rest > 2.0 / 3 ? '=' : '-';
  std::string bar = "[" + positions + "]";
  Print(bar, " %.2f%%", fraction * 100);
  return bar;
}

}  // namespace

double GetOverallFraction(const ProgressSteps& steps) {
  const int count = static_cast<int>(steps.All().size());
  if (count == 0) return 0;
  const int reported = std::max(steps.ReportedIndex(), 0);
  // While the list still grows, what is done of the last step would make the meter jump back with the next one.
  double done = 0, all = 0;
  for (int i = 0; i < count; i++) {
    const double share = GetShare(steps.All()[i]);
    all += share;
    if (i < reported) done += share;
    // A log half read before two other steps gives 8 * 0.5 of 8 + 1 + 1, that is 0.4.
    if (i == reported && steps.IsDefined()) done += share * GetStepFraction(steps.All()[i]);
  }
  return done / all;
}

std::string FormatProgressFile(const ProgressSnapshot& snapshot) {
  const int count = static_cast<int>(snapshot.steps.All().size());
  const int reported = std::max(snapshot.steps.ReportedIndex(), 0);
  std::string out = "progress = {\n";
  PrintText(out, "  major_task", snapshot.majorTask);
  Print(out, "  task_id = \"%ld\"\n", snapshot.taskId);
  PrintText(out, "  label", snapshot.label);
  Print(out, "  progress_meter_position = %.2f\n", GetOverallFraction(snapshot.steps) * 100);
  Print(out, "  number_of_steps = %d\n  current_step = %d\n", count, reported);
  if (snapshot.hasError) {
    PrintText(out, "  error_message", snapshot.errorMessage);
    PrintText(out, "  error_traceback", snapshot.errorTraceback);
  }
  out += "  step = {\n";
  for (int i = 0; i < count; ++i) PrintStep(out, snapshot, i, reported);
  // The current step is given as 0 also when there are none, so a reader finds an entry of that
  // number.
  if (count == 0) {
    Print(out,
          "    0 = {\n      label = \"none\"\n      suboperation_description = \"none\"\n      \"value\" = 0\n"
          "      max_value = 1\n      time_elapsed = %ld\n      time_remaining = 0\n      percent_complete = 0.0\n    "
          "}\n",
          static_cast<long>(snapshot.now - snapshot.startTime));
  }
  out += "  } # step\n  details = {\n";
  if (snapshot.showLogDetails) PrintLogDetails(out, snapshot);
  out += "  } # details\n} # progress\n";
  return out;
}

std::string FormatProgressLine(const ProgressSnapshot& snapshot, int width) {
  const int reported = snapshot.steps.ReportedIndex();
  const ProgressStep step = reported >= 0 ? snapshot.steps.All()[reported] : ProgressStep{.description = ""};
  const std::string bar = FormatBar(GetOverallFraction(snapshot.steps));
  std::string lines;
  if (snapshot.logLines && step.name.starts_with("reading_log_data")) {
    Print(lines, "%llue", static_cast<unsigned long long>(snapshot.logLines));
  }
  const long seconds = snapshot.now - snapshot.startTime;
  std::string elapsed;
  Print(elapsed, "%02ld:%02ld:%02ldE", seconds / 3600, seconds / 60 % 60, seconds % 60);

  const int room = width - static_cast<int>(bar.size() + lines.size() + elapsed.size()) - 4;
  const sstring& text = step.description == "-" ? step.label : step.description;
  std::string line = room > 3 ? FitText(text, room) : "";
  line += ' ' + bar + ' ' + lines + ' ' + elapsed + ' ';
  // With a text in it the line has the right width already, and its size would mislead, since it
  // counts bytes and not columns.
  const int columns = room > 3 ? width : static_cast<int>(line.size());
  if (columns < width) line.append(width - columns, ' ');
  return line;
}
