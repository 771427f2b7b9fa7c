// Feeds all parsers with valid and with damaged input.
#include "tests/hostile/fuzz_targets.h"

#include <gtest/gtest.h>

#include "engine/core/files.h"
#include "engine/core/random.h"
#include "engine/scene/world.h"

namespace {

namespace fs = std::filesystem;

// GoogleTest allows no spaces in names.
std::string TestNameOf(const testing::TestParamInfo<FuzzTarget>& info) {
    std::string name = info.param.name;
    std::replace(name.begin(), name.end(), ' ', '_');
    return name;
}

}  // namespace

class Parsers : public testing::TestWithParam<FuzzTarget> {
    engine::World world_{[](const std::string&) {}};  // parsers log errors to it
};

TEST_P(Parsers, AcceptValidInput) {
    for (const auto& sample : GetParam().samples()) EXPECT_NO_THROW(GetParam().read(sample));
}

// Cuts off the end of the input, changes and repeats bytes, and nests brackets deeply. Parsers may report
// errors, but must not crash.
TEST_P(Parsers, SurviveDamagedInput) {
    engine::Random random(1);
    for (const auto& sample : GetParam().samples()) {
        const int size = static_cast<int>(sample.size());
        for (int i = 0; i < 200; ++i)
            RunFuzzTarget(GetParam(), sample.substr(0, static_cast<std::size_t>(random.NextInt(0, size))));
        for (int i = 0; i < 1000; ++i) {
            std::string changed = sample;
            for (int change = random.NextInt(0, 4); change >= 0; --change) {
                const auto position = static_cast<std::size_t>(random.NextInt(0, size));
                constexpr char kAllBits = -1;  // often the largest number, or a negative one
                changed[position] =
                    random.NextInt(0, 3) ? static_cast<char>(random.NextInt(0, 256)) : kAllBits;
                const bool repeatsBytes = random.NextInt(0, 4) == 0;
                if (repeatsBytes) changed.insert(position, changed.substr(position / 2, 40));
                changed.resize(static_cast<std::size_t>(size));
            }
            RunFuzzTarget(GetParam(), changed);
        }
    }
    for (const char* piece : {"[", "{\"a\":", "{\"children\":[", "\"", "\xff", "9"}) {
        std::string repeated;
        for (int i = 0; i < 100'000; ++i) repeated += piece;
        RunFuzzTarget(GetParam(), repeated);
    }
}

// Input that has crashed a parser before is in a folder with the parser's name. tools/fuzz.sh adds such
// files.
TEST_P(Parsers, SurviveInputThatCrashedThemBefore) {
    const fs::path folder = fs::path("tests/hostile/cases") / GetParam().name;
    if (!fs::exists(folder)) return;
    for (const auto& file : fs::directory_iterator(folder))
        RunFuzzTarget(GetParam(), engine::ReadFile(file.path()).value());
}

INSTANTIATE_TEST_SUITE_P(All, Parsers, testing::ValuesIn(FuzzTargets()), TestNameOf);
