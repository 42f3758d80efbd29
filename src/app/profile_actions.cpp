#include "app/actions.h"
#include "loading/profiles/profile_creation.h"

static const ActionFamily profileActions({
    {"recreate_profile", "rp", RecreateProfileAction},
});
