#!/bin/bash
# Measures how fast the program brings the entries of a web log to a MariaDB server, which it starts: a million lines,
# with the profile that the program makes for them. For comparison the server reads the same rows from a file.
#   bench/database_server.sh [LINES]    (after scripts/build)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-1000000}
. bench/installation.sh

mkdir "$installation/data"
/usr/sbin/mariadbd --no-defaults --skip-grant-tables --skip-networking --user="$(id -un)" \
  --datadir="$installation/data" --tmpdir="$installation" --socket="$installation/socket" \
  >"$installation/server.log" 2>&1 &
server=$!
trap 'kill $server; wait $server; rm -rf "$installation"' EXIT
sql() { mariadb --no-defaults -S "$installation/socket" -N -e "$1" "${@:2}"; }
until sql "create database logs" 2>/dev/null; do sleep 0.1; done

measure() {
  local TIMEFORMAT="$1: %R s"
  time "${@:2}" >/dev/null
}
run() {
  "$korvane" -p bench -database.options.server.type mysql -database.options.server.database_name logs \
    -database.options.server.socket "$installation/socket" "$@"
}

"$korvane" -a new_profile -name bench -log "$log" >/dev/null
measure "A build with all tables on the server" run -a build_database
sql "select * from main_table" logs >"$installation/rows"
sql "create table copy like main_table" logs
measure "The server reads the rows of main_table from a file" \
  sql "load data local infile '$installation/rows' into table copy" logs
tail -n $((lines / 100)) "$log" >"$installation/more.log"
measure "An update with $((lines / 100)) lines" \
  run -a update_database -log.source.0.pathname "$installation/more.log"
