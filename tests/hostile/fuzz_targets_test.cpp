#include "tests/hostile/fuzz_targets.h"

#include <gtest/gtest.h>

#include "engine/core/files.h"
#include "engine/core/random.h"
#include "engine/scene/world.h"

namespace {

namespace fs = std::filesystem;

std::string NameOf(const testing::TestParamInfo<FuzzTarget>& info) {
    std::string name = info.param.name;
    std::replace(name.begin(), name.end(), ' ', '_');
    return name;
}

}  // namespace

class HostileInput : public testing::TestWithParam<FuzzTarget> {
    engine::World world_{[](const std::string&) {}};
};

TEST_P(HostileInput, TakeWholeSamples) {
    for (const auto& sample : GetParam().samples()) EXPECT_NO_THROW(GetParam().read(sample));
}

// Cut, changed, doubled, nested: whatever happens is an error, nothing more.
TEST_P(HostileInput, SurviveDamage) {
    engine::Random random(1);
    for (const auto& sample : GetParam().samples()) {
        const int size = static_cast<int>(sample.size());
        for (int i = 0; i < 200; ++i)
            RunFuzzTarget(GetParam(), sample.substr(0, static_cast<std::size_t>(random.NextInt(0, size))));
        for (int i = 0; i < 1000; ++i) {
            std::string changed = sample;
            for (int change = random.NextInt(0, 4); change >= 0; --change) {
                const auto at = static_cast<std::size_t>(random.NextInt(0, size));
                changed[at] = static_cast<char>(random.NextInt(0, 3) ? random.NextInt(0, 256) : -1);
                if (random.NextInt(0, 4) == 0) changed.insert(at, changed.substr(at / 2, 40));
                changed.resize(static_cast<std::size_t>(size));
            }
            RunFuzzTarget(GetParam(), changed);
        }
    }
    for (const char* piece : {"[", "{\"a\":", "{\"children\":[", "\"", "\xff", "9"}) {
        std::string deep;
        for (int i = 0; i < 100'000; ++i) deep += piece;
        RunFuzzTarget(GetParam(), deep);
    }
}

// What once broke one, by the reader's name.
TEST_P(HostileInput, SurviveWhatOnceBrokeThem) {
    const fs::path folder = fs::path("tests/hostile/cases") / GetParam().name;
    if (!fs::exists(folder)) return;
    for (const auto& file : fs::directory_iterator(folder))
        RunFuzzTarget(GetParam(), engine::ReadFile(file.path()).value());
}

INSTANTIATE_TEST_SUITE_P(All, HostileInput, testing::ValuesIn(FuzzTargets()), NameOf);
