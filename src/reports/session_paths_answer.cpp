/*
 * Counts which pages sessions went to next, along the branches that the element opens, and gives
 * them as rows of a tree. The constructor builds the open branches from their paths. Add then
 * sends sessions down these branches and notes pages in lists of each thread. TakeTotals turns the
 * lists into ranked rows, and GiveRows walks the tree from the top, with the rows of an open
 * branch right below its page. WriteMoreOfRow describes the row in `shown`, so it has to be called
 * before the next row is given.
 */
#include "reports/session_paths_answer.h"

#include <algorithm>
#include <utility>

#include "config/config_node.h"
#include "reports/element_nodes.h"

namespace {

constexpr std::string_view pageDivider = "~1";
constexpr std::string_view allPages = "*";
constexpr std::string_view pageWithThatName = "~2";
constexpr size_t nextPagesShown = 5;

// A "~" gets a "0" behind it, so "~1" can't occur within an escaped page: "/a~1b" becomes
// "/a~01b". A page that is just "*" needs a text of its own, as "*" asks for all next pages.
std::string EscapePage(std::string_view page) {
  if (page == allPages) return std::string(pageWithThatName);
  std::string text;
  for (char c : page) {
    text += c;
    if (c == '~') text += '0';
  }
  return text;
}

// Goes through the text once and doesn't look again at what it has written, so "~01" gives "~1"
// and no divider.
std::string UnescapePage(std::string_view text) {
  if (text == pageWithThatName) return std::string(allPages);
  std::string page;
  for (size_t i = 0; i < text.size(); i++) {
    page += text[i];
    if (text.substr(i).starts_with("~0")) i++;
  }
  return page;
}

}  // namespace

SessionPathsAnswer::SessionPathsAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                                       const ReportScope& scope)
    : SessionAnswer(database, fields, element, scope),
      pages(fields.GetItems(columns[0].field)),
      through(pages.Find(element.through)),
      isThroughPage(element.type == "session_page_paths") {
  for (const std::string& path : element.openPaths) Open(path);
}

// Opens a branch for each page on the way: "/~1/docs/" opens "/" and below it "/docs/". The
// branches must stand before sessions are added, since Add looks them up from several threads
// without a lock.
void SessionPathsAnswer::Open(std::string_view path) {
  Branch* branch = &tree;
  while (!path.empty()) {
    size_t end = std::min(path.find(pageDivider), path.size());
    std::string_view page = path.substr(0, end);
    // Without a further divider `end` is the size of the path, and the limit keeps the prefix from
    // reaching beyond it.
    path.remove_prefix(std::min(end + pageDivider.size(), path.size()));
    if (page == allPages) {
      branch->showsAll = true;
      return;
    }
    auto& next = branch->open[pages.Find(UnescapePage(page))];
    // Paths with the same beginning share its branches, so one that exists is kept.
    if (!next) next = std::make_unique<Branch>(threads);
    branch = next.get();
  }
}

// Follows the session until it comes to a page that isn't open. With just "/" open, a session of
// "/", "/docs/" and "/help/" is noted under "/" at the top and under "/docs/" below it, and
// "/help/" is not looked at.
void SessionPathsAnswer::Add(size_t thread, const Session& session, rownum_t) {
  auto page = session.pages.begin();
  if (isThroughPage) page = std::ranges::find(session.pages, through, &Session::Page::item);
  if (page == session.pages.end()) return;
  Branch* branch = &tree;
  for (; page != session.pages.end(); ++page) {
    branch->nextPages[thread].pages.push_back(page->item);
    auto next = branch->open.find(page->item);
    if (next == branch->open.end()) return;
    branch = next->second.get();
  }
  // Reached only if the last page is open too: the session ended there.
  branch->nextPages[thread].pages.push_back(exit);
}

void SessionPathsAnswer::TakeTotals() {
  SessionAnswer::TakeTotals();
  // One place for each item number, with 0 for `exit`.
  std::vector<uint32_t> sessionsOfPages(pages.GetHighest() + 1);
  CountSessions(tree, sessionsOfPages);
}

