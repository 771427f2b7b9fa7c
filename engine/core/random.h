// Random numbers. With a seed, the same numbers follow each time, which tests need.
#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <random>

namespace engine {

class Random {
public:
    static Random& Instance();  // is shared by the whole game

    Random();  // with a seed from the clock
    explicit Random(std::uint32_t seed) : generator_(seed) {}
    void Seed(std::uint32_t seed) { generator_.seed(seed); }

    int Next() { return static_cast<int>(generator_() >> 1); }  // 0 or more
    int NextInt(int from, int below);  // returns `from` if that isn't less than `below`
    float NextFloat(float from, float to) { return from + (to - from) * NextFraction(); }
    // Returns a number from 0 to 1, both included.
    float NextFraction() { return static_cast<float>(generator_() >> 8) / 0xffffff; }
    glm::vec3 PointInUnitSphere();  // a point in a sphere with radius 1, evenly distributed

private:
    std::mt19937 generator_;
};

}  // namespace engine
