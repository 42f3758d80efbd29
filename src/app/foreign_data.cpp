#include "app/foreign_data.h"

#include <fstream>
#include <iterator>

#include "config/installation.h"

std::string DescribeForeignData() {
  const std::string data = GetLogAnalysisInfoDirectory();
  std::ifstream list(data + "checksums.cfg");  // which scripts/install-data writes
  const std::string text{std::istreambuf_iterator<char>(list), {}};
  if (data.empty() || text.empty() || Contains(text, "build = \"" + std::string(dataBuild) + "\"")) return "";
  return "the data in " + data +
         " belongs to another build of the program: bring it up to date with scripts/install-data " + data;
}
