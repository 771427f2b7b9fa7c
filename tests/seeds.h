// Which random runs a test makes: a few, unless somebody asks for more.
//
//     for (const int seed : Seeds(6)) Play(seed);
//
// SEEDS=500 makes 500 of them, SEED=17 repeats that one.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

inline std::vector<int> Seeds(int usual) {
    if (const char* const one = std::getenv("SEED")) return {std::stoi(one)};
    const char* const many = std::getenv("SEEDS");
    std::vector<int> seeds;
    for (int seed = 1; seed <= (many ? std::stoi(many) : usual); ++seed) seeds.push_back(seed);
    return seeds;
}
