// The functions of the client library of MariaDB (mysql.h) that the program uses.

#include <mariadb/mysql.h>

#include "base/late_library.h"

// The functions below must keep the parameters that mysql.h declares. With others they would be
// overloads, and the declared functions would stay undefined.
static void* FindFunction(const char* name) {
  return FindLateFunction("libmariadb.so.3", name,
                          "MySQL and MariaDB servers cannot be reached: install the package libmariadb3.");
}

// --- Connections
int mysql_server_init(int argc, char** argv, char** groups) {
  // TryToConnect runs this once, before its first mysql_init, and goes on only when it gives 0.
  CALL_LATE_LIBRARY(mysql_server_init, argc, argv, groups);
}
MYSQL* mysql_init(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_init, connection);
}
// What the value points to depends on the option: an unsigned for time-outs, a my_bool for TLS
// switches, the text itself for a character set.
int mysql_options(MYSQL* connection, enum mysql_option option, const void* value) {
  CALL_LATE_LIBRARY(mysql_options, connection, option, value);
}
// What begin stores through its first argument is handed to the other three; the owner comes to
// begin as its last. A begin that does not return 0 refuses the file, and a read of 0 bytes ends
// it.
void mysql_set_local_infile_handler(MYSQL* connection, int (*begin)(void**, const char*, void*),
                                    int (*read)(void*, char*, unsigned), void (*end)(void*),
                                    int (*getError)(void*, char*, unsigned), void* owner) {
  CALL_LATE_LIBRARY(mysql_set_local_infile_handler, connection, begin, read, end, getError, owner);
}
MYSQL* mysql_real_connect(MYSQL* connection, const char* host, const char* user, const char* password,
                          const char* database, unsigned port, const char* socket, unsigned long flags) {
  CALL_LATE_LIBRARY(mysql_real_connect, connection, host, user, password, database, port, socket, flags);
}
my_socket mysql_get_socket(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_get_socket, connection);
}
int mysql_select_db(MYSQL* connection, const char* database) {
  CALL_LATE_LIBRARY(mysql_select_db, connection, database);
}
void mysql_close(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_close, connection);
}

// --- Statements
int mysql_real_query(MYSQL* connection, const char* statement, unsigned long length) {
  CALL_LATE_LIBRARY(mysql_real_query, connection, statement, length);
}
my_ulonglong mysql_affected_rows(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_affected_rows, connection);
}
unsigned mysql_warning_count(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_warning_count, connection);
}
unsigned mysql_errno(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_errno, connection);
}
const char* mysql_error(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_error, connection);
}

// --- Results
MYSQL_RES* mysql_use_result(MYSQL* connection) {
  CALL_LATE_LIBRARY(mysql_use_result, connection);
}
unsigned mysql_num_fields(MYSQL_RES* result) {
  CALL_LATE_LIBRARY(mysql_num_fields, result);
}
MYSQL_FIELD* mysql_fetch_field_direct(MYSQL_RES* result, unsigned column) {
  CALL_LATE_LIBRARY(mysql_fetch_field_direct, result, column);
}
MYSQL_ROW mysql_fetch_row(MYSQL_RES* result) {
  CALL_LATE_LIBRARY(mysql_fetch_row, result);
}
// Holds for the row fetched last, so FetchNextRow asks again after each one.
unsigned long* mysql_fetch_lengths(MYSQL_RES* result) {
  CALL_LATE_LIBRARY(mysql_fetch_lengths, result);
}
// Also reads away the rows that nobody fetched, which makes the connection ready for another
// statement.
void mysql_free_result(MYSQL_RES* result) {
  CALL_LATE_LIBRARY(mysql_free_result, result);
}
