#include "web/sent_form.h"

#include <unistd.h>

#include <string>

#include "base/directories.h"
#include "base/file_lock.h"
#include "base/file_replacement.h"
#include "base/files.h"
#include "config/encrypted_values.h"
#include "config/installation.h"
#include "web/web_state.h"

namespace {

// A browser may keep a page and show it again. Who clicks there so much later wants it to be done again.
constexpr int64_t memorySeconds = 600;

// Nobody needs its file any more, and who waits for it makes a new one.
struct PassingLock {
  FileLock lock;
  ~PassingLock() { unlink(lock.GetPathname()); }
};

}  // namespace

void AnswerOnce(RunContext& ctx, std::string_view once, const std::function<void()>& answer) {
  WebState& web = ctx.State<WebState>();
  if (once.empty() || !web.request->pageInstead.empty()) return answer();
  const std::string directory = GetLogAnalysisInfoDirectory() + "auth_sessions/";
  CreateDirectoryPath(directory, true, 0700);
  const std::string path = directory + "form_" + SignText(web.request->http.target + "\n" + web.request->http.body);
  const PassingLock lock{{path + ".lock"}};

  const auto earlier = ReadFileIfExists(path);
  if (earlier && GetFileAgeSeconds(path) < memorySeconds) {
    web.answer.status = 303;
    web.answer.headers = *earlier;
    return;
  }
  answer();
  if (web.answer.status != 303) return;
  FileReplacement file(path, 0600);
  file.SkipFlushToDisk();
  file.Write(web.answer.headers);
  file.Finish();
}
