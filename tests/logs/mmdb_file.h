#pragma once

#include <arpa/inet.h>

#include <array>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// Makes small databases in the format of ".mmdb" files: a tree with one level for each bit of an address in version 6,
// 16 zero bytes, the records and, behind a marker, a map that says how to read all this. Addresses in version 4 lie
// below ::/96.
class MmdbFile {
 public:
  using Map = std::vector<std::pair<std::string, std::string>>;  // values are made by the functions below

  static std::string Text(std::string_view text) { return Head(2, text.size()) + std::string(text); }
  static std::string Number(uint32_t number, int size) {  // of 2 or 4 bytes
    std::string bytes = Head(size == 2 ? 5 : 6, size);
    AppendNumber(bytes, number, size);
    return bytes;
  }
  static std::string Object(const Map& map) {
    std::string bytes = Head(7, map.size());
    for (const auto& [key, value] : map) bytes += Text(key) + value;
    return bytes;
  }
  static std::string List(const std::vector<std::string>& values) {
    std::string bytes = {static_cast<char>(values.size()), 4};  // an extended kind: 7 + 4
    for (const std::string& value : values) bytes += value;
    return bytes;
  }
  static std::string Named(const char* name) { return Object({{"names", Object({{"en", Text(name)}})}}); }

  void Add(const char* address, const std::string& record) {
    std::array<uint8_t, 16> bytes{};
    if (inet_pton(AF_INET, address, &bytes[12]) != 1) inet_pton(AF_INET6, address, bytes.data());
    size_t node = 0;
    for (int bit = 0; bit < 127; bit++) {
      int64_t& next = nodes[node][Side(bytes, bit)];
      if (next < 0) {
        next = static_cast<int64_t>(nodes.size());
        node = nodes.size();
        nodes.push_back({-1, -1});  // `next` is no longer valid
      } else {
        node = static_cast<size_t>(next);
      }
    }
    nodes[node][Side(bytes, 127)] = -2 - static_cast<int64_t>(records.size());
    records += record;
  }

  std::string Bytes() const {
    std::string bytes;
    const auto count = static_cast<int64_t>(nodes.size());
    for (const auto& node : nodes) {
      for (int64_t next : node) AppendNumber(bytes, next >= 0 ? next : next == -1 ? count : count + 16 - next - 2, 4);
    }
    return bytes + std::string(16, '\0') + records + "\xAB\xCD\xEFMaxMind.com" +
           Object({{"node_count", Number(static_cast<uint32_t>(count), 4)},
                   {"record_size", Number(32, 2)},
                   {"ip_version", Number(6, 2)},
                   {"binary_format_major_version", Number(2, 2)},
                   {"binary_format_minor_version", Number(0, 2)},
                   {"build_epoch", "\1\2\1"},  // one byte of the kind 7 + 2, and it must not be 0
                   {"database_type", Text("Test-City")},
                   {"languages", List({Text("en")})},
                   {"description", Object({{"en", Text("Test")}})}});
  }

 private:
  static std::string Head(int kind, size_t size) {
    if (size < 29) return {static_cast<char>(kind << 5 | size)};
    return {static_cast<char>(kind << 5 | 29), static_cast<char>(size - 29)};
  }
  static int Side(const std::array<uint8_t, 16>& address, int bit) { return address[bit / 8] >> (7 - bit % 8) & 1; }
  static void AppendNumber(std::string& bytes, uint64_t number, int size) {
    while (size-- > 0) bytes += static_cast<char>(number >> (8 * size));
  }

  std::vector<std::array<int64_t, 2>> nodes{{-1, -1}};  // -1: nothing known; below that: -2 - place of the record
  std::string records;
};
