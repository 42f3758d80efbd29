#!/bin/bash
# Measures how long pages take, from request to last byte, and how many the server gives in a second.
#   bench/web_pages.sh [LINES]    lines of the log behind the reports (after scripts/build)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-1000000}
. bench/installation.sh

server=
end() {
  [ -z "$server" ] || { kill "$server" && wait "$server" || true; }
  rm -rf "$installation"
}
trap end EXIT
data=$installation/LogAnalysisInfo
"$korvane" -a new_profile -name bench -log "$log" >/dev/null
"$korvane" -p bench -a build_database >/dev/null
for ((i = 1; i < 200; i++)); do sed "s/^bench = /bench$i = /" "$data/profiles/bench.cfg" >"$data/profiles/bench$i.cfg"; done

WEB_SERVER_PORT=0 "$korvane" -ws t >"$installation/output" &
server=$!
until [ -e "$data/IPC/URL" ]; do sleep 0.1; done
address=http://127.0.0.1:$(sed 's/.*:\([0-9]*\).*/\1/' "$data/IPC/URL")/
ask() { curl -sf -b "$installation/cookies" -c "$installation/cookies" "$@"; }
ask -o /dev/null -d "code=$(<"$data/SetupCode")&username=a&password1=measurement&password2=measurement" "$address"

# The middle of 41 requests.
measure() {
  local name=$1 target=$2
  ask -w '%{time_total}\n' -o /dev/null "$address$target&[1-41]" | sort -n | sed -n 21p |
    awk -v name="$name" '{ printf "%-45s %6.1f ms\n", name, $1 * 1000 }'
}
measure "static file" "style-8.1.1.css?"
measure "documentation page" "?dp=documentation"
measure "list of 200 profiles" "?"
measure "overview of $lines lines" "?dp=report&p=bench"
measure "report page of $lines lines" "?dp=report&p=bench&r=page"

begin=$(date +%s%N)
for client in 1 2 3 4 5 6 7 8; do ask -o /dev/null "$address?dp=documentation&[1-500]" & clients+=($!); done
wait "${clients[@]}"
echo "$((4000 * 1000000000 / ($(date +%s%N) - begin))) pages a second for 8 clients"
