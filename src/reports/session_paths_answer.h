#pragma once

#include <map>
#include <memory>

#include "reports/session_answers.h"

// The ways of visitors through the site, as a tree: below each page that is opened stand the pages to which its
// sessions went next. Each session follows one branch. The tree begins with the first pages, or, for
// "session_page_paths", with the page that the element names in `through`, from its first visit in each session.
//
// The rows of the tree stand one below the other. Each also has
//
//   depth = 1
//   kind = "page"               "exit": the sessions that ended here; "more": the pages that are left out
//   path = "/~1/docs/"          what opens it, or closes it again; none for "exit"
//   is_open = "true"
//
// The element names what is open: open = { 0 = "/~1/docs/" }. In such a path "~1" stands between the pages, "~0" for
// "~", "~2" for a page that is called "*", and "*" as the last page for all next pages in place of the first ones.
class SessionPathsAnswer final : public SessionAnswer {
 public:
  SessionPathsAnswer(SQLDatabase& database, ReportFields& fields, const ReportElement& element,
                     const ReportScope& scope);

  void TakeTotals() override;
  void GiveRows(const TakeRow& takeRow) override;
  uint64_t GetRowCount() const override { return tree.rows.size(); }
  void WriteMoreOfRow(ConfigNode* row) const override;

 private:
  static constexpr uint32_t exit = 0;  // stands for a page after the last one
  struct alignas(cacheLine) PagesOfThread {
    std::vector<uint32_t> pages;
  };
  struct Branch {
    explicit Branch(size_t threads) : nextPages(threads) {}

    std::vector<PagesOfThread> nextPages;  // of each session that came here
    std::vector<RankedRow> rows;           // these pages, with their sessions
    bool showsAll = false;
    std::map<uint32_t, std::unique_ptr<Branch>> open;
  };
  struct ShownRow {
    size_t depth = 0;
    const char* kind = "page";
    std::string path;
    bool isOpen = false;
    uint32_t page = 0;
    uint64_t sessions = 0;
    size_t pagesLeftOut = 0;
  };

  void Open(std::string_view path);
  void Add(size_t thread, const Session& session, rownum_t firstRow) override;
  // Needs a zero for each page, and leaves that behind.
  static void CountSessions(Branch& branch, std::vector<uint32_t>& sessionsOfPages);
  void GiveBranch(const Branch& branch, size_t depth, const std::string& path, const TakeRow& takeRow);
  void GiveRow(ShownRow row, const TakeRow& takeRow);

  const FieldItems& pages;
  const uint32_t through;  // 0: from the first page on
  const bool isThroughPage;
  Branch tree{threads};
  ShownRow shown;  // the row that was given last
};
