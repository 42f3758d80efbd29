#pragma once

class ConfigNode;
class Profile;

// Fills the node with what lists of profiles show of a database: the entries and their days, and how the last operation
// went. It opens no database and waits for nobody.
//
//   database_is_ready_for_reporting = true
//   entries = 1284331
//   earliest_date_time = "01/Mar/2024"                       this one and the next only where there are entries
//   latest_date_time = "05/Mar/2024"
//   last_modification_time = "05/Mar/2024 13:04:09"          of the data, in UTC; only where there is a database
//   last_modification_time_localtime = "05/Mar/2024 14:04:09"
//   outcome = { ... }                                        see database_outcome.h
//   removal = { ... }                                        the same of the last removal of entries
//   mail = { ... }                                           and of the last mail that a report page left to a task
//   writing_task_id = 48211                                  only while somebody writes the database
//   problem = "The file ... is damaged. ..."                 only where reports cannot be had; the numbers lack then
void DescribeDatabase(Profile& profile, ConfigNode* status);
