/*
 * Keeps ten log entries in memory as rows of fixed size, with texts replaced by item numbers. The
 * constructor sets up the profile, then the fields, then the layout of the columns, and adds the
 * rows last, because a cell needs the offset of its column and an item needs its field. Items are
 * entered together with those above them, so that a filter on a directory or a month can find what
 * lies below. Tests resolve their filters with the fields and run them over GetBlock.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <map>
#include <string>
#include <vector>

#include "base/dates.h"
#include "config/database_fields.h"
#include "config/log_fields.h"
#include "engine/items/item_nums.h"
#include "engine/tables/row_block.h"
#include "reports/report_fields.h"
#include "support/error_of.h"
#include "support/shipped_data.h"
#include "support/test_context.h"
#include "support/test_profile.h"

// Ten log entries as rows of a table, with the items of their fields in memory.
struct LogEntriesFixture : testing::Test, TestContext {
  struct Entry {
    const char* time;
    const char* page;
    const char* host;
    int hits;
    double size;
  };
  // Tests name entries by their position as a single digit, which works for ten at most. The order
  // also decides the item numbers that tests expect in SQL, so moving an entry changes them.
  static constexpr Entry entries[] = {
      {"04/Mar/2024 08:00:00", "/{default}", "10.0.0.9", 1, 500},
      {"04/Mar/2024 08:00:01", "/docs/{default}", "10.0.0.9", 1, 100},
      {"04/Mar/2024 23:59:59", "/docs/a.html", "10.0.0.10", 1, 200},
      {"05/Mar/2024 00:00:00", "/docs/a.html", "www.Example.com", 1, 300},
      {"05/Mar/2024 12:00:00", "/docs/old/b.html", "10.0.0.9", 2, 0.5},
      {"05/Mar/2024 12:00:00", "/docs", "10.0.0.9", 1, 50},
      {"06/Mar/2024 00:00:00", "/logo.gif", "www.Example.com", 1, 1000},
      {"31/Mar/2024 10:00:00", "/docs/old/c.html", "10.0.0.10", 3, 10},
      {"01/Apr/2024 10:00:00", "/a \"b\",c;d.html", "(empty)", 1, 20},
      {"01/Apr/2024 11:00:00", "/shop/{default}", "10.0.0.9", 1, 30},
  };

  LogEntriesFixture() {
    AddShippedData(ctx, "language/english/lang_stats", state.fallbackLanguage);
    // The fields visitors, ssession_duration and ssession_page get no column in the rows; tests
    // use them as fields that a filter on log entries has to refuse.
    SetUpTestProfile(ctx, {{"log.fields.date_time.type", "date_time"},
                           {"log.fields.page.type", "page"},
                           {"log.fields.page.hierarchy_dividers", "/?"},
                           {"log.fields.page.case_sensitive", "true"},
                           {"log.fields.hostname.type", "host"},
                           {"log.fields.hits.type", "integer"},
                           {"log.fields.size.type", "size"},
                           {"database.fields.date_time.suppress_bottom", "3"},
                           {"database.fields.page.suppress_bottom", "9"},
                           {"database.fields.hostname.suppress_bottom", "99"},
                           {"database.fields.hits.type", "int"},
                           {"database.fields.size.type", "float"},
                           {"database.fields.visitors.type", "unique"},
                           {"database.fields.visitors.log_field", "hostname"},
                           {"database.fields.ssession_duration.type", "int"},
                           {"database.fields.ssession_page.log_field", "page"}});
    fields.emplace(GetDatabaseFieldSet(ctx), GetLogFieldSet(ctx),
                   [this](int field) { return FieldItems(GetStore(field).items, GetStore(field).above); });
    size_t offset = 0;
    // Gives the offsets 0, 8, 12, 16, 20 and 24 and rows of 32 bytes, as time and size take 8
    // bytes and the others 4.
    for (TableColumn* column : {&time, &day, &page, &host, &hits, &size}) {
      column->offset = static_cast<uint32_t>(offset);
      column->type = column == &size ? tct_float : tct_int;
      column->integerBytes = column == &time ? 8 : 4;
      offset += column == &time || column == &size ? 8 : 4;
    }
    rowSize = offset;
    for (const Entry& entry : entries) AddRow(entry);
  }

  // Points into the rows, so a block is valid only until another row is added.
  RowBlock GetBlock() const { return {rows.data(), rowSize, std::size(entries), 0}; }

  TableColumn time, day, page, host, hits, size;
  std::optional<ReportFields> fields;

 private:
  struct Store {
    ItemNums items{"", ItemRules{}, false};
    std::vector<uint32_t> above{0, 0};  // of no item and of the root
  };

  Store& GetStore(int field) { return stores[field]; }

  // Adds the items above it first.
  uint32_t GetItem(const char* fieldName, const std::string& text) {
    int field = fields->fields.FindField(fieldName);
    Store& store = GetStore(field);
    // The number 0 means that the item is not there yet. The root has to be known from the start,
    // as the recursion ends there.
    if (uint32_t known = store.items.GetNumFromItem(text, false)) return known;
    // May add items itself, so it has to run before push_back: the list is indexed by item number,
    // and an entry must go in right before its item. For /docs/old/b.html, /docs/old/ becomes 7
    // below 4, then the page 8 below 7.
    uint32_t above = GetItem(fieldName, GetAbove(fieldName, text));
    store.above.push_back(above);
    return store.items.GetNumFromItem(text, true);
  }

  static std::string GetAbove(std::string_view fieldName, std::string text) {
    // The search starts before the last character to pass over a closing slash: /docs/old/ lies in
    // /docs/, and /docs lies in /.
    if (fieldName == "page") return text.size() < 2 ? "" : text.substr(0, text.rfind('/', text.size() - 2) + 1);
    if (fieldName == "hostname" || text[3] == '_') return "";
    // Blanks the day first and then the month: 04/Mar/2024 lies in __/Mar/2024, and that in
    // __/___/2024, which has only the root above it.
    return text.replace(text[0] == '_' ? 3 : 0, text[0] == '_' ? 3 : 2, text[0] == '_' ? "___" : "__");
  }

  void AddRow(const Entry& entry) {
    rows.resize(rows.size() + rowSize);
    // Taken after the resize, which may move all rows.
    char* row = rows.data() + rows.size() - rowSize;
    WriteCell<int64_t>(row, time, ParseDateTimeToEpoch(entry.time));
    WriteCell(row, day, GetItem("date_time", std::string(entry.time, 11) + " __:__:__"));
    WriteCell(row, page, GetItem("page", entry.page));
    WriteCell(row, host, GetItem("hostname", entry.host));
    WriteCell<int32_t>(row, hits, entry.hits);
    WriteCell(row, size, entry.size);
  }

  // A map leaves its stores in place when one is added for another field, so references to them
  // stay valid.
  std::map<int, Store> stores;
  std::vector<char> rows;
  size_t rowSize = 0;
};
