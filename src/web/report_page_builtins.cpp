// Built-ins for what stands around the numbers of a report.

#include "base/errors.h"
#include "config/messages.h"
#include "config/node_access.h"
#include "config/process_state.h"
#include "config/web_text.h"
#include "reports/mail/file_references.h"
#include "script/interp/builtin.h"
#include "web/image_tags.h"

namespace {

Value FileRef(Call& call) {
  return GetFileRefURL(call.ctx, call.Text(0));
}

// A page goes on without a picture that cannot be had.
Value Image(Call& call) {
  std::string name(call.Text(0));
  int width = call.Int(1), height = call.Int(2);
  try {
    return BuildImageTag(call.ctx, name, width, height);
  } catch (const Error& error) {
    SetMessageParameter(call.ctx, "error_message", GetErrorText(call.ctx, error));
    return {};
  }
}

Value PrepareForFinalOutput(Call& call) {
  return UnescapeBackslashes(call.Text(0));
}

// --- Reports were once kept under ids. Old templates still call these; nothing is kept any more.

Value GetReportId(Call&) {
  return "report_ids_are_deprecated";
}
Value HasNoReport(Call&) {
  return false;
}
Value DoNothing(Call&) {
  return {};
}
Value RaiseNotImplemented(Call& call) {
  throw PlainError(std::string(call.Name()) + "() is no longer implemented");
}
Value RaiseRetired(Call& call) {
  throw PlainError(std::string(call.Name()) + "() is no longer available");
}

const BuiltinFamily reportPageBuiltins{
    {"fileref", FileRef},
    {"image", Image},
    {"prepare_for_final_output", PrepareForFinalOutput},
    {"generate_report_id", GetReportId},
    {"cached_report_exists", HasNoReport},
    {"display_cached_report", DoNothing},
    {"delete_cached_report", DoNothing},
    {"generate_report", DoNothing},
    {"report_progress_exists", RaiseNotImplemented},
    {"cancel_report", RaiseRetired},
};

}  // namespace
