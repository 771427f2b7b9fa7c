// Seeds for tests that do something random several times.
//
//     for (const int seed : Seeds(6)) Play(seed);  // seeds 1 to 6
//
// With SEEDS=500 in the environment, the test uses 500 seeds. SEED=17 repeats the run with that seed alone.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

inline std::vector<int> Seeds(int defaultCount) {
    if (const char* const seed = std::getenv("SEED")) return {std::stoi(seed)};
    const char* const chosenCount = std::getenv("SEEDS");
    const int count = chosenCount ? std::stoi(chosenCount) : defaultCount;
    std::vector<int> seeds;
    for (int seed = 1; seed <= count; ++seed) seeds.push_back(seed);
    return seeds;
}
