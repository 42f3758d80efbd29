#include "app/actions.h"
#include "logparse/formats/profile_creation.h"

static const ActionFamily actions({
    {"recreate_profile", "rp", RecreateProfileAction},
});
