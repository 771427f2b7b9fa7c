// The stages of the co-operative raid.
#pragma once

#include <string>

namespace MapTool::DataV2 {

class MapDataManager {
public:
    static void LoadDone(const std::string& json);
};

}  // namespace MapTool::DataV2
