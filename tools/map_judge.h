// How a map is to fight on: who sees whom at the start, how long the ways are, how far one sees. From the map
// as the packer left it, in a second.
#pragma once

#include <filesystem>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "engine/navigation/nav_mesh.h"

namespace tools {

struct MapJudgement {
    struct Pair {
        std::string one, other;
        float distance;
    };
    std::vector<Pair> startsThatSeeEachOther;  // of the two teams

    // The two times of one team to a site, in seconds: of whoever starts nearest, and farthest.
    struct Way {
        std::string site;
        int team;
        float least, most;
    };
    std::vector<Way> ways;

    float openness = 0;                    // the part of all pairs of places that see each other
    float usualView = 0, longView = 0;     // of ten looks around, five go no farther, and nine
    std::vector<std::string> unreachable;  // starts, sites, weapons and way points that nobody can walk to

    std::vector<std::pair<glm::vec3, float>> places;  // all over the map, with the part of others seen there
};

// `packed`: the packer's folder. Throws if there is no such map.
MapJudgement JudgeMap(const std::filesystem::path& packed, const std::string& map);

}  // namespace tools
