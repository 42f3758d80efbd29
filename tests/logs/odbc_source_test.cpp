/*
 * Reads a log from a table in a MariaDB server through ODBC and checks the text that its rows
 * become. The constructor gives each test an empty table and a plain query; the test then adds
 * rows, changes the query if it has to, and calls Read(), Build() or Update(). A read that fails
 * is expected as a text with the message in place of the log.
 */
#include "logs/log_source_fixture.h"
#include "support/error_of.h"
#include "support/odbc_sources.h"
#include "support/shipped_data.h"

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class ODBCSourceTest : public LogSourceTest {
 protected:
  ODBCSourceTest() {
    AddShippedData(ctx, "language/english/lang_messages", state.currentLanguage);
    // The database is made anew, so no rows of an earlier test are left.
    Sql("CREATE OR REPLACE DATABASE web; CREATE TABLE web.log (id BIGINT, t DATETIME(6), url TEXT, agent VARCHAR(99), "
        "c CHAR(9), "
        "d DATE, h TIME, b BIT, n TINYINT, f DECIMAL(9,2), t2 DATETIME)");
    Set("log.source.0.type", "odbc");
    Set("log.source.0.server.dsn", "weblog");
    Set("log.source.0.server.database_name", "web");
    SetQuery("select * from log");
  }

  void SetQuery(const std::string& query) { Set("log.source.0.query", query); }
  void Sql(const std::string& statements) { MariaDBServer::Get().Run(statements); }
  // Both ends belong to the range: the sequence table `seq_1_to_3` of MariaDB yields 1, 2 and 3,
  // and the rows get the urls /1, /2 and /3.
  void AddRows(int from, int to) {
    Sql("INSERT INTO web.log (id, url) SELECT seq, CONCAT('/', seq) FROM web.seq_" + std::to_string(from) + "_to_" +
        std::to_string(to));
  }
  // The text for the rows of AddRows() with the same range. Row 3 becomes "3 /3 ", with a space
  // behind the last field too.
  static std::string GetLines(int from, int to) {
    std::string lines;
    for (int i = from; i <= to; i++) lines += std::to_string(i) + " /" + std::to_string(i) + " \n";
    return lines;
  }

  const OdbcSources sources{{"weblog"}};
};

constexpr const char* header = "#Software: Korvane ODBC Query Exporter\n#Fields: id url\n";

}  // namespace

TEST_F(ODBCSourceTest, RowsAreThoseOfATableInAFile) {
  Set("log.miscellaneous.log_data_type", "csv");
  // Backslashes are used up on the way to the table: the eight behind "C:" are four in the string
  // and one in the expected text.
  Sql("INSERT INTO web.log (id, t, url, agent, c) VALUES (7, '2024-03-05 10:20:30.5', 'a, \\\"b\\\"\r\nCafé ', '#1', "
      "'c'),"
      " (8, NULL, ' 27\\\"', 'C:\\\\\\\\', NULL)");
  SetQuery("select id, t, url, agent, c as 'size, in \"', '' from log");
  // Quotes within a value are doubled, and NULL and empty text both leave nothing between the
  // commas. The line break becomes a single \n, and the space behind "Café" goes while the one
  // before "27" stays.
  EXPECT_THAT(Read(), ElementsAre("#Software: Korvane ODBC Query Exporter\n"
                                  "id,t,url,agent,\"size, in \"\"\",\n"
                                  "7,2024-03-05 10:20:30.500000,\"a, \"\"b\"\"\nCafé\",\"#1\",c,\n"
                                  "8,,\" 27\"\"\",C:\\,,\n"));
}

