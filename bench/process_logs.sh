#!/bin/bash
# Measures how fast the program turns a web log into entries: a million lines in the combined format, ten database
# fields, on one core.
#   bench/process_logs.sh [LINES]    (after scripts/build; the log is made once and kept in /tmp)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-1000000}
. bench/installation.sh

cat >"$installation/LogAnalysisInfo/profiles/bench.cfg" <<PROFILE
bench = {
  inherit = "default_profile"
  log = {
    inherit = "log_formats.apache_combined.log"
    source.0 = { type = "local" pathname = "$log" pattern_is_regular_expression = "false" process_subdirectories = "false" }
    fields.page_views.type = "integer"
  }
  database.fields = {
    date_time = { } hostname = { } page = { } file_type = { } server_response = { } referrer = { }
    web_browser = { } operating_system = { } hits.type = "int" size.type = "float"
  }
}
PROFILE

TIMEFORMAT="$lines lines: %R s (%U s in the program, %S s in the system)"
time taskset -c 0 "$korvane" -p bench -a process_logs >"$installation/entries.csv"
echo "$(($(wc -l <"$installation/entries.csv") - 1)) entries, $(sha256sum <"$installation/entries.csv" | cut -c1-16)"
