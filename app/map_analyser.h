// How a map is to fight on: who sees whom at the start, how long the ways are, how far one sees. From the map
// as the packer left it, in a second.
#pragma once

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <glm/geometric.hpp>
#include <glm/vec3.hpp>
#include <stdexcept>
#include <string>
#include <vector>

#include "client/ai/monsters/melee_range.h"
#include "client/core/layers.h"
#include "client/world/map/qiv_world.h"
#include "client/world/map/weapon_spawns.h"
#include "engine/assets/bundle.h"
#include "engine/assets/scene.h"
#include "engine/core/files.h"
#include "engine/navigation/nav_mesh.h"
#include "engine/navigation/navigation.h"
#include "engine/physics/casts.h"
#include "engine/scene/world.h"

namespace maps {

struct MapReport {
    struct Pair {
        std::string one, other;
        float distance;
    };
    std::vector<Pair> startsThatSeeEachOther;  // of the two teams

    // The two times of one side to a site, in seconds: of whoever starts nearest, and farthest.
    struct Way {
        std::string site;
        bool defends;
        float least, most;
    };
    std::vector<Way> ways;

    float openness = 0;                    // the part of all pairs of places that see each other
    float usualView = 0, longView = 0;     // of ten looks around, five go no farther, and nine
    std::vector<std::string> unreachable;  // starts, sites, weapons and way points that nobody can walk to

    std::vector<std::pair<glm::vec3, float>> places;  // all over the map, with the part of others seen there
};

inline constexpr float kRuns = 7;  // a second, with a rifle
inline const glm::vec3 kEyes{0, 3.5f, 0};

class MapAnalyser {
public:
    MapAnalyser(const engine::Bundle& bundle, const std::string& map)
        : ground_(bundle.Find<engine::NavMesh>(map + "_ground")) {
        SetLayerNames(world_.layers);
        const auto scene = bundle.Find<engine::Scene>(map);
        if (!scene) throw std::runtime_error("no map is called " + map);
        if (!ground_) throw std::runtime_error(map + " has no NavGround");
        for (const auto& object : scene->root->Children()) engine::Copy(object);
        walls_ = world_.layers.Mask({"WorldModel"});
        points_ = world_.Find<QivWorld>();
        if (!points_) throw std::runtime_error(map + " has no QivWorld");
        std::vector<engine::NavMesh::Link> ladders;
        for (const auto& link : world_.FindAll<engine::NavLink>())
            if (link->end)
                ladders.push_back(
                    {link->Owner().Global().position, link->end->Global().position, link->area});
        ground_->SetLinks(ladders);
    }

    MapReport Take() {
        LookFromStarts();
        MeasureWays();
        LookAround();
        return std::move(all_);
    }

