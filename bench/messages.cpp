// A message with the members of a room, to text and back.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "engine/core/fields.h"

namespace {

struct Member {
    int number = 0;
    std::int64_t key = 0;
    float level = 0;
    bool ready = false;
    std::string name;
    std::vector<int> items;
    HAS_FIELDS(Member)
};
struct Members {
    int room = 0;
    std::string title;
    std::vector<Member> members;
    HAS_FIELDS(Members)
};
FIELDS(Member, void, number, key, level, ready, name, items)
FIELDS(Members, void, room, title, members)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Member, number, key, level, ready, name, items)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Members, room, title, members)

Members Room() {
    Members room{12, "Everybody \"welcome\"", {}};
    for (int i = 0; i < 16; ++i)
        room.members.push_back({i,
                                1131000014 + i,
                                12.25f * static_cast<float>(i),
                                i % 2 == 0,
                                "Player " + std::to_string(i),
                                {1110000007, 1110000005, 1110000011, i}});
    return room;
}

void Write(benchmark::State& state) {
    const Members room = Room();
    for (auto _ : state) benchmark::DoNotOptimize(engine::ToJson(room));
}
BENCHMARK(Write)->Name("message to JSON");

void WriteByLibrary(benchmark::State& state) {
    const Members room = Room();
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json(room).dump());
}
BENCHMARK(WriteByLibrary)->Name("message to JSON/baseline");

void Read(benchmark::State& state) {
    const std::string text = engine::ToJson(Room());
    for (auto _ : state) benchmark::DoNotOptimize(engine::FromJson<Members>(text));
}
BENCHMARK(Read)->Name("message from JSON");

void ReadByLibrary(benchmark::State& state) {
    const std::string text = engine::ToJson(Room());
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(text).get<Members>());
}
BENCHMARK(ReadByLibrary)->Name("message from JSON/baseline");

}  // namespace
