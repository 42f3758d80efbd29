#include "app/actions.h"
#include "tasks/scheduler.h"

static const ActionFamily actions({
    {"run_scheduler_task", "rst", RunSchedulerTaskAction},
});
