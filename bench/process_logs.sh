#!/bin/bash
# Measures how fast the program turns a web log into entries: a million lines in the combined format, ten database
# fields, on one core.
#   bench/process_logs.sh [LINES]    (after scripts/build; the log is made once and kept in /tmp)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-1000000}
log=/tmp/korvane-bench-$lines.log

if [ ! -e "$log" ]; then
  echo "Making $log ..."
  awk -v lines="$lines" '
    function pick(n) { return int(rand() * n) }
    BEGIN {
      srand(1)
      for (i = 0; i < 40; i++) {
        version = 90 + i
        agents[2 * i] = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/" version ".0.0.0 Safari/537.36"
        agents[2 * i + 1] = "Mozilla/5.0 (X11; Linux x86_64; rv:" version ".0) Gecko/20100101 Firefox/" version ".0"
      }
      agents[80] = "Mozilla/5.0 (compatible; Googlebot/2.1; +http://www.google.com/bot.html)"
      split("/ /docs/ /index.html /style.css /app.js /img/logo.png /img/photo.jpg", pages, " ")
      split("200 200 200 304 404", status, " ")
      split("- https://www.example.com/start.html https://www.google.com/search?q=log+analysis", referrers, " ")
      for (i = 0; i < lines; i++) {
        second += pick(2)
        page = pick(3) ? "/item/" pick(5000) "?from=" pick(9) : pages[1 + pick(7)]
        printf "%d.%d.%d.%d - - [%02d/Mar/2024:%02d:%02d:%02d +0100] \"GET %s HTTP/1.1\" %s %d \"%s\" \"%s\"\n",
               1 + pick(9), pick(50), pick(10), pick(10), 1 + int(second / 86400), int(second / 3600) % 24,
               int(second / 60) % 60, second % 60, page, status[1 + pick(5)], pick(100000),
               referrers[1 + pick(3)], agents[pick(81)]
      }
    }' >"$log"
fi

installation=$(mktemp -d /tmp/korvane-bench-XXXXXX)
trap 'rm -rf "$installation"' EXIT
cp -R build/korvane/. "$installation"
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
time taskset -c 0 "$installation/korvane" -p bench -a process_logs >"$installation/entries.csv"
echo "$(($(wc -l <"$installation/entries.csv") - 1)) entries, $(sha256sum <"$installation/entries.csv" | cut -c1-16)"