    // Where one can get from there, by jumps as well, and no such monster gets at him.
    std::vector<glm::vec3> OutOfReach(const glm::vec3& home, const PVE::MonsterRow& monster) {
        constexpr float kApart = 1.5f, kFar = 95, kHigh = 14, kJump = 3.3f;
        constexpr int kLeap = 2, kRow = static_cast<int>(2 * kFar / kApart);
        const auto floors = world_.layers.Mask({"Character_Collider"});
        const glm::vec3 chest{0, 1.5f, 0};
        const auto hasRoom = [floors](const glm::vec3& foot) {  // for his shoulders, and his head
            constexpr float kShoulders = 0.8f, kHead = 3.5f;
            for (const float high : {1.0f, 2.0f, 3.0f})
                for (int side = 0; side < 8; ++side) {
                    const float angle = 0.7854f * static_cast<float>(side);
                    if (engine::CastRay(foot + glm::vec3(0, high, 0), {std::sin(angle), 0, std::cos(angle)},
                                        kShoulders, floors))
                        return false;
                }
            return !engine::CastRay(foot + glm::vec3(0, 0.5f, 0), {0, 1, 0}, kHead, floors);
        };
        std::vector<std::vector<glm::vec3>> columns(kRow * kRow);
        for (int i = 0; i < kRow * kRow; ++i) {
            const glm::vec3 foot(-kFar + kApart * static_cast<float>(i % kRow), 0,
                                 -kFar + kApart * static_cast<float>(i / kRow));
            for (float top = kHigh; top > -1;) {
                const engine::Hit floor =
                    engine::CastRay(foot + glm::vec3(0, top, 0), {0, -1, 0}, top + 1, floors);
                if (!floor) break;
                const bool isInside =  // of what he would stand on: its top has no underside
                    top < kHigh && !engine::CastRay(floor.point + glm::vec3(0, 0.1f, 0), {0, 1, 0},
                                                    top - floor.point.y, floors);
                top = floor.point.y - 0.1f;
                if (!isInside && hasRoom(floor.point)) columns[i].push_back(floor.point);
            }
        }
        std::vector<glm::vec3> out, next{home};
        for (std::vector<std::vector<glm::vec3>> left = std::move(columns); !next.empty();) {
            const glm::vec3 place = next.back();
            next.pop_back();
            if (!GetsAt(place, home, monster)) out.push_back(place);
            const int x = static_cast<int>(std::round((place.x + kFar) / kApart)),
                      z = static_cast<int>(std::round((place.z + kFar) / kApart));
            for (int dz = -kLeap; dz <= kLeap; ++dz)
                for (int dx = -kLeap; dx <= kLeap; ++dx) {
                    if (x + dx < 0 || x + dx >= kRow || z + dz < 0 || z + dz >= kRow) continue;
                    std::erase_if(left[(z + dz) * kRow + x + dx], [&](const glm::vec3& there) {
                        const float high = std::max(there.y, place.y) + chest.y;
                        const glm::vec3 from(place.x, high, place.z), to(there.x, high, there.z);
                        const bool gets = there.y - place.y <= kJump &&
                                          !engine::CastRay(from, to - from, glm::length(to - from), floors);
                        if (gets) next.push_back(there);
                        return gets;
                    });
                }
        }
        return out;
    }

private:
    static bool GetsAt(const glm::vec3& player, glm::vec3 from, const PVE::MonsterRow& monster) {
        constexpr int kWays = 5;  // to an edge, up, to another one, ...
        for (int i = 0; i < kWays; ++i) {
            if (PVE::CanAttack(monster, player, from)) return true;
            const auto way = PVE::FindAttackPosition(monster, player, from);
            if (!way) return false;
            from = *way;
        }
        return false;
    }

    bool See(const glm::vec3& one, const glm::vec3& other) const {
        const glm::vec3 way = other - one;
        return !engine::CastRay(one + kEyes, way, glm::length(way), walls_);
    }

    void LookFromStarts() {
        using Points = std::vector<QivWorld::Point>;
        for (const auto& [ours, theirs] :
             {std::pair<const Points&, const Points&>(points_->StartPointTeamA, points_->StartPointTeamB),
              {points_->AttackStartPos, points_->DefenceStartPos}})
            for (const auto& a : ours)
                for (const auto& b : theirs) {
                    const glm::vec3 one = a->Global().position, other = b->Global().position;
                    if (See(one, other))
                        all_.startsThatSeeEachOther.push_back({a->name, b->name, glm::distance(one, other)});
                }
    }

    std::optional<glm::vec3> Foot(const engine::SceneObject& point) {
        const glm::vec3 place = point.Global().position;
        const engine::Hit floor = engine::CastRay(place + glm::vec3(0, 0.5f, 0), {0, -1, 0}, 12,
                                                  world_.layers.Mask({"Character_Collider"}));
        return ground_->Nearest(floor ? floor.point : place, 1);
    }

