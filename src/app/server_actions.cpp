#include "app/actions.h"
#include "web/run_web_server.h"

static const ActionFamily actions({
    {"web_server", "", RunWebServer},
});
