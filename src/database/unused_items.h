#pragma once

class Profile;

// After log entries were removed: takes the texts out of the database that no entry has any more, such as the addresses
// of visitors. The numbers of items never change, so another database takes its place, with the same entries. The
// caller has the write lock, and no database of the profile open.
void ForgetUnusedItems(Profile& profile);
inline constexpr const char* unusedItemsStep = "removing_unused_items";  // in which it shows its progress
