#pragma once

#include <string>
#include <string_view>

// The data that was built together with the program; see scripts/data-build. "" in tests.
inline std::string_view dataBuild;

// What to do when the data of the installation belongs to another build than this one, as after only the program was
// copied over an old one. Scripts and messages may be missing then, this one too: it stands in the program. "" when the
// two fit.
std::string DescribeForeignData();
