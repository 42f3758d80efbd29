#!/bin/bash
# Measures what parsing servers gain: a database is built with one of them, and with four. The log has JSON lines, whose
# format is a script, since servers are for logs that take long to parse. On a busy machine look at the processor time: a
# build lasts at least as long as its busiest process works.
#   bench/parsing_servers.sh [LINES]    (after scripts/build)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-200000}
. bench/installation.sh
servers=()
trap 'kill "${servers[@]}" 2>/dev/null; rm -rf "$installation"' EXIT

json=$installation/access.json
sed -E 's/^([^ ]+) - - \[([^]]+)\] "([^"]*)" ([0-9]+) ([0-9]+) "([^"]*)" "([^"]*)"$/{"time_local":"\2","remote_addr":"\1","request":"\3","status":"\4","body_bytes_sent":"\5","http_referrer":"\6","http_user_agent":"\7"}/' "$log" >"$json"
"$korvane" -a new_profile -name bench -log "$json" >/dev/null

ticks() { awk '{ print $14 + $15 }' "/proc/$1/stat"; }
measure() {  # with so many servers
  local options=(-log.processing.distributed.method listed_servers) before=() i busiest=0
  for ((i = 0; i < $1; i++)); do
    options+=("-log.processing.distributed.servers.$i.hostname" 127.0.0.1)
    options+=("-log.processing.distributed.servers.$i.port" "${ports[i]}")
    before+=("$(ticks "${servers[i]}")")
  done
  local TIMEFORMAT="$1 servers: %R s; the feeder worked %U s in the program and %S s in the system,"
  time "$korvane" -p bench -a build_database "${options[@]}" >/dev/null
  for ((i = 0; i < $1; i++)); do
    local worked=$(($(ticks "${servers[i]}") - before[i]))
    ((worked <= busiest)) || busiest=$worked
  done
  echo "  the busiest server $((busiest / 100)).$(printf %02d $((busiest % 100))) s"
}

ports=()
for i in 0 1 2 3; do
  "$korvane" -a start_parsing_server -psp 0 >"$installation/server$i" &
  servers+=($!)
  until grep -qs listens "$installation/server$i"; do sleep 0.05; done
  ports+=("$(sed -E 's/.*port ([0-9]+).*/\1/' "$installation/server$i")")
done
measure 1
measure 4
