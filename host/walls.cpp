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

float Walls::Body::Meets(const glm::vec3& from, const glm::vec3& to) const {
    const glm::vec3 begin = inside * (from - middle), way = inside * (to - from);
    float enters = 0, leaves = 1;  // parts of the way
    for (int i = 0; i < 3; ++i) {
        if (way[i] == 0) {
            if (std::abs(begin[i]) >= half[i]) return 1;
            continue;
        }
        const float a = (-half[i] - begin[i]) / way[i], b = (half[i] - begin[i]) / way[i];
        enters = std::max(enters, std::min(a, b));
        leaves = std::min(leaves, std::max(a, b));
    }
    return enters < leaves ? enters : 1;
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
    constexpr float kEyes[] = {3.5f, 2.4f};
    return See(map, At({&from, 1}, kEyes), to, mayHaveGone);
}

bool Walls::LetReach(int map, const glm::vec3& point, std::span<const glm::vec3> to) const {
    return See(map, {point}, to, false);
}

bool Walls::See(int map, std::vector<glm::vec3> eyes, std::span<const glm::vec3> to, bool mayHaveGone) const {
    constexpr float kBody[] = {2, 3.2f, 4.3f, 1.2f, 0.3f};
    constexpr float kStep = 2, kTall = 6;
    const auto found = maps_.find(map);
    if (found == maps_.end()) return true;
    glm::vec3 low = eyes[0], high = eyes[0];
    for (const auto& places : {std::span<const glm::vec3>(eyes), to})
        for (const glm::vec3& place : places) low = glm::min(low, place), high = glm::max(high, place);
    Bodies near;
    for (const Body& body : found->second) {
        const glm::vec3 reach(glm::length(body.half) + kStep);
        if (glm::all(glm::greaterThan(body.middle + reach, low)) &&
            glm::all(glm::lessThan(body.middle - reach, high + glm::vec3(0, kTall, 0))))
            near.push_back(&body);
    }
    auto bodies = At(to, kBody);
    const auto see = [&] {
        return std::ranges::any_of(eyes, [&](const glm::vec3& eye) {
            return std::ranges::any_of(bodies,
                                       [&](const glm::vec3& body) { return IsFree(near, eye, body); });
        });
    };
    if (see()) return true;
    if (mayHaveGone) Spread(near, eyes, eyes.size());
    Spread(near, bodies, std::size(kBody));
    return see();
}

std::vector<glm::vec3> Walls::WayOf(int map, const QivData::Flight& flight) const {
    constexpr float kSlack = 0.5f;    // seconds: a slow frame
    constexpr float kGrazed = 0.02f;  // not so deep: on its client's screen it may have passed
    const auto found = maps_.find(map);
    auto walls = found == maps_.end() ? std::vector<Body>() : found->second;
    for (Body& body : walls) body.half -= glm::min(body.half / 2.0f, kGrazed);
    std::vector<glm::vec3> way{flight.from};
    float free = 1;
    for (float flown = 0; flown < QivData::Flight::kFuse + kSlack && free == 1;) {
        const glm::vec3 from = way.back(), to = flight.At(flown += QivData::Flight::kPiece);
        for (const Body& body : walls) free = std::min(free, body.Meets(from, to));
        way.push_back(glm::mix(from, to, free));
    }
    return way;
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
