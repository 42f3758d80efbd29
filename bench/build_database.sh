#!/bin/bash
# Measures how fast the program builds the database of a web log: a million lines, with the profile that the program
# makes for them. GoAccess reads the same log, when it is installed.
#   bench/build_database.sh [LINES]    (after scripts/build)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-1000000}
. bench/installation.sh

measure() {
  local TIMEFORMAT="$1: %R s (%U s in the program, %S s in the system)"
  time "${@:2}" >/dev/null
}

"$korvane" -a new_profile -name bench -log "$log" >/dev/null
measure "One core" taskset -c 0 "$korvane" -p bench -a build_database
measure "All cores" "$korvane" -p bench -a build_database
tail -n $((lines / 100)) "$log" >"$installation/more.log"
measure "An update with $((lines / 100)) lines" \
  "$korvane" -p bench -a update_database -log.source.0.pathname "$installation/more.log"
echo "The database takes $(du -sh "$installation/LogAnalysisInfo/Databases/bench" | cut -f1)."

if type goaccess >/dev/null 2>&1; then
  measure "GoAccess" goaccess "$log" --log-format=COMBINED --no-progress -o "$installation/report.html"
fi
