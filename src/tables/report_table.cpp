/*
 * Looks up the report table's name in the volatile configuration node.
 */
#include "tables/report_table.h"

#include "config/node_access.h"
#include "config/process_state.h"

sstring GetReportTableName(RunContext& ctx) {
  return GetNodeString(ctx, ctx.processState.volatileNode, "report_table_name");
}
