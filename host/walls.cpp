#include "host/walls.h"

#include <algorithm>
#include <array>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/quaternion.hpp>

#include "client/data/tables/harm.h"
#include "client/data/tables/records.h"

namespace host {

FIELDS(Wall, void, Map, Middle, Half, Turn)

void Walls::Read(std::string_view rows) {
    QivData::Records<Wall> walls;
    walls.Read(rows);
    for (const Wall& wall : walls.Infos.Info)
        maps_[wall.Map].push_back(
            {wall.Middle, wall.Half, glm::transpose(glm::mat3_cast(glm::normalize(glm::quat(wall.Turn))))});
}

bool Walls::Body::IsBetween(const glm::vec3& from, const glm::vec3& to) const {
    const glm::vec3 begin = inside * (from - middle), way = inside * (to - from);
    float enters = 0, leaves = 1;  // parts of the way
    for (int i = 0; i < 3; ++i) {
        if (way[i] == 0) {
            if (std::abs(begin[i]) >= half[i]) return false;
            continue;
        }
        const float a = (-half[i] - begin[i]) / way[i], b = (half[i] - begin[i]) / way[i];
        enters = std::max(enters, std::min(a, b));
        leaves = std::min(leaves, std::max(a, b));
    }
    return enters < leaves;
}

// What hid one thing is looked at first: it will hide what is beside that, too.
bool Walls::IsFree(Bodies& bodies, const glm::vec3& from, const glm::vec3& to) {
    const auto found =
        std::ranges::find_if(bodies, [&](const Body* body) { return body->IsBetween(from, to); });
    if (found == bodies.end()) return true;
    std::swap(*found, bodies.front());
    return false;
}

std::vector<glm::vec3> Walls::At(std::span<const glm::vec3> places, std::span<const float> heights) {
    std::vector<glm::vec3> all;
    for (const glm::vec3& place : places)
        for (const float high : heights) all.push_back(place + glm::vec3(0, high, 0));
    return all;
}

// What a step aside leads to, or half of one. From older places the next one leads on.
void Walls::Spread(Bodies& bodies, std::vector<glm::vec3>& points, std::size_t newest) {
    constexpr glm::vec3 kSides[] = {{1, 0, 0},       {-1, 0, 0},       {0, 0, 1},        {0, 0, -1},
                                    {0.7f, 0, 0.7f}, {0.7f, 0, -0.7f}, {-0.7f, 0, 0.7f}, {-0.7f, 0, -0.7f}};
    constexpr std::size_t kStraight = 4;
    for (std::size_t i = 0, count = points.size(); i < count; ++i) {
        const bool isNew = i < newest;
        for (const glm::vec3& side : std::span(kSides).first(isNew ? std::size(kSides) : kStraight))
            for (const float step : {0.9f, 1.8f})
                if (const glm::vec3 aside = points[i] + side * step;
                    (isNew || step < 1) && IsFree(bodies, points[i], aside))
                    points.push_back(aside);
    }
}

// Railings and other small things hold nobody up, and hide him neither. In a gap there is no room for him.
bool Walls::Hold(int map, const glm::vec3& place) const {
    constexpr float kParts[] = {1, 2, 3}, kThin = 0.4f;  // he is thicker
    const auto found = maps_.find(map);
    return found != maps_.end() && std::ranges::all_of(At({&place, 1}, kParts), [&](const glm::vec3& part) {
               return std::ranges::any_of(found->second, [&](Body body) {
                   body.half += kThin;
                   return body.IsBetween(part, part);
               });
           });
}

bool Walls::LetPass(int map, const glm::vec3& from, const glm::vec3& to) const {
    constexpr float kEyes = 3.5f, kDucked = 1.5f;
    const auto found = maps_.find(map);
    return found == maps_.end() || std::ranges::any_of(std::array{kEyes, kDucked}, [&](float high) {
               return std::ranges::none_of(found->second, [&](const Body& body) {
                   return body.IsBetween(from + glm::vec3(0, high, 0), to + glm::vec3(0, high, 0));
               });
           });
}

bool Walls::LetHit(int map, const glm::vec3& from, std::span<const glm::vec3> to, bool mayHaveGone) const {
    constexpr float kEyes[] = {3.5f, 2.4f}, kBody[] = {2, 3.2f, 4.3f, 1.2f, 0.3f};
    constexpr float kStep = 2, kTall = 6;
    const auto found = maps_.find(map);
    if (found == maps_.end()) return true;
    glm::vec3 low = from, high = from;
    for (const glm::vec3& place : to) low = glm::min(low, place), high = glm::max(high, place);
    Bodies near;
    for (const Body& body : found->second) {
        const glm::vec3 reach(glm::length(body.half) + kStep);
        if (glm::all(glm::greaterThan(body.middle + reach, low)) &&
            glm::all(glm::lessThan(body.middle - reach, high + glm::vec3(0, kTall, 0))))
            near.push_back(&body);
    }
    auto eyes = At({&from, 1}, kEyes), bodies = At(to, kBody);
    const auto see = [&] {
        return std::ranges::any_of(eyes, [&](const glm::vec3& eye) {
            return std::ranges::any_of(bodies,
                                       [&](const glm::vec3& body) { return IsFree(near, eye, body); });
        });
    };
    if (see()) return true;
    if (mayHaveGone) Spread(near, eyes, std::size(kEyes));
    Spread(near, bodies, std::size(kBody));
    return see();
}

bool Walls::LetBlast(int map, const glm::vec3& blast, const glm::vec3& feet, bool ducks) const {
    const glm::vec3 start = blast + glm::vec3(0, 0.2f, 0);
    const auto found = maps_.find(map);
    return found == maps_.end() || std::ranges::any_of(QivData::Harm::HeadAndChest(ducks), [&](float high) {
               return std::ranges::none_of(found->second, [&](const Body& body) {
                   return body.IsBetween(start, feet + glm::vec3(0, high, 0));
               });
           });
}

}  // namespace host