// Pages 5, 7, 5 give the rows 5 with two sessions and 7 with one. `found` holds the pages whose
// count left zero, so that the rest of the long list needn't be searched or cleared.
void SessionPathsAnswer::CountSessions(Branch& branch, std::vector<uint32_t>& sessionsOfPages) {
  std::vector<uint32_t> found;
  for (const PagesOfThread& some : branch.nextPages) {
    for (uint32_t page : some.pages) {
      if (sessionsOfPages[page]++ == 0) found.push_back(page);
    }
  }
  for (uint32_t page : found) {
    branch.rows.push_back({static_cast<double>(std::exchange(sessionsOfPages[page], 0)), page});
  }
  // By now the counts are zero again, which lets the branches below use the same list.
  for (auto& [page, next] : branch.open) CountSessions(*next, sessionsOfPages);
}

void SessionPathsAnswer::GiveRows(const TakeRow& takeRow) {
  GiveBranch(tree, 0, "", takeRow);
}

void SessionPathsAnswer::GiveBranch(const Branch& branch, size_t depth, const std::string& path,
                                    const TakeRow& takeRow) {
  const size_t rowCount = branch.rows.size();
  // The range of rows that the element asks for holds for the top of the tree. Branches below
  // begin at their first row and have their own limit.
  const size_t first = depth == 0 ? element.firstRow : 0;
  const size_t end = depth == 0 ? element.endRow : branch.showsAll ? rowCount : nextPagesShown;
  auto addSortText = [&](uint64_t page, std::string& text) {
    const std::string item = pages.GetText(static_cast<uint32_t>(page));
    AddSortText(item, item, text);
  };
  std::vector<RankedRow> shownRows = TakeRowsInOrder(branch.rows, {}, first, end, addSortText);

  // Starts with all sessions of the branch and loses those of each shown row. With 9, 5, 4, 3, 2,
  // 1 and 1 sessions, five rows take 23 of 25, and "more" stands for 2 sessions on 2 pages.
  uint64_t sessionsLeft = 0;
  for (const RankedRow& row : branch.rows) sessionsLeft += static_cast<uint64_t>(row.rank);
  for (const RankedRow& row : shownRows) {
    auto page = static_cast<uint32_t>(row.row);
    auto sessions = static_cast<uint64_t>(row.rank);
    sessionsLeft -= sessions;
    if (page == exit) {
      GiveRow({.depth = depth, .kind = "exit", .sessions = sessions}, takeRow);
      continue;
    }
    std::string pagePath = path + (path.empty() ? "" : std::string(pageDivider)) + EscapePage(pages.GetText(page));
    auto next = branch.open.find(page);
    const bool isOpen = next != branch.open.end();
    GiveRow({.depth = depth, .path = pagePath, .isOpen = isOpen, .page = page, .sessions = sessions}, takeRow);
    if (isOpen) GiveBranch(*next->second, depth + 1, pagePath, takeRow);
  }
  if (depth > 0 && shownRows.size() < rowCount) {
    // The path ends in "*", which makes Open set `showsAll` for this branch.
    GiveRow({.depth = depth,
             .kind = "more",
             .path = path + std::string(pageDivider) + std::string(allPages),
             .sessions = sessionsLeft,
             .pagesLeftOut = rowCount - shownRows.size()},
            takeRow);
  }
}

void SessionPathsAnswer::GiveRow(ShownRow row, const TakeRow& takeRow) {
  // Must be set before the call, so that whoever takes the row can ask WriteMoreOfRow about it.
  shown = std::move(row);
  const ReportCell cells[] = {ReportCell::OfItem(shown.page), ReportCell::OfInt(static_cast<int64_t>(shown.sessions))};
  takeRow(cells);
}

void SessionPathsAnswer::WriteMoreOfRow(ConfigNode* row) const {
  WriteNumberNode(row, "depth", ReportCell::OfInt(static_cast<int64_t>(shown.depth)));
  AddSubnode(row, "kind", shown.kind);
  if (!shown.path.empty()) AddSubnode(row, "path", shown.path);
  if (shown.isOpen) AddSubnode(row, "is_open", "true");
  if (shown.pagesLeftOut > 0) {
    WriteNumberNode(row, "pages_left_out", ReportCell::OfInt(static_cast<int64_t>(shown.pagesLeftOut)));
  }
}
