#include "engine/animation/clip.h"

#include <simdjson.h>

#include <algorithm>
#include <set>

#include "engine/animation/clip_file.h"
#include "engine/assets/asset_kind.h"
#include "engine/scene/transform.h"

namespace engine {

FIELDS(AnimationClip, void, name, seconds, loop, events, keys)
FIELDS(ClipFile, void, poses, clips)
REGISTER_ASSET("clips", ClipSet)

namespace {

using Track = AnimationClip::Track;
using Turn = AnimationClip::BonePose;
using Poses = std::map<std::string, SkeletonPose>;

constexpr double kLongestClip = 3600;
constexpr double kMostLoops = 64;  // that one step tells of

thread_local const Poses* posesInUse = nullptr;

simdjson::dom::object ReadObject(const JsonValue& json) {
    simdjson::dom::object object;
    if (json.get(object)) throw JsonError("not an object");
    return object;
}

Turn ReadTurn(const JsonValue& json) {
    std::vector<float> numbers;
    FieldTypeOf<std::vector<float>>::Read(&numbers, json);
    if (numbers.size() != 3 && numbers.size() != 6) throw JsonError("neither 3 nor 6 numbers");
    numbers.resize(6);
    return {FromEuler({numbers[0], numbers[1], numbers[2]}), {numbers[3], numbers[4], numbers[5]}};
}

// The slope at a point between two pieces of a curve: flat at its peaks, so that it never swings past a key.
float Slope(float before, float after) {
    return before * after <= 0 ? 0 : 2 * before * after / (before + after);
}

}  // namespace

Turn Track::Sample(double seconds, const AnimationClip& clip) const {
    const int count = static_cast<int>(keys.size());
    if (count == 1) return keys[0].pose;
    const auto length = static_cast<float>(clip.seconds);
    const auto at = static_cast<float>(seconds);
    int after = 0;
    while (after < count && keys[after].at <= at) ++after;
    if (!clip.loop && (after == 0 || after == count)) return keys[after ? count - 1 : 0].pose;

    // Two keys on either side; a loop goes on with its other end, elsewhere the curve comes to rest.
    float times[4];
    const BonePose* turns[4];
    for (int i = 0; i < 4; ++i) {
        int key = after - 2 + i;
        times[i] = 0;
        if (clip.loop) {
            for (; key < 0; key += count) times[i] -= length;
            for (; key >= count; key -= count) times[i] += length;
        }
        key = std::clamp(key, 0, count - 1);
        times[i] += keys[key].at;
        turns[i] = &keys[key].pose;
    }
    const float span = times[2] - times[1];
    if (span <= 0) return *turns[2];
    const float t = (at - times[1]) / span;

    const auto curve = [&](auto value) {
        const float from = value(1), to = value(2);
        const float slope = (to - from) / span;
        const float in = times[1] > times[0] ? Slope((from - value(0)) / (times[1] - times[0]), slope) : 0;
        const float out = times[3] > times[2] ? Slope(slope, (value(3) - to) / (times[3] - times[2])) : 0;
        return from * (1 + 2 * t) * (1 - t) * (1 - t) + to * t * t * (3 - 2 * t) +
               span * (in * t * (1 - t) * (1 - t) - out * t * t * (1 - t));
    };
    // A rotation and its negative are the same; the curve must stay on one side.
    float side[4];
    for (int i = 0; i < 4; ++i) side[i] = glm::dot(turns[i]->rotation, turns[1]->rotation) < 0 ? -1 : 1;
    BonePose turn;
    for (int axis = 0; axis < 4; ++axis)
        turn.rotation[axis] = curve([&](int i) { return side[i] * turns[i]->rotation[axis]; });
    for (int axis = 0; axis < 3; ++axis)
        turn.translation[axis] = curve([&](int i) { return turns[i]->translation[axis]; });
    turn.rotation = glm::normalize(turn.rotation);
    return turn;
}

std::vector<const AnimationClip::Event*> AnimationClip::EventsBetween(double from, double to,
                                                                      bool first) const {
    std::vector<const Event*> due;
    if (events.empty()) return due;
    const double last = loop ? std::floor(to / seconds) : 0;
    for (double round = loop ? std::max(std::floor(from / seconds), last - kMostLoops) : 0; round <= last;
         ++round) {
        for (const Event& event : events) {
            const double moment = round * seconds + event.at;
            if ((moment > from || (first && moment == from)) && moment <= to) due.push_back(&event);
        }
    }
    return due;
}

double AnimationClip::TimeInClip(double time) const {
    return loop ? time - std::floor(time / seconds) * seconds : std::min(time, seconds);
}

std::shared_ptr<AnimationClip> ClipSet::Find(std::string_view name) const {
    const auto found =
        std::find_if(clips.begin(), clips.end(), [&](auto& clip) { return clip->name == name; });
    return found == clips.end() ? nullptr : *found;
}

std::shared_ptr<ClipSet> ClipSet::Read(std::string_view bytes) {
    ClipFile text;
    ClipFile::Read(ClipFile::Fields(), &text, bytes);
    auto set = std::make_shared<ClipSet>();
    set->clips = text.ExtractClips();
    return set;
}

void FieldTypeOf<ClipList>::Read(void* value, const JsonValue& json) {
    auto& clips = *static_cast<ClipList*>(value);
    clips.clear();
    if (json.is_null()) return;
    for (const JsonValue& name : OneOrMany(json)) {
        std::shared_ptr<ClipSet> set;
        FieldTypeOf<std::shared_ptr<ClipSet>>::Read(&set, name);
        if (set) clips.insert(clips.end(), set->clips.begin(), set->clips.end());
    }
}

// ---- the readable form ----

ClipList ClipFile::ExtractClips() {
    ClipList shared;
    std::set<std::string_view> names;
    for (auto& clip : clips) {
        const auto check = [&](bool good, const char* wrong) {
            if (!good) throw JsonError("clip " + clip.name + " " + wrong);
        };
        check(clip.seconds > 0 && clip.seconds <= kLongestClip, "has no sound length");
        for (const auto& event : clip.events)
            check(event.at >= 0 && event.at <= clip.seconds, "has an event outside its time");
        for (const auto& track : clip.keys)
            check(track.keys.front().at >= 0 && track.keys.back().at <= static_cast<float>(clip.seconds),
                  "has a key outside its time");
        check(std::ranges::is_sorted(clip.events, {}, &AnimationClip::Event::at),
              "has events that go back in time");
        shared.push_back(std::make_shared<AnimationClip>(std::move(clip)));
        if (!names.insert(shared.back()->name).second)
            throw JsonError("two clips called " + shared.back()->name);
    }
    return shared;
}

void ClipFile::Read(const RecordType& record, void* file, std::string_view text) {
    simdjson::dom::parser parser;
    JsonValue json, posesJson;
    if (const auto error = parser.parse(text.data(), text.size()).get(json))
        throw JsonError(simdjson::error_message(error));

    ReferenceResolver strict;
    strict.unknownKey = [](std::string_view key) { throw JsonError("unknown: " + std::string(key)); };
    const ReferenceResolver::Use use(strict);
    Poses poses;  // wherever they stand in the file, they come first
    if (json.is_object() && !json["poses"].get(posesJson)) FieldTypeOf<Poses>::Read(&poses, posesJson);
    struct Use {
        const Poses* before;
        ~Use() { posesInUse = before; }
    } const usePoses{std::exchange(posesInUse, &poses)};
    ReadRecord(record, file, json);
}

void FieldTypeOf<Poses>::Read(void* value, const JsonValue& json) {
    auto& poses = *static_cast<Poses*>(value);
    for (const auto [name, pose] : ReadObject(json))
        for (const auto [object, turn] : ReadObject(pose))
            poses[std::string(name)][std::string(object)] = ReadTurn(turn);
}

void FieldTypeOf<AnimationClip::Event>::Read(void* value, const JsonValue& json) {
    auto& event = *static_cast<AnimationClip::Event*>(value);
    const auto parts = OneOrMany(json);
    if (parts.size() < 2 || parts.size() > 5)
        throw JsonError("an event is [time, method, up to 3 arguments]");
    event.at = ReadDouble(parts[0]);
    ReadText(parts[1], event.method);
    for (std::size_t i = 2; i < parts.size(); ++i) {
        std::string text;
        if (IsText(parts[i]))
            ReadText(parts[i], text), event.arguments.push_back(text);
        else
            event.arguments.push_back(parts[i].is_bool() ? double(ReadBool(parts[i])) : ReadDouble(parts[i]));
    }
}

void FieldTypeOf<std::vector<Track>>::Read(void* value, const JsonValue& json) {
    auto& tracks = *static_cast<std::vector<Track>*>(value);
    tracks.clear();
    std::map<std::string, std::size_t, std::less<>> places;
    float last = -1;
    for (const JsonValue& moment : OneOrMany(json)) {
        float at = 0;
        SkeletonPose turns;
        for (const auto [key, part] : ReadObject(moment)) {
            if (key == "at") {
                at = static_cast<float>(ReadDouble(part));
            } else if (key == "pose") {
                for (const JsonValue& name : OneOrMany(part)) {
                    std::string pose;
                    ReadText(name, pose);
                    const auto found = posesInUse ? posesInUse->find(pose) : Poses::const_iterator();
                    if (!posesInUse || found == posesInUse->end()) throw JsonError("no pose called " + pose);
                    for (const auto& [object, turn] : found->second) turns.emplace(object, turn);
                }
            } else {
                turns.insert_or_assign(std::string(key), ReadTurn(part));
            }
        }
        if (at <= last) throw JsonError("keys must go on in time");
        last = at;
        for (const auto& [object, turn] : turns) {
            const auto [place, isNew] = places.try_emplace(object, tracks.size());
            if (isNew) tracks.push_back({object, {}});
            tracks[place->second].keys.push_back({at, turn});
        }
    }
}

}  // namespace engine
