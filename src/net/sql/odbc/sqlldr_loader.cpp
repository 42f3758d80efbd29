/*
 * Loads each block of lines by running sqlldr as a child process. The constructor builds the
 * control text once; Send writes it to a file with the lines behind it, puts the login into a
 * second file, runs the program and judges it by its exit status. As sqlldr logs in by itself, its
 * rows are not part of a transaction on the connection.
 */
#include "net/sql/odbc/sqlldr_loader.h"

#include <sys/wait.h>
#include <unistd.h>

#include "base/directories.h"
#include "base/errors.h"
#include "base/file_replacement.h"
#include "base/processes.h"
#include "config/installation.h"
#include "net/sql/load_file.h"

SqlldrLoader::SqlldrLoader(SQLConnection& connection, std::string_view table, std::vector<SQLColumn> itsColumns)
    : TextTableLoader(connection, table, std::move(itsColumns), {.hasBackslashes = false, .lineEnd = "\n"}) {
  std::string fields;
  for (const SQLColumn& column : columns) {
    fields += (fields.empty() ? "" : ", ") + connection.GetServer().QuoteName(column.name);
    if (column.type == SQLColumn::Time) fields += " TIMESTAMP \"YYYY-MM-DD HH24:MI:SS\"";
    // Without a size sqlldr takes at most 255 bytes for a field. A character has up to 4 bytes in
    // UTF-8, so a length of 100 gives CHAR(400).
    if (column.type == SQLColumn::Text) fields += " CHAR(" + std::to_string(4 * column.length) + ")";
  }
  header = "LOAD DATA\nCHARACTERSET AL32UTF8\nINFILE *\nAPPEND INTO TABLE " + this->table +
           "\nFIELDS TERMINATED BY X'09'\nTRAILING NULLCOLS\n  ( " + fields + " )\nBEGINDATA\n";
}

static void WriteOwnFile(const std::string& path, std::initializer_list<std::string_view> texts) {
  FileReplacement file(path, 0600);
  file.SkipFlushToDisk();
  for (std::string_view text : texts) file.Write(text);
  file.Finish();
}

// The password stands in a file that only we can read, and not among the arguments, which everyone can. What sqlldr
// says about rows that it could not load stays.
void SqlldrLoader::Send(std::string_view lines, uint64_t) {
  const SQLServer& server = connection.GetServer();
  const std::string directory = GetLogAnalysisInfoDirectory() + "TemporaryFiles/";
  CreateDirectoryPath(directory);
  const std::string path = directory + MakeLoadFileName();
  const std::string control = path + ".ctl", parameters = path + ".par", log = path + ".log", bad = path + ".bad";
  WriteOwnFile(control, {header, lines});
  WriteOwnFile(parameters, {"userid=", server.username, "/\"", server.password, "\"\n"});
  // It reads the control file and numbers as this says, whatever the user is used to.
  const std::string language = "NLS_LANG=AMERICAN_AMERICA.AL32UTF8";
  // The program "env" sets NLS_LANG for this child alone. With errors=0 the first row that is
  // refused ends the load, so a status of 0 means that none was.
  const int status =
      RunForegroundProcess("env", {language, "sqlldr", "parfile=" + parameters, "control=" + control, "log=" + log,
                                   "bad=" + bad, "silent=feedback,header", "errors=0", "DIRECT=TRUE"});
  // Both go before the status is looked at, so that the password does not stay on disk after a
  // failed load either.
  unlink(parameters.c_str());
  unlink(control.c_str());
  // This is the status with which env reports that it did not find the program.
  if (WIFEXITED(status) && WEXITSTATUS(status) == 127) throw Error("$lang_messages.ERROR_SQLLDR_MISSING");
  if (status != 0) throw Error("$lang_messages.ERROR_SQLLDR", {server.GetName(), log});
  unlink(log.c_str());
  unlink(bad.c_str());
}
