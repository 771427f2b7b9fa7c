// Measures a message with the members of a room, converted to JSON and back. The baseline is nlohmann/json.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "engine/core/fields.h"

namespace {

// Two pairs of loops convert the same sample room, one pair to text and one back, each pair with
// the engine's converter and the library's. Both work on the same structs, whose fields are listed
// once for each converter. Input is built before the timed loop, so only conversion counts.
struct Member {
    int number = 0;
    std::int64_t key = 0;
    float level = 0;
    bool ready = false;
    std::string name;
    std::vector<int> items;
    HAS_FIELDS(Member)
};
struct Room {
    int number = 0;
    std::string title;
    std::vector<Member> members;
    HAS_FIELDS(Room)
};
// A new field has to be added to both lists, or the two converters no longer do equal work.
FIELDS(Member, void, number, key, level, ready, name, items)
FIELDS(Room, void, number, title, members)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Member, number, key, level, ready, name, items)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE(Room, number, title, members)

Room MakeRoom() {
    // The quotation marks in the title make both writers escape characters.
    Room room{12, "Everybody \"welcome\"", {}};
    // The values depend only on i, so each call returns an equal room; member 3 has level 36.75
    // and isn't ready.
    for (int i = 0; i < 16; ++i)
        room.members.push_back({.number = i,
                                .key = 1131000014 + i,
                                .level = 12.25f * static_cast<float>(i),
                                .ready = i % 2 == 0,
                                .name = "Player " + std::to_string(i),
                                .items = {1110000007, 1110000005, 1110000011, i}});
    return room;
}

void WriteJson(benchmark::State& state) {
    const Room room = MakeRoom();
    for (auto _ : state) benchmark::DoNotOptimize(engine::ToJson(room));
}
BENCHMARK(WriteJson)->Name("message to JSON");

void WriteNlohmannJson(benchmark::State& state) {
    const Room room = MakeRoom();
    // Two steps are timed: building a JSON value from the room, then writing it as text.
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json(room).dump());
}
BENCHMARK(WriteNlohmannJson)->Name("message to JSON/baseline");

void ReadJson(benchmark::State& state) {
    const std::string json = engine::ToJson(MakeRoom());
    for (auto _ : state) benchmark::DoNotOptimize(engine::FromJson<Room>(json));
}
BENCHMARK(ReadJson)->Name("message from JSON");

void ReadNlohmannJson(benchmark::State& state) {
    // The engine writes this text too, so both readers parse identical input. get() throws if a
    // listed field is missing from it.
    const std::string json = engine::ToJson(MakeRoom());
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(json).get<Room>());
}
BENCHMARK(ReadNlohmannJson)->Name("message from JSON/baseline");

}  // namespace
