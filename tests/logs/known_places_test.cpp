/*
 * Grows a random log in 300 updates, passes it on in blocks that end with a line, and checks after
 * each update how many places are kept and how far the end of a shortened log lies behind the
 * nearest one.
 */
#include "logs/sources/known_places.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

// However much of a log gets lost, at most half as much is read again, and few places are kept for that.
TEST(KnownPlaces, AreDenseTowardsTheEnd) {
  constexpr size_t longestLine = 100, blockSize = 256 << 10;
  std::mt19937 random(17);
  std::string log, text;
  KnownPlaces places;
  for (int update = 0; update < 300; update++) {
    const size_t end = log.size() + random() % (update % 50 == 0 ? 5'000'000 : 20'000);
    while (log.size() < end) {
      while (log.size() < end && text.size() < blockSize) {
        const std::string line = std::string(random() % longestLine, 'a') + "\n";
        log += line;
        text += line;
      }
      places.Add(log.size(), text);
      // The next text begins with the last pieceSize bytes of this one; a shorter text stays
      // whole.
      text.erase(0, text.size() - std::min(text.size(), KnownPlace::pieceSize));
    }
    EXPECT_LT(places.Get().size(), 60u);
    for (size_t lost = 1000; lost < log.size() - 100'000; lost *= 2) {
      const uint64_t left = log.size() - lost;
      const auto next = std::ranges::upper_bound(places.Get(), left, {}, &KnownPlace::end);
      ASSERT_NE(next, places.Get().begin()) << lost;
      // With 1000 bytes lost, at most 500 + 300 are read again. The three lines allow for places
      // that lie only at ends of lines.
      EXPECT_LE(left - std::prev(next)->end, lost / 2 + 3 * longestLine) << lost << " of " << log.size();
    }
  }
}
