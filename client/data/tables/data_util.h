// Parsers for the comma lists in tables and messages.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace DataUtil {

// Parses a list of whole numbers. Entries that are anything else are skipped.
std::vector<int> SplitValueBy(std::string_view commaList);
// Splits a list at each comma. An empty text has no entries.
std::vector<std::string> StringToList(std::string_view commaList);

}  // namespace DataUtil
