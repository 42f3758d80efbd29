/*
 * Remembers places in a log by the bytes in front of them, and finds them again when the log has
 * lost text at its front. KnownPlaces keeps them dense near the end and sparse far back, with a
 * cheap sum and a checksum. PlaceSearch slides a window over the new text, updates the sum byte by
 * byte, and compares checksums only where the sum fits.
 */
#include "logs/sources/known_places.h"

#include <algorithm>
#include <set>

#include "base/digests.h"
#include "base/sstring.h"
#include "engine/items/text_hash.h"

namespace {

constexpr size_t pieceSize = KnownPlace::pieceSize;

// Plain byte values would give "ad" and "bc" the same sum, 197; their squares give 19409 and
// 19405.
uint32_t Square(char c) {
  const uint32_t byte = static_cast<uint8_t>(c);
  return byte * byte;
}

uint32_t SumUp(std::string_view piece) {
  uint32_t sum = 0;
  for (char c : piece) sum += Square(c);
  return sum;
}

std::string ComputeChecksum(std::string_view piece) {
  constexpr HashSeeds seeds = {0x6A09'E667'F3BC'C909, 0xBB67'AE85'84CA'A73B};
  return std::to_string(HashText64(piece, std::array<HashSeeds, 1>{seeds})[0]);
}

// The place behind a text, of which the end is known again.
KnownPlace Describe(uint64_t end, std::string_view text) {
  // A sum of 0 marks a place that PlaceSearch does not look for.
  if (text.size() < pieceSize) return {end, 0, ""};
  const std::string_view piece = text.substr(text.size() - pieceSize);
  return {end, SumUp(piece), ComputeChecksum(piece)};
}

}  // namespace

bool KnownPlace::EndsBehind(std::string_view piece) const {
  if (sum > 0) return ComputeChecksum(piece) == checksum;
  return ComputeMD5HexOfString(ReplaceAll(piece, std::string_view("\0", 1), "@")) == checksum;  // of earlier versions
}

void KnownPlaces::Add(uint64_t end, std::string_view text) {
  constexpr uint64_t shortestDistance = 256;
  const uint64_t start = end - text.size(), known = GetEnd();
  if (end == known && end > 0 && places.back().sum == 0) places.back() = Describe(end, text);
  if (end <= known) return;
  // Going back from the end, each distance is two thirds of the last: 3000 new bytes give 2000,
  // 1333, 888, 592, 394 and 262. The place is the next line end behind each.
  for (uint64_t distance = end - known; (distance = distance * 2 / 3) >= shortestDistance;) {
    const size_t lineEnd = text.find('\n', text.size() - std::min<uint64_t>(distance, text.size())) + 1;
    if (lineEnd >= pieceSize && start + lineEnd > GetEnd()) places.push_back({start + lineEnd, 0, ""});
  }
  if (GetEnd() < end) places.push_back({end, 0, ""});
  // Comes before the checksums, which are then computed only for places that stay.
  ThinOut();
  for (KnownPlace& place : places) {
    if (place.end > known) place = Describe(place.end, text.substr(0, place.end - start));
  }
}

// Leaves out a place where its neighbours are near enough to each other.
void KnownPlaces::ThinOut() {
  const uint64_t end = GetEnd();
  std::vector<KnownPlace> kept;
  for (size_t i = places.size(); i-- > 0;) {
    // With a kept place 400 bytes before the end and the next older one at 600, the place between
    // is left out; at 601 it stays. The newest and the oldest always stay.
    const bool isNeeded = kept.empty() || i == 0 || (end - places[i - 1].end) * 2 > (end - kept.back().end) * 3;
    if (isNeeded) kept.push_back(std::move(places[i]));
  }
  std::ranges::reverse(kept);
  places = std::move(kept);
}

PlaceSearch::PlaceSearch(const std::vector<KnownPlace>& places) : places(places), ends(places.size()), isOver(true) {
  for (const KnownPlace& place : places) {
    if (place.sum == 0) continue;
    lowSums.set(place.sum % lowSums.size());
    isOver = false;
  }
}

size_t PlaceSearch::Add(std::string_view text) {
  if (text.size() < pieceSize) return text.size();
  if (length == 0) {
    sum = SumUp(text.substr(0, pieceSize));
    Check(text.substr(0, pieceSize), pieceSize);
  }
  for (size_t end = pieceSize; end < text.size();) {
    sum += Square(text[end]) - Square(text[end - pieceSize]);
    end++;
    if (lowSums[sum % lowSums.size()]) Check(text.substr(end - pieceSize, pieceSize), length + end);
  }
  length += text.size() - pieceSize;
  // Past the old end of the newest place, no find would count in GetFound.
  isOver = isOver || length > places.back().end;
  return pieceSize;
}

// Of a text that comes again and again the first place counts: rather read lines twice than none.
void PlaceSearch::Check(std::string_view piece, uint64_t end) {
  for (size_t i = 0; i < places.size(); i++) {
    if (places[i].sum == sum && ends[i] == 0 && places[i].EndsBehind(piece)) ends[i] = end;
  }
  isOver = isOver || (ends.back() > 0 && ends.back() <= places.back().end);
}

std::vector<KnownPlace> PlaceSearch::GetFound() const {
  std::vector<KnownPlace> found;
  for (size_t i = 0; i < places.size(); i++) {
    const bool isBehindOthers = found.empty() || ends[i] > found.back().end;
    if (ends[i] > 0 && ends[i] <= places[i].end && isBehindOthers)
      found.push_back({ends[i], places[i].sum, places[i].checksum});
  }
  return found;
}

bool PlaceSearch::HasNewBeginning() const {
  std::set<uint64_t> distances;  // the same for two places: this is no chance
  for (size_t i = 0; i < places.size(); i++) {
    // Places at 1000 and 3000 that are found at 1200 and 3200 have both moved back by 200, so text
    // was put in front.
    if (ends[i] > places[i].end && !distances.insert(ends[i] - places[i].end).second) return true;
  }
  return false;
}
