#include "app/actions.h"
#include "logparse/profile_creation.h"

static const ActionFamily actions({
    {"recreate_profile", "rp", RecreateProfileAction},
});
