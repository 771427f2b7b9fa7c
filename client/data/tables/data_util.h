// Comma lists as tables and servers write them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace DataUtil {

std::vector<int> SplitValueBy(std::string_view req);  // what is no whole number is left out
std::vector<std::string> StringToList(std::string_view req);

}  // namespace DataUtil
