#pragma once

#include <bitset>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Up to where a log was read, and how that place is known again: by the last 1 KB before it. A log may lose other text,
// which moves the place further in front.
struct KnownPlace {
  static constexpr size_t pieceSize = 1024;

  uint64_t end = 0;      // in bytes from the start of the text
  uint32_t sum = 0;      // of the squares of the bytes, by which a search finds them; earlier versions had none
  std::string checksum;  // their digest; empty: nobody knows

  bool EndsBehind(std::string_view piece) const;
};

// The places of a log that is being read: its last one, and earlier ones in case that the last text gets lost. They are
// half as dense at twice the distance from the end, so that at most half as much is read again as was lost.
class KnownPlaces {
 public:
  KnownPlaces() = default;
  // Of a log that was begun earlier.
  explicit KnownPlaces(std::vector<KnownPlace> known) : places(std::move(known)) {}

  // The log was read up to this place, and this text stands before it.
  void Add(uint64_t end, std::string_view text);
  uint64_t GetEnd() const { return places.empty() ? 0 : places.back().end; }
  // The last one comes last.
  const std::vector<KnownPlace>& Get() const { return places; }

 private:
  void ThinOut();

  std::vector<KnownPlace> places;
};

// Looks for known places in a text, as far as the last of them was.
class PlaceSearch {
 public:
  explicit PlaceSearch(const std::vector<KnownPlace>& places);

  // The next text, which may end anywhere. Returns how many of its last bytes must come again in front of the next one.
  size_t Add(std::string_view text);
  // Whether more text would tell nothing new.
  bool IsOver() const { return isOver; }

  // Those that are where they were, or further in front, with their ends in this text.
  std::vector<KnownPlace> GetFound() const;
  // Whether the text has got a new beginning, behind which the known text goes on.
  bool HasNewBeginning() const;

 private:
  void Check(std::string_view piece, uint64_t end);

  const std::vector<KnownPlace>& places;
  std::vector<uint64_t> ends;    // in this text, of each place; 0: not found
  std::bitset<1 << 16> lowSums;  // the last bits of all sums
  uint64_t length = 0;           // of the text before the next one
  uint32_t sum = 0;              // of the last piece
  bool isOver;
};