    void MeasureWays() {
        if (points_->StartPointTeamA.empty()) return;
        home_ = Foot(*points_->StartPointTeamA.front());
        const auto check = [&](const engine::SceneObject& point) {
            const auto foot = Foot(point);
            if (!foot || !home_ || ground_->FindPath(*home_, *foot).status != engine::NavPath::Complete)
                all_.unreachable.push_back(point.name);
            return foot;
        };
        for (const auto* list : {&points_->StartPointTeamA, &points_->StartPointTeamB, &points_->DMStartPos,
                                 &points_->AttackStartPos, &points_->DefenceStartPos})
            for (const auto& start : *list) check(*start);
        for (const auto& point : world_.FindAll<StrategicPoint>()) check(point->Owner());
        if (const auto weapons = world_.Find<WeaponSpawns>())
            for (const auto& weapon : weapons->Owner().Children()) check(*weapon);
        for (const char* name : {"BombSite1", "BombSite2"}) {
            const auto site = world_.Find(name);
            const auto foot = site ? check(*site) : std::nullopt;
            for (const bool defends : {false, true}) {
                if (!foot) break;
                MapReport::Way way{name, defends, 1e9f, 0};
                const auto& own = defends ? points_->DefenceStartPos : points_->AttackStartPos;
                const auto& side = defends ? points_->StartPointTeamB : points_->StartPointTeamA;
                for (const auto& start : own.empty() ? side : own) {
                    const float time = ground_->FindPath(start->Global().position, *foot).Length() / kRuns;
                    way.least = std::min(way.least, time);
                    way.most = std::max(way.most, time);
                }
                all_.ways.push_back(way);
            }
        }
    }

    // A net of places to stand on, on every floor that can be walked to.
    void Spread() {
        constexpr float kApart = 4.5f, kFar = 90, kHigh = 14;
        if (!home_) return;
        for (float x = -kFar; x <= kFar; x += kApart)
            for (float z = -kFar; z <= kFar; z += kApart)
                for (float top = kHigh; top > -1;) {
                    const engine::Hit floor = engine::CastRay({x, top, z}, {0, -1, 0}, top + 1,
                                                              world_.layers.Mask({"Character_Collider"}));
                    if (!floor) break;
                    top = floor.point.y - 0.1f;
                    const auto place = ground_->Nearest(floor.point, 0.6f);
                    if (place && ground_->FindPath(*home_, *place).status == engine::NavPath::Complete)
                        all_.places.emplace_back(*place, 0.0f);
                }
    }

    void LookAround() {
        Spread();
        auto& places = all_.places;
        if (places.size() < 2) return;
        const float others = static_cast<float>(places.size() - 1);
        for (std::size_t i = 0; i < places.size(); ++i)
            for (std::size_t j = 0; j < i; ++j)
                if (See(places[i].first, places[j].first))
                    places[i].second += 1 / others, places[j].second += 1 / others;
        for (const auto& [place, seen] : places) all_.openness += seen / static_cast<float>(places.size());

        std::vector<float> views;
        constexpr int kLooks = 16;
        constexpr float kSky = 120;
        for (const auto& [place, seen] : places)
            for (int look = 0; look < kLooks; ++look) {
                const float angle = static_cast<float>(look) * 6.2832f / kLooks;
                const engine::Hit wall =
                    engine::CastRay(place + kEyes, {std::sin(angle), 0, std::cos(angle)}, kSky, walls_);
                views.push_back(wall ? wall.distance : kSky);
            }
        std::ranges::sort(views);
        all_.usualView = views[views.size() / 2];
        all_.longView = views[views.size() * 9 / 10];
    }

    engine::World world_{[](const std::string&) {}};  // how it looks and sounds isn't there
    std::shared_ptr<engine::NavMesh> ground_;
    engine::Ref<QivWorld> points_;
    engine::LayerMask walls_ = 0;
    std::optional<glm::vec3> home_;
    MapReport all_;
};

// `packed`: the packer's folder. Throws if there is no such map.
inline MapAnalyser OpenMap(const std::filesystem::path& packed, const std::string& map) {
    const auto bytes = engine::ReadFile(packed / "files" / map);
    const auto bundle = bytes ? engine::Bundle::Open(map, *bytes) : nullptr;
    if (!bundle) throw std::runtime_error("no map is called " + map);
    return MapAnalyser(*bundle, map);
}
inline MapReport JudgeMap(const std::filesystem::path& packed, const std::string& map) {
    return OpenMap(packed, map).Take();
}

}  // namespace maps
