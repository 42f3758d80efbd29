#pragma once

#include <GeoIP.h>

#include <array>
#include <cstdint>
#include <map>
#include <string>

// Makes small GeoIP databases. A file is a tree with one level for each bit of the address: every node has two
// numbers, of its next nodes or, from the number of nodes on, of a place among the records behind the tree. Then
// come three bytes 0xFF, the kind of the database and the number of nodes.
class GeoIPFile {
 public:
  GeoIPFile(int edition, size_t numberSize) : edition(edition), numberSize(numberSize) {}

  void AddCity(const char* address, const char* country, const char* region, const char* city) {
    std::string record(1, static_cast<char>(GeoIP_id_by_code(country)));
    Add(address, record + region + '\0' + city + '\0' + '\0' + std::string(9, '\0'));
  }
  void AddName(const char* address, const char* name) { Add(address, std::string(name) + '\0'); }

  std::string Bytes() const {
    std::string bytes;
    for (const Node& node : nodes) {
      for (int64_t next : node) AppendNumber(bytes, next < 0 ? nodes.size() - next - 1 : next, numberSize);
    }
    bytes += records + "\xFF\xFF\xFF" + static_cast<char>(edition);
    AppendNumber(bytes, nodes.size(), 3);
    return bytes;
  }

 private:
  using Node = std::array<int64_t, 2>;  // -1: nothing known; below that: -1 - place of the record

  void Add(const char* address, const std::string& record) {
    unsigned long number = GeoIP_addr_to_num(address);
    size_t node = 0;
    for (int bit = 31; bit > 0; bit--) {
      int side = (number >> bit) & 1;
      if (nodes[node][side] < 0) {
        nodes[node][side] = static_cast<int64_t>(nodes.size());
        nodes.push_back({-1, -1});
      }
      node = nodes[node][side];
    }
    nodes[node][number & 1] = -1 - static_cast<int64_t>(records.size());
    records += record;
  }

  static void AppendNumber(std::string& bytes, uint64_t number, size_t size) {
    for (size_t i = 0; i < size; i++) bytes += static_cast<char>(number >> (8 * i));
  }

  int edition;
  size_t numberSize;
  std::vector<Node> nodes{{-1, -1}};
  std::string records = std::string(1, '\0');
};
