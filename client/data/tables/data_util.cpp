#include "client/data/tables/data_util.h"

#include <charconv>
#include <ranges>

namespace DataUtil {

std::vector<std::string> StringToList(std::string_view commaList) {
    std::vector<std::string> entries;
    for (const auto entry : std::views::split(commaList, ','))
        entries.emplace_back(entry.begin(), entry.end());
    return entries;
}

// Parses the whole numbers of a comma list. Spaces around them are ignored, and all other entries are
// skipped.
std::vector<int> SplitValueBy(std::string_view commaList) {
    std::vector<int> numbers;
    for (std::string_view entry : StringToList(commaList)) {
        while (entry.starts_with(' ')) entry.remove_prefix(1);
        while (entry.ends_with(' ')) entry.remove_suffix(1);
        const char* const entryEnd = entry.data() + entry.size();
        int number = 0;
        const auto [parsedEnd, error] = std::from_chars(entry.data(), entryEnd, number);
        if (error == std::errc() && parsedEnd == entryEnd) numbers.push_back(number);
    }
    return numbers;
}

}  // namespace DataUtil
