#!/bin/bash
# Makes a web log in the combined format, like that of a site whose visitors read several pages, over thirty days. Prints
# where it lies: it is made once and kept. With "year" it is like that of a large site over a year: 3.5 million hosts in
# 20 million lines, each seen for some days.
#   bench/make_log.sh LINES [year]
set -eu
lines=$1
form=${2:-month}
log=/tmp/korvane-web-$lines.log
[ "$form" = month ] || log=/tmp/korvane-web-$form-$lines.log

if [ ! -e "$log" ]; then
  echo "Making $log ..." >&2
  awk -v lines="$lines" -v form="$form" '
    function pick(n) { return int(rand() * n) }
    function page() { return "/" folders[1 + pick(6)] "/" int(3000 * rand() ^ 3) ".html" }
    function start(visitor) {
      returning = hosts < known ? hosts : known
      number = rand() < newHosts ? ++hosts : hosts - returning + 1 + pick(returning)
      host[visitor] = 1 + number * 7 % 223 "." int(number / 65536) "." int(number / 256) % 256 "." number % 256
      agent[visitor] = agents[int(161 * rand() ^ 2)]
      referrer[visitor] = rand() < 0.4 ? "-" : "https://www.google.com/search?q=" searches[1 + pick(5)] "+" pick(1000)
      left[visitor] = 1 + pick(reads)
    }
    BEGIN {
      srand(1)
      days = 30; newHosts = 0.85; known = lines; reads = 12
      if (form == "year") { days = 365; newHosts = 0.61; known = lines / 400; reads = 6 }
      split("31 30 31 30 31 31 30 31 30 31 31 28", monthDays, " ")
      split("Mar Apr May Jun Jul Aug Sep Oct Nov Dec Jan Feb", months, " ")
      for (month = 1; month <= 12; month++)
        for (day = 1; day <= monthDays[month]; day++)
          date[dates++] = sprintf("%02d/%s/%d", day, months[month], month <= 10 ? 2024 : 2025)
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
        second = int(i * days * 86400 / lines)
        visitor = pick(100)
        if (left[visitor] == 0) start(visitor)
        left[visitor]--
        isPage = !(visitor in lastPage) || rand() < 0.4
        url = isPage ? page() : parts[1 + pick(5)]
        printf "%s - - [%s:%02d:%02d:%02d +0100] \"GET %s HTTP/1.1\" %s %d \"%s\" \"%s\"\n",
               host[visitor], date[int(second / 86400)], int(second / 3600) % 24, int(second / 60) % 60, second % 60,
               url, status[1 + pick(10)], pick(100000), referrer[visitor], agent[visitor]
        if (isPage) referrer[visitor] = "http://www.example.com" url
        lastPage[visitor] = url
      }
    }' >"$log.new"
  mv "$log.new" "$log"
fi
echo "$log"
