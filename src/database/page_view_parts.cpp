/*
 * Collects page views in memory and spreads them over mapped files when they get too many, so that
 * Finish and then one TakePart for each part give them back.
 */
#include "database/page_view_parts.h"

#include "base/file_trees.h"

void PageViewParts::MoveToFiles() {
  while (files.size() < numFiles) {
    files.push_back(std::make_unique<MappedFile>(path, MappedFile::ReadWrite));
    DeleteFileRetry(path);
  }
  std::vector<std::vector<PageView>> parts(numFiles);
  // Owner 130 goes to file 2, and so does each later view of that owner.
  for (const PageView& view : views) parts[view.owner % numFiles].push_back(view);
  for (size_t i = 0; i < numFiles; i++)
    files[i]->Append({reinterpret_cast<const char*>(parts[i].data()), parts[i].size() * sizeof(PageView)});
  views.clear();
}

size_t PageViewParts::Finish() {
  if (files.empty()) return 1;
  MoveToFiles();
  return numFiles;
}

std::vector<PageView> PageViewParts::TakePart(size_t part) {
  if (files.empty()) return std::move(views);
  std::span<PageView> stored = files[part]->Elements<PageView>();
  std::vector<PageView> taken(stored.begin(), stored.end());
  files[part].reset();
  return taken;
}
