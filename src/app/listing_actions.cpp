// Actions that print the names of what a profile or the installation has, one in each line.

#include <cstdio>

#include "app/actions.h"
#include "config/config_node.h"
#include "config/process_state.h"
#include "config/profile.h"
#include "config/run_context.h"

// Prints the direct subnodes only, by node name and in the order of Subnodes(); an empty group
// prints nothing.
static void PrintNames(ConfigNode* group) {
  for (ConfigNode* node : group->Subnodes()) printf("%s\n", node->GetName());
}

// The path is relative to the node of the current profile. A profile without that group ends in an
// error, so empty output means that the group is there but has no entries.
static void PrintNamesInProfile(RunContext& ctx, const char* group) {
  PrintNames(GetCurrentProfile(ctx).GetNode()->GetSubnodeByPath(group, IfMissing::Raise));
}

static void ListProfilesAction(RunContext& ctx) {
  PrintNames(ctx.processState.profiles);
}

static void ListReportsAction(RunContext& ctx) {
  PrintNamesInProfile(ctx, "statistics.reports");
}

static void ListLogFieldsAction(RunContext& ctx) {
  PrintNamesInProfile(ctx, "log.fields");
}

static void ListDatabaseFieldsAction(RunContext& ctx) {
  PrintNamesInProfile(ctx, "database.fields");
}

// The functions above are static, so this table is the only way to them: long name, short name,
// function.
static const ActionFamily listingActions({
    {"list_profiles", "lp", ListProfilesAction},
    {"list_reports", "lr", ListReportsAction},
    {"list_log_fields", "llf", ListLogFieldsAction},
    {"list_database_fields", "ldf", ListDatabaseFieldsAction},
});
