# The scripts that measure the program begin with this: $log becomes a web log of $lines lines, and $installation a
# directory with the program as it comes, which is deleted in the end.
log=$(bench/make_log.sh "$lines")
installation=$(mktemp -d /tmp/korvane-bench-XXXXXX)
trap 'rm -rf "$installation"' EXIT
cp build/korvane/korvane "$installation"
scripts/install-data "$installation/LogAnalysisInfo"
korvane=$installation/korvane
