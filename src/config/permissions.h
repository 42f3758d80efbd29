#pragma once

class RunContext;

// Permission bits of an option such as "security.database_directory_permissions" (octal). A missing option stands for
// "security.default_permissions", and when there is none either, for `whenMissing`.
unsigned PermissionsOption(RunContext& ctx, const char* option, unsigned whenMissing = 0755);

// Gives base/ the permissions that the options name. Called whenever these may have changed.
void ApplyPermissions(RunContext& ctx);
