/*
 * Brings queries into one canonical address and applies changes to it, so that equal views have
 * equal addresses. ParseAddress refuses or cleans the fields, MergeFormFields folds the fields of
 * a form into the view passed in v, and BuildAddress writes the result in a fixed order.
 * ChangeAddress works on the parsed fields.
 */
#include "web/view_address.h"

#include <gtest/gtest.h>

// The address that a query stands for.
static std::string Clean(std::string_view query) {
  const auto fields = ParseAddress(query);
  if (!fields) return "refused";
  // Gives nothing when the query does not come from a form; the prefix in the result shows which
  // way was taken.
  const auto merged = MergeFormFields(*fields);
  return merged ? "form: " + BuildAddress(*merged) : BuildAddress(*fields);
}

TEST(ViewAddress, IsTheSameHoweverItWasWritten) {
  // Unknown and nameless fields disappear. Of a repeated p the last one wins, while different
  // values of c are all kept, in their order. A line break is refused in find but allowed in f and
  // in. In forms, two dates given in reverse are put in order, a new date drops the position at,
  // and an empty find removes the old one.
  const std::pair<const char*, const char*> cases[] = {
      {"", "?"},
      {"p=site&dp=report", "?dp=report&p=site"},
      {"dp=report&&utm_source=mail&csv&=x&volatile.x=1", "?dp=report"},
      {"f=page~in~/a%26b/&f=host~like~*.com&d", "?d=&f=page~in~/a%26b/&f=host~like~%2A.com"},
      {"find=garden+table%2B", "?find=garden%20table%2B"},
      {"find=a%0Ab", "refused"},
      {"f=message~in~a%09b%0D%0Ac&in=a%0Ab", "?f=message~in~a%09b%0D%0Ac&in=a%0Ab"},
      {"p=mine&dp=report&p=secret&c=a&c=b&dp=report", "?dp=report&p=secret&c=a&c=b"},
      // Links of older versions
      {"view+site", "?dp=report&p=site"},
      {"-dp+users++-user+a%20b", "?dp=users&user=a%20b"},
      // Forms add to the view that they were in.
      {"v=?dp=report", "form: ?dp=report"},
      {"v=dp%3Dreport%26d%3D2026%26at%3D21&from=2026-09-30&to=2026-09-01", "form: ?dp=report&d=2026-09-01~2026-09-30"},
      {"v=dp%3Dreport%26f%3Dx~in~1&field=page&how=like&value=*a~b", "form: ?dp=report&f=x~in~1&f=page~like~%2Aa~b"},
      {"v=find%3Dold%26d%3D2026&find=", "form: ?d=2026"},
      {"v=c%3Dpage&column=host&column=size", "form: ?c=host&c=size"},
  };
  for (const auto& [query, address] : cases) EXPECT_EQ(Clean(query), address) << query;
}

TEST(ViewAddress, ChangesInParts) {
  const AddressFields view = *ParseAddress("dp=report&f=a~in~1&f=b~in~2&s=hits&at=21");
  // A plain field replaces all those of its name, or removes them if empty. A leading plus adds a
  // value unless it is already there, and a leading minus removes just that value. The minus in
  // s=-hits is part of the value and removes nothing.
  const std::pair<const char*, const char*> cases[] = {
      {"", "?dp=report&f=a~in~1&f=b~in~2&s=hits&at=21"},
      {"s=-hits&at=", "?dp=report&f=a~in~1&f=b~in~2&s=-hits"},
      {"+f=c~in~%26&at=", "?dp=report&f=a~in~1&f=b~in~2&f=c~in~%26&s=hits"},
      {"+f=a~in~1", "?dp=report&f=a~in~1&f=b~in~2&s=hits&at=21"},
      {"-f=a~in~1&f=x", "?dp=report&f=x&s=hits&at=21"},
      {"-f=b~in~2", "?dp=report&f=a~in~1&s=hits&at=21"},
  };
  for (const auto& [changes, address] : cases)
    EXPECT_EQ(BuildAddress(ChangeAddress(view, changes)), address) << changes;
}
