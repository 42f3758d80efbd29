#include "support/scratch_directory.h"
