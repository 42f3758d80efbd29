#!/bin/bash
# Makes a web log in the combined format, once, and prints its name: it is kept in /tmp.
#   bench/make_log.sh LINES
set -eu
lines=$1
log=/tmp/korvane-bench-$lines.log

if [ ! -e "$log" ]; then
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
echo "$log"
