#!/bin/bash
# Measures how fast the program brings the entries of a web log to a MariaDB server, which it starts: a million lines,
# with the profile that the program makes for them. For comparison the server reads the same rows from a file.
#   bench/database_server.sh [LINES]    (after scripts/build)
set -eu
cd "$(dirname "$0")/.."
lines=${1:-1000000}
log=$(bench/make_log.sh "$lines")

directory=$(mktemp -d /tmp/korvane-bench-XXXXXX)
mkdir "$directory/data"
/usr/sbin/mariadbd --no-defaults --skip-grant-tables --skip-networking --user="$(id -un)" \
  --datadir="$directory/data" --tmpdir="$directory" --socket="$directory/socket" >"$directory/server.log" 2>&1 &
server=$!
trap 'kill $server; wait $server; rm -rf "$directory"' EXIT
sql() { mariadb --no-defaults -S "$directory/socket" -N -e "$1" "${@:2}"; }
until sql "create database logs" 2>/dev/null; do sleep 0.1; done

cp -R build/korvane/. "$directory"
# What a build makes for its user may be older than the program.
rm -rf "$directory"/LogAnalysisInfo/{Databases/*,profiles/*,default_profile.cfg}
measure() {
  local TIMEFORMAT="$1: %R s"
  time "${@:2}" >/dev/null
}
korvane() {
  "$directory/korvane" -p bench -database.options.server.type mysql -database.options.server.database_name logs \
    -database.options.server.socket "$directory/socket" "$@"
}

"$directory/korvane" -a new_profile -name bench -log "$log" >/dev/null
measure "A build with all tables on the server" korvane -a build_database
sql "select * from main_table" logs >"$directory/rows"
sql "create table copy like main_table" logs
measure "The server reads the rows of main_table from a file" \
  sql "load data local infile '$directory/rows' into table copy" logs
tail -n $((lines / 100)) "$log" >"$directory/more.log"
measure "An update with $((lines / 100)) lines" \
  korvane -a update_database -log.source.0.pathname "$directory/more.log"
