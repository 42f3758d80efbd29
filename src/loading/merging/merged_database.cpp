/*
 * Gathers the entries of the subprofiles into one loader for the merged database. FetchEntries
 * makes a new loader for each attempt, and Fetching goes through the subprofiles in turn:
 * SubprofileRows reads a piece, MergedEntries packs it, and Add hands the block to the loader. A
 * mark per subprofile tells how many rows are here; when it no longer fits, the attempt is dropped
 * and a new copy begins.
 */
#include "loading/merging/merged_database.h"

#include "base/errors.h"
#include "base/threads.h"
#include "config/messages.h"
#include "config/profile.h"
#include "loading/merging/subprofile_rows.h"
#include "tasks/safe_points.h"
#include "tasks/task_progress.h"

namespace {

class Fetching {
 public:
  Fetching(RunContext& ctx, const std::vector<Subprofile>& subprofiles, FetchedEntries& fetched)
      : ctx(ctx), subprofiles(subprofiles), fetched(fetched) {}

  // False when what is here already has to go: the numbers of its rows have changed.
  bool Run() {
    Profile& merged = fetched.loader->GetDatabase().GetProfile();
    marks.resize(subprofiles.size());
    // A new copy keeps its blank marks, so that reading starts at row 0. An update without marks
    // ends here and becomes a new copy.
    if (!fetched.isNewCopy) marks = ReadMarks(merged, subprofiles);
    if (marks.empty()) return false;
    StartProgressStep(ctx, "fetching_entries", fetched.isNewCopy ? CountEntries() : -1);
    std::vector<std::unique_ptr<SubprofileRows>> rows;
    for (size_t i = 0; i < subprofiles.size(); i++) {
      // The mark is copied, so the counting in Add does not shift which row is taken for known.
      rows.push_back(std::make_unique<SubprofileRows>(ctx, subprofiles[i], marks[i]));
    }
    // Those that do not answer are waited for together.
    if (rows.size() > 1) RunSideBySide(rows.size(), [&](size_t i) { rows[i]->LookForServer(); });
    for (size_t i = 0; i < subprofiles.size(); i++) {
      MergedEntries entries(merged);
      if (!Fetch(i, *rows[i], entries)) return false;
      rows[i].reset();  // with its connections
    }
    SetMarks(merged, subprofiles, marks);
    return true;
  }

 private:
  double CountEntries() {
    double count = 0;
    for (const Subprofile& subprofile : subprofiles) count += SubprofileRows(ctx, subprofile, {}).CountRows();
    return count;
  }

  bool Fetch(size_t number, SubprofileRows& rows, MergedEntries& entries) {
    SubprofileMark& mark = marks[number];
    for (bool isLast = false; !isLast;) {
      StopIfCancelled();
      SubprofileRows::Piece piece;
      try {
        piece = rows.Read(entries);
      } catch (const Error& error) {
        if (fetched.isNewCopy) throw;
        // Blocks added before the error stay, and the mark counts just these, so the next update
        // goes on behind them.
        fetched.missing += (fetched.missing.empty() ? "" : " ") + GetErrorText(ctx, error);
        return true;
      }
      // Comes before Add, so that no rows under a changed numbering reach the loader. Once rows
      // were added, this also holds between two pieces of a new copy.
      if (mark.rows > 0 && (piece.numbering != mark.numbering || !piece.hasKnownRows)) return false;
      Add(number, entries.TakeBlock());
      mark.numbering = piece.numbering;
      if (!piece.lastRow.empty()) mark.lastRow = piece.lastRow;
      isLast = piece.isLast;
    }
    return true;
  }

  void Add(size_t number, EntryBlock block) {
    marks[number].rows += block.numEntries;
    fetched.count += block.numEntries;
    if (TaskProgress* progress = FindTaskProgress(ctx)) progress->SetPosition(static_cast<double>(fetched.count));
    std::vector<EntryBlock> blocks;
    blocks.push_back(std::move(block));
    fetched.loader->Add(std::move(blocks), number);
  }

  RunContext& ctx;
  const std::vector<Subprofile>& subprofiles;
  FetchedEntries& fetched;
  std::vector<SubprofileMark> marks;
};

}  // namespace

FetchedEntries FetchEntries(Profile& merged, ReadMode mode) {
  constexpr int mostCopies = 3;
  std::vector<Subprofile> subprofiles = GetSubprofiles(merged);
  const std::string deleted = RemoveDeletedSubprofiles(merged.GetContext(), subprofiles);
  if (subprofiles.empty()) throw Error("$lang_messages.ERROR_NO_PROFILE_FITS", {deleted});
  // With ReadMode::All, copies runs from 1 to 3: three new copies at most. Otherwise 0 comes
  // first, an update, and up to three new copies follow it.
  for (int copies = mode == ReadMode::All ? 1 : 0; copies <= mostCopies; copies++) {
    FetchedEntries fetched{.isNewCopy = copies > 0, .deleted = copies > 0 ? deleted : ""};
    fetched.loader = std::make_unique<DatabaseLoader>(merged, fetched.isNewCopy ? ReadMode::All : ReadMode::New);
    if (Fetching(merged.GetContext(), subprofiles, fetched).Run()) return fetched;
  }
  throw Error("$lang_messages.ERROR_SUBPROFILES_CHANGE");
}
