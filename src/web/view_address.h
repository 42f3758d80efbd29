#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// The address of a page holds all that is seen there: "?dp=report&p=site&r=page&d=2026-09&f=page~in~/shop/". Filters,
// columns and opened branches may occur several times; any other name has one value. What others append to links
// ("utm_source=...") is no part of it.
using AddressFields = std::vector<std::pair<std::string, std::string>>;

// The fields of a query string, decoded. Also knows the words of older links: "view+site" for the statistics of a
// profile, and "-dp+report+-p+site". Nothing when it holds control characters, which links of this program have
// only in texts of the log.
std::optional<AddressFields> ParseAddress(std::string_view query);

// The relative address with these fields. Their order is always the same, so that one view has one address.
std::string BuildAddress(const AddressFields& fields);

// The fields after changes that are written like a query: "s=-hits&at=" sets the order and removes the first row.
// "+f=..." adds a further value of that name, unless it is there, "-f=..." removes just that value.
AddressFields ChangeAddress(const AddressFields& fields, std::string_view changes);

// Forms that only show something send the present address in the field "v", together with what is to be added to it.
// Returns the address that both make; nothing when the fields are not from such a form.
std::optional<AddressFields> MergeFormFields(const AddressFields& fields);

// The fields of a posted form: names and values in their order, decoded. "+" is a blank, and line ends are single line
// feeds. A name without "=" has an empty value, and pieces without a name are left out.
AddressFields ParseForm(std::string_view text);
