#include "config/permissions.h"

#include <cstdlib>
#include <string>

#include "base/directories.h"
#include "base/errors.h"
#include "config/node_access.h"

unsigned PermissionsOption(RunContext& ctx, const char* option, unsigned whenMissing) {
  for (const char* name : {option, "security.default_permissions"}) {
    const std::string text(GetOption(ctx, name, ""));
    if (text.find_first_not_of("01234567") != text.npos)
      throw PlainError("The option '" + std::string(name) + "' needs octal digits, such as 0750, not '" + text + "'");
    const unsigned permissions = strtoul(text.c_str(), nullptr, 8) & 07777;
    if (permissions != 0) return permissions;
  }
  return whenMissing;
}

void ApplyPermissions(RunContext& ctx) {
  SetPermissions(Permissions::Default, PermissionsOption(ctx, "security.default_permissions"));
  SetPermissions(Permissions::Installation, PermissionsOption(ctx, "security.log_analysis_info_directory_permissions"));
  SetPermissions(Permissions::DatabaseDirectory, PermissionsOption(ctx, "security.database_directory_permissions"));
  SetPermissions(Permissions::DatabaseFile, PermissionsOption(ctx, "security.database_file_permissions", 0644));
}
