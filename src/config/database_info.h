#pragma once

// What is known of the current profile's database: filled in by the folders that read databases.
class DatabaseInfo {};
