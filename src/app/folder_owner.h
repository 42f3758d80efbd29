#pragma once

#include <string>

// When root runs the program, the process goes on as the user to whom the data of the installation belongs, with his
// groups: what root left there would be closed to him, and so to the web server and everybody who asks it for pages.
// Ports below 1024 stay open to the process, but it cannot type commands on root's terminal. Whoever is not root stays
// who he is.
void TakePlaceOfOwner();

// For the end of an error message: as whom to enter the command when the profiles are closed to this user. Else "".
std::string DescribeForeignOwner();
