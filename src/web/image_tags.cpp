/*
 * Pictures come from one directory, which the web state knows both by its path and by its URL;
 * ComputeServerURLs is called when the URL is still empty. BuildImageTag looks on the disk first
 * and has MakeLighterCopy write a missing "dim_" picture there, so that later calls find it ready.
 */
#include "web/image_tags.h"

#include <gd.h>

#include <memory>
#include <string>

#include "base/errors.h"
#include "base/files.h"
#include "config/database_fields.h"
#include "config/web_text.h"
#include "web/server_urls.h"
#include "web/web_state.h"

static void MakeLighterCopy(const sstring& source, const sstring& target) {
  std::string original = ReadFileIfExists(source).value_or("");
  std::unique_ptr<gdImage, void (*)(gdImage*)> image(
      gdImageCreateFromGifPtr(static_cast<int>(original.size()), original.data()), gdImageDestroy);
  // A missing source was read as an empty text, which is no GIF either, so both cases end in this
  // error.
  if (!image) throw Error("$lang_messages.ERROR_READ_FILE", {source});
  for (int color = 0; color < gdImageColorsTotal(image); ++color) {
    // The entry for transparency is no visible color and keeps its value.
    if (color == gdImageGetTransparent(image)) continue;
    // The distance to white shrinks to a quarter: 55 becomes 255 - 200 / 4 = 205, and 255 stays as
    // it is.
    for (int* part : {&image->red[color], &image->green[color], &image->blue[color]}) *part = 255 - (255 - *part) / 4;
  }
  int size = 0;
  std::unique_ptr<void, void (*)(void*)> copy(gdImageGifPtr(image.get(), &size), gdFree);
  WriteTemporaryFile({static_cast<const char*>(copy.get()), static_cast<size_t>(size)}, target);
}

sstring BuildImageTag(RunContext& ctx, const sstring& name, int width, int height) {
  const WebState& web = ctx.State<WebState>();
  if (web.pictsDirectoryURL.empty()) ComputeServerURLs(ctx);
  if (name.starts_with("dim_") && !Contains(name, "..") && !FileExists(web.pictsDirectoryPathname + name))
    MakeLighterCopy(web.pictsDirectoryPathname + name.substr(4), web.pictsDirectoryPathname + name);
  if (!FileExists(web.pictsDirectoryPathname + name)) {
    throw Error("$lang_messages.ERROR_READ_FILE", {web.pictsDirectoryPathname + name});
  }
  sstring tag = "<img border=\"0\"";
  if (width != 0) tag += " width=\"" + std::to_string(width) + "\"";
  if (height != 0) tag += " height=\"" + std::to_string(height) + "\"";
  return tag + " src=\"" + EscapeForPage(web.pictsDirectoryURL + name) + "\">";
}

const char* GetFileIconName(RunContext& ctx, int databaseField, std::string_view value) {
  const bool isPage = databaseField == GetDatabaseFieldSet(ctx).Numbers().page;
  return isPage && value.ends_with('/') ? "dir.gif" : "file.gif";
}
