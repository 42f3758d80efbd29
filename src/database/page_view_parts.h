#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/mapped_file.h"
#include "database/sessions.h"

// Page views on their way to become sessions. When there are many, they go to files by their owners, so that each part
// fits into memory and has whole sessions.
class PageViewParts {
 public:
  // The files are made at this path, but nobody sees them.
  PageViewParts(std::string path, size_t mostInMemory) : path(std::move(path)), mostInMemory(mostInMemory) {
    views.reserve(mostInMemory);  // what is not used of it takes no memory
  }

  void Add(const PageView& view) {
    views.push_back(view);
    if (views.size() >= mostInMemory) MoveToFiles();
  }
  bool IsEmpty() const { return views.empty() && files.empty(); }

  // Ends the adding and returns the number of parts.
  size_t Finish();
  std::vector<PageView> TakePart(size_t part);

 private:
  static constexpr size_t numFiles = 64;

  void MoveToFiles();

  std::string path;
  size_t mostInMemory;
  std::vector<PageView> views;
  std::vector<std::unique_ptr<MappedFile>> files;  // none as long as all views are in memory
};
