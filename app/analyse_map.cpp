// Prints how fair maps are, and draws what players see on them: analyse_map CONTENT PICTURES MAP...
//
// PICTURES is a folder for a picture of each map from above. The redder a position is, the more other
// positions see it.
#include <algorithm>
#include <cstdio>

#include "app/map_analyser.h"
#include "app/map_picture.h"
#include "app/packed_content.h"
#include "app/z_fighting.h"
#include "engine/core/global_objects.h"

namespace {

// Prints what the analyser has found out about a map.
void PrintReport(const std::string& map, const maps::MapReport& report) {
    std::printf("%s\n", map.c_str());
    std::printf("  spawn points of both teams that see each other: %zu", report.visibleSpawnPairs.size());
    for (const auto& pair : report.visibleSpawnPairs)
        std::printf(" %s-%s (%.0f)", pair.first.c_str(), pair.second.c_str(), pair.distance);
    std::printf("\n  positions that see each other: %.0f %%\n", 100 * report.visiblePositionPairFraction);
    std::printf("  half of all views end within %.0f units, 9 of 10 within %.0f\n",
                report.medianSightDistance, report.sightDistance90thPercentile);
    for (const auto& route : report.bombSiteRoutes)
        std::printf("  %s to %s: %.1f to %.1f s\n", route.isForDefenders ? "defenders" : "attackers",
                    route.site.c_str(), route.shortestTime, route.longestTime);
    for (const auto& name : report.unreachablePlaces) std::printf("  nobody can walk to %s\n", name.c_str());
}

void PrintZFighting(const std::vector<maps::ZFighting>& overlaps) {
    for (const auto& overlap : overlaps)
        std::printf("  flickers at %.1f %.1f %.1f: \"%s\" and \"%s\" lie in one plane, %.2f square units\n",
                    overlap.position.x, overlap.position.y, overlap.position.z, overlap.object.c_str(),
                    overlap.otherObject.c_str(), overlap.area);
}

// Marks each position on the map's picture, from green (hidden) to red (seen from everywhere).
void SaveVisibilityPicture(maps::MapPicture picture, const maps::MapReport& report,
                           const std::filesystem::path& file) {
    constexpr float kHighVisibility = 0.5f;  // drawn in full red
    for (const auto& [point, visibility] : report.positions) {
        const auto red = static_cast<std::uint8_t>(255 * std::min(1.0f, visibility / kHighVisibility));
        const auto green = static_cast<std::uint8_t>(255 - red);
        constexpr float kRadius = 1.4f, kOpacity = 0.6f;
        picture.Mark(point, {red, green, 40}, kRadius, kOpacity);
    }
    picture.Save(file);
}

}  // namespace

// Prints a report about each map, and saves a picture of which positions are easily seen. After each map, the
// state of the process is reset, because the game's global objects would still refer to that map.
int main(int argc, char** argv) {
    if (argc < 4) {
        std::fprintf(stderr, "analyse_map CONTENT PICTURES MAP...\n");
        return 2;
    }
    try {
        const std::filesystem::path pictureFolder = argv[2];
        const std::filesystem::path packedContent = PackContentForTools(argv[1]);
        for (int i = 3; i < argc; ++i) {
            const std::string map = argv[i];
            const maps::MapReport report = maps::AnalyseMap(packedContent, map);
            PrintReport(map, report);
            PrintZFighting(maps::FindZFighting(packedContent, map));
            SaveVisibilityPicture({packedContent, map}, report, pictureFolder / (map + ".png"));
            engine::GlobalObjects::ResetAll();
        }
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
