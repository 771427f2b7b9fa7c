// Chance. Tests seed it, and then the same follows every time.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <random>

namespace engine {

class Random {
public:
    static Random& Instance();  // the one that everybody shares

    Random();  // seeded by the clock
    explicit Random(std::uint32_t seed) : source_(seed) {}
    void Seed(std::uint32_t seed) { source_.seed(seed); }

    int Next() { return static_cast<int>(source_() >> 1); }  // never negative
    int NextInt(int from, int below);                        // `from` if there is nothing below `below`
    float NextFloat(float from, float to) { return from + (to - from) * NextFraction(); }
    float NextFraction() { return static_cast<float>(source_() >> 8) / 0xffffff; }  // 0 to 1, both included
    glm::vec3 InSphere();                                                           // of radius 1, evenly

private:
    std::mt19937 source_;
};

}  // namespace engine
