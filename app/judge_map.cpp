// Says how maps are to fight on: judge_map CONTENT PICTURES MAP...
//
// The pictures show each map from above: the redder a place is, the more others see it.
#include <algorithm>
#include <cstdio>

#include "app/map_analyser.h"
#include "app/map_picture.h"
#include "app/z_fighting.h"
#include "engine/core/process_state.h"
#include "tools/pack.h"

namespace {

void Print(const std::string& map, const maps::MapReport& all) {
    std::printf("%s\n", map.c_str());
    std::printf("  starts that see an enemy's: %zu", all.startsThatSeeEachOther.size());
    for (const auto& pair : all.startsThatSeeEachOther)
        std::printf(" %s-%s (%.0f)", pair.one.c_str(), pair.other.c_str(), pair.distance);
    std::printf("\n  places that see each other: %.0f %%\n", 100 * all.openness);
    std::printf("  one usually sees %.0f far, seldom more than %.0f\n", all.usualView, all.longView);
    for (const auto& way : all.ways)
        std::printf("  %s to %s: %.1f to %.1f s\n", way.defends ? "defenders" : "attackers", way.site.c_str(),
                    way.least, way.most);
    for (const auto& name : all.unreachable) std::printf("  nobody can walk to %s\n", name.c_str());
}

void Draw(maps::MapPicture picture, const maps::MapReport& all, const std::filesystem::path& file) {
    constexpr float kMuch = 0.5f;
    for (const auto& [place, seen] : all.places) {
        const auto red = static_cast<std::uint8_t>(255 * std::min(1.0f, seen / kMuch));
        picture.Mark(place, {red, static_cast<std::uint8_t>(255 - red), 40}, 1.4f, 0.6f);
    }
    picture.Save(file);
}

}  // namespace

int main(int count, char** words) {
    if (count < 4) return std::fprintf(stderr, "judge_map CONTENT PICTURES MAP...\n"), 2;
    try {
        const auto packed = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "packed";
        const auto report = tools::Pack(words[1], packed);
        for (const auto* lines : {&report.missing, &report.errors})
            for (const auto& line : *lines) std::fprintf(stderr, "%s\n", line.c_str());
        if (!report.errors.empty()) return 1;
        for (int i = 3; i < count; ++i) {
            const auto judgement = maps::JudgeMap(packed, words[i]);
            Print(words[i], judgement);
            for (const auto& flicker : maps::FindZFighting(packed, words[i]))
                std::printf("  in one plane at %.1f %.1f %.1f: \"%s\" and \"%s\", %.2f large\n",
                            flicker.place.x, flicker.place.y, flicker.place.z, flicker.one.c_str(),
                            flicker.other.c_str(), flicker.size);
            Draw({packed, words[i]}, judgement,
                 std::filesystem::path(words[2]) / (std::string(words[i]) + ".png"));
            engine::ProcessState::ResetAll();
        }
    } catch (const std::exception& error) {
        return std::fprintf(stderr, "%s\n", error.what()), 1;
    }
}
