#!/bin/bash
# Makes a web log in the combined format, like that of a site whose visitors read several pages, over thirty days. Prints
# where it lies: it is made once and kept.
#   bench/make_log.sh LINES
set -eu
lines=$1
log=/tmp/korvane-web-$lines.log

if [ ! -e "$log" ]; then
  echo "Making $log ..." >&2
  awk -v lines="$lines" '
    function pick(n) { return int(rand() * n) }
    function page() { return "/" folders[1 + pick(6)] "/" int(3000 * rand() ^ 3) ".html" }
    function start(visitor) {
      number = rand() < 0.85 ? ++hosts : 1 + pick(hosts)
      host[visitor] = 1 + number * 7 % 223 "." int(number / 65536) "." int(number / 256) % 256 "." number % 256
      agent[visitor] = agents[int(161 * rand() ^ 2)]
      referrer[visitor] = rand() < 0.4 ? "-" : "https://www.google.com/search?q=" searches[1 + pick(5)] "+" pick(1000)
      left[visitor] = 1 + pick(12)
    }
    BEGIN {
      srand(1)
      for (i = 0; i < 80; i++) {
        version = 80 + i
        agents[2 * i] = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/" version ".0.0.0 Safari/537.36"
        agents[2 * i + 1] = "Mozilla/5.0 (X11; Linux x86_64; rv:" version ".0) Gecko/20100101 Firefox/" version ".0"
      }
      agents[160] = "Mozilla/5.0 (compatible; Googlebot/2.1; +http://www.google.com/bot.html)"
      split("blog projects docs/guide docs/reference articles/2023 articles/2024", folders, " ")
      split("/style.css /app.js /img/logo.png /img/photo.jpg /favicon.ico", parts, " ")
      split("log analysis sed awk server", searches, " ")
      split("200 200 200 200 200 200 200 301 304 404", status, " ")
      for (i = 0; i < lines; i++) {
        second = int(i * 30 * 86400 / lines)
        visitor = pick(100)
        if (left[visitor] == 0) start(visitor)
        left[visitor]--
        isPage = !(visitor in lastPage) || rand() < 0.4
        url = isPage ? page() : parts[1 + pick(5)]
        printf "%s - - [%02d/Mar/2024:%02d:%02d:%02d +0100] \"GET %s HTTP/1.1\" %s %d \"%s\" \"%s\"\n",
               host[visitor], 1 + int(second / 86400), int(second / 3600) % 24, int(second / 60) % 60, second % 60,
               url, status[1 + pick(10)], pick(100000), referrer[visitor], agent[visitor]
        if (isPage) referrer[visitor] = "http://www.example.com" url
        lastPage[visitor] = url
      }
    }' >"$log.new"
  mv "$log.new" "$log"
fi
echo "$log"