// For profiles of earlier versions.
TEST_F(ODBCSourceTest, EveryTypeOfColumnBecomesAWord) {
  const std::string url = "/" + std::string(9999, 'x');
  Sql("INSERT INTO web.log VALUES (7, '2024-03-05 10:20:30.5', '" + url +
      "', 'a \\\"b\\\"\tCafé ', 'c', '2024-03-05', '10:20:30', 1, -5, 1.50, '2024-03-06 01:02:03'),"
      " (8, NULL, '', NULL, NULL, NULL, NULL, NULL, NULL, NULL, NULL)");
  // The column `t` is split into `date` and `time` and loses its fraction, while `t2` stays one
  // quoted word. That is why the ten empty or NULL values of row 8 give eleven dashes.
  EXPECT_THAT(Read(),
              ElementsAre("#Software: Korvane ODBC Query Exporter\n"
                          "#Fields: id date time url agent c d h b n f t2\n7 2024-03-05 10:20:30 " +
                          url + " \"a %22b%22%09Café\" c 2024-03-05 10:20:30 1 -5 1.50 \"2024-03-06 01:02:03\" \n" +
                          "8 - - - - - - - - - - - \n"));
}

TEST_F(ODBCSourceTest, UpdatesAskForTheRowsBehindTheLastOne) {
  SetQuery("select id, url from log where id > ? order by id limit 1000");
  AddRows(1, 2500);
  // With a limit of 1000, 2500 rows take more than two queries, each asking for what lies behind
  // the last `id`.
  EXPECT_THAT(Build(), ElementsAre(header + GetLines(1, 2500)));
  EXPECT_THAT(Update(), ElementsAre());
  // Row 2500 is still there, but the rows before it do not matter to a query that starts behind a
  // known `id`.
  Sql("DELETE FROM web.log WHERE id < 2000");
  AddRows(2501, 2503);
  EXPECT_THAT(Run(ReadMode::New), ElementsAre(header + GetLines(2501, 2503))) << "and is killed before it can save";
  EXPECT_THAT(Update(), ElementsAre(header + GetLines(2501, 2503)));
  EXPECT_THAT(Update(), ElementsAre());
  AddRows(2504, 2505);
  SetQuery("select id, url\nFROM log where id > ? and url <> '' order by id");
  EXPECT_THAT(Update(), ElementsAre(header + GetLines(2504, 2505))) << "also after a change of the query";

  // With `>=` the last row would come back in each query, so reading stops with an error once an
  // `id` does not grow.
  SetQuery("select id, url from log where id >= ? order by id");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("'2505' follows '2505'")));
}

TEST_F(ODBCSourceTest, OldRowsAreNeverTakenForNewOnes) {
  SetQuery("select id, url from log order by id");
  AddRows(1, 2500);
  EXPECT_THAT(Build(), ElementsAre(header + GetLines(1, 2500)));
  AddRows(2501, 2503);
  // Without a `?` in the query the new rows come as a continuation of the known text, with no
  // second header.
  EXPECT_THAT(Update(), ElementsAre(GetLines(2501, 2503)));
  Sql("DELETE FROM web.log WHERE id < 10");
  AddRows(2504, 2505);
  // Nine rows are gone from the front, so the known text is no longer the beginning of the result.
  // Nothing is read then, not even the two new rows, and the error names `id > ?` as the way out.
  EXPECT_THAT(Update(), ElementsAre());
  EXPECT_THAT(ErrorOf([&] { CheckMissingLogSources(ctx); }),
              AllOf(HasSubstr("odbc://weblog/web"), HasSubstr("id > ?")));
}

TEST_F(ODBCSourceTest, SaysWhyATableCannotBeRead) {
  SetQuery("");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("Nothing says which rows of odbc://weblog/web are the log.")));
  SetQuery("select nothing from log");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("Unknown column 'nothing'")));
  // The faulty query may stay: from here on the connection itself fails, before any query could
  // run.
  Set("log.source.0.server.database_name", "missing");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("Unknown database 'missing'")));
  Set("log.source.0.server.dsn", "missing");
  EXPECT_THAT(Read(), ElementsAre(HasSubstr("Data source name not found")));
}
