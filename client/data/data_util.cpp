#include "client/data/data_util.h"

#include <charconv>

namespace DataUtil {

std::vector<std::string> StringToList(std::string_view req) {
    std::vector<std::string> pieces;
    if (req.empty()) return pieces;
    while (true) {
        const std::size_t comma = req.find(',');
        pieces.emplace_back(req.substr(0, comma));
        if (comma == req.npos) return pieces;
        req.remove_prefix(comma + 1);
    }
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
