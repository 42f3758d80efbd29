// Built-ins with which pages refer to each other and answer with something else than a page.

#include <fcntl.h>

#include <algorithm>

#include "base/errors.h"
#include "base/sstring.h"
#include "config/config_node.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "reports/csv_table.h"
#include "reports/table_readers.h"
#include "script/interp/builtin.h"
#include "script/interp/image_argument.h"
#include "web/answer_file.h"
#include "web/view_address.h"
#include "web/web_state.h"

namespace {

// address('p d f', 'r=page'): the address of another view, which keeps the profile, dates and filters of this one.
Value Address(Call& call) {
  const std::string_view kept = call.Text(0);
  AddressFields fields = call.ctx.State<WebState>().address;
  // What was just done ("saved") and the month that is leafed through are no part of the view.
  std::erase_if(fields, [&](const auto& field) {
    return field.first == "saved" || field.first == "m" || (kept != "*" && !HasWord(kept, field.first));
  });
  return BuildAddress(ChangeAddress(fields, call.Text(1)));
}

// The file is opened now: the page may delete it.
Value SendFile(Call& call) {
  const std::string path(call.Text(0));
  Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  if (!file.IsOpen()) throw Error("$lang_messages.ERROR_READ_FILE", {path});
  call.ctx.State<WebState>().answer.file = std::move(file);
  return {};
}

// The tables of a report, or of one of its elements, as a file for spreadsheets.
Value SendCsvTable(Call& call) {
  RunContext& ctx = call.ctx;
  try {
    AnswerFile file;
    WriteReportAsCsv(ctx, call.Node(0), {.isForSpreadsheets = true}, [&](std::string_view text) { file.Write(text); });
    ctx.State<WebState>().answer.file = file.Finish();
  } catch (const WriteError&) {
    SetNodeInt(ctx.processState.volatileNode, "status", 503);
    throw;
  }
  return {};
}

// A picture is the answer, as a PNG file.
Value SendImage(Call& call) {
  call.ctx.State<WebState>().picture = TakeImageAsPng(call, 0);
  return {};
}

const BuiltinFamily pageBuiltins{
    {"address", Address},
    {"send_file", SendFile},
    {"send_csv_table", ReadTables<SendCsvTable>},
    {"send_image", SendImage},
};

}  // namespace
