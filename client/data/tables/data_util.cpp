#include "client/data/tables/data_util.h"

#include <charconv>
#include <ranges>

namespace DataUtil {

std::vector<std::string> StringToList(std::string_view req) {
    std::vector<std::string> pieces;
    for (const auto piece : std::views::split(req, ',')) pieces.emplace_back(piece.begin(), piece.end());
    return pieces;
}

std::vector<int> SplitValueBy(std::string_view req) {
    std::vector<int> numbers;
    for (std::string_view piece : StringToList(req)) {
        while (piece.starts_with(' ')) piece.remove_prefix(1);
        while (piece.ends_with(' ')) piece.remove_suffix(1);
        int number = 0;
        const auto [end, error] = std::from_chars(piece.data(), piece.data() + piece.size(), number);
        if (error == std::errc() && end == piece.data() + piece.size()) numbers.push_back(number);
    }
    return numbers;
}

}  // namespace DataUtil
