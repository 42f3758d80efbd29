#include "app/actions.h"
#include "loading/profiles/profile_creation.h"

static const ActionFamily actions({
    {"recreate_profile", "rp", RecreateProfileAction},
});
