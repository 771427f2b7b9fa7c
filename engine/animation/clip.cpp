#include "engine/animation/clip.h"

#include <simdjson.h>

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "engine/animation/clip_file.h"
#include "engine/assets/asset_kind.h"
#include "engine/scene/transform.h"

namespace engine {

FIELDS(AnimationClip, void, name, seconds, loop, events, keys)
FIELDS(ClipFile, void, poses, clips)
REGISTER_ASSET("clips", ClipSet)

namespace {

using BoneTrack = AnimationClip::BoneTrack;
using BonePose = AnimationClip::BonePose;

// ---- curves ----

constexpr int kKeyBeforeStart = 0, kStartKey = 1, kEndKey = 2, kKeyAfterEnd = 3, kCurveKeyCount = 4;

// The four keys around a time, which define the curve of a bone's pose between kStartKey and kEndKey. The two
// outer keys only decide how steep the curve is at kStartKey and kEndKey, so that the bone moves smoothly
// through its keys.
struct CurveKeys {
    std::array<float, kCurveKeyCount> times;
    std::array<const BonePose*, kCurveKeyCount> poses;
};

// A key of a clip, or of another repetition of the same clip if it is a loop.
struct LoopedKey {
    int index;            // in the clip's list of keys
    float loopStartTime;  // seconds to add to the key's time; negative for earlier repetitions
};

// Converts the index of a key in another repetition of a loop to an index in the list of keys. The key before
// the first one, with the index -1, is the last key of the previous repetition.
LoopedKey WrapIndex(int index, int keyCount, float clipDuration) {
    float loopStartTime = 0;
    while (index < 0) {
        index += keyCount;
        loopStartTime -= clipDuration;
    }
    while (index >= keyCount) {
        index -= keyCount;
        loopStartTime += clipDuration;
    }
    return {.index = index, .loopStartTime = loopStartTime};
}

// Limits an index to the list of keys. Without a loop, the first or last key is repeated.
LoopedKey ClampIndex(int index, int keyCount) {
    return {.index = std::clamp(index, 0, keyCount - 1), .loopStartTime = 0};
}

// Finds the key for an index that may lie outside the list of keys. In a loop, the list continues with the
// keys of the next or previous repetition. Without a loop, the first or last key is repeated.
LoopedKey FindLoopedKey(int index, int keyCount, const AnimationClip& clip) {
    return clip.loop ? WrapIndex(index, keyCount, static_cast<float>(clip.Duration()))
                     : ClampIndex(index, keyCount);
}

// Returns the two keys before a time and the two after it. `nextKeyIndex` is the index of the first key after
// that time. Near the ends of the clip, FindLoopedKey() provides the missing keys.
CurveKeys FindCurveKeys(const std::vector<AnimationClip::Key>& keys, int nextKeyIndex,
                        const AnimationClip& clip) {
    const int keyCount = static_cast<int>(keys.size());
    constexpr int kKeysBeforeTime = 2;
    const int firstIndex = nextKeyIndex - kKeysBeforeTime;
    CurveKeys curveKeys;
    for (int i = 0; i < kCurveKeyCount; ++i) {
        const LoopedKey loopedKey = FindLoopedKey(firstIndex + i, keyCount, clip);
        const AnimationClip::Key& key = keys[loopedKey.index];
        curveKeys.times[i] = loopedKey.loopStartTime + key.time;
        curveKeys.poses[i] = &key.pose;
    }
    return curveKeys;
}

// Returns the tangent of a curve at a key, from the slopes of the straight lines to the keys before and after
// it. The result is their harmonic mean, because with the ordinary one, the curve would overshoot its keys.
float TangentWithoutOvershoot(float slopeBefore, float slopeAfter) {
    const bool isPeakOrValley = slopeBefore * slopeAfter <= 0;
    return isPeakOrValley ? 0 : 2 * slopeBefore * slopeAfter / (slopeBefore + slopeAfter);
}

struct CurveTangents {
    float atStartKey, atEndKey;
};

// Returns how steep the curve is at kStartKey and kEndKey, the middle two of the four keys.
CurveTangents CalculateTangents(const std::array<float, kCurveKeyCount>& times,
                                const std::array<float, kCurveKeyCount>& values) {
    const auto lineSlope = [&](int fromKey, int toKey) {
        return (values[toKey] - values[fromKey]) / (times[toKey] - times[fromKey]);
    };
    const float middleSlope = lineSlope(kStartKey, kEndKey);
    // At the ends of a clip without a loop, the outer key is only a repetition of its neighbour.
    const bool hasKeyBefore = times[kStartKey] > times[kKeyBeforeStart];
    const bool hasKeyAfter = times[kKeyAfterEnd] > times[kEndKey];
    constexpr float kFlat = 0;
    return {.atStartKey = hasKeyBefore
                              ? TangentWithoutOvershoot(lineSlope(kKeyBeforeStart, kStartKey), middleSlope)
                              : kFlat,
            .atEndKey =
                hasKeyAfter ? TangentWithoutOvershoot(middleSlope, lineSlope(kEndKey, kKeyAfterEnd)) : kFlat};
}

// Returns the value between kStartKey and kEndKey on a cubic Hermite curve. `t` goes from 0 to 1. The two
// outer keys only affect the tangents.
float EvaluateHermiteCurve(const std::array<float, kCurveKeyCount>& times,
                           const std::array<float, kCurveKeyCount>& values, float t) {
    const float start = values[kStartKey], end = values[kEndKey];
    const float duration = times[kEndKey] - times[kStartKey];
    const auto [startTangent, endTangent] = CalculateTangents(times, values);
    // Each value and tangent is multiplied by its Hermite basis function. Tangents are per second, but t goes
    // from 0 to 1, so the tangents are also multiplied by the duration.
    const float weightedStart = start * (1 + 2 * t) * (1 - t) * (1 - t);
    const float weightedEnd = end * t * t * (3 - 2 * t);
    const float weightedStartTangent = startTangent * t * (1 - t) * (1 - t);
    const float weightedEndTangent = endTangent * t * t * (t - 1);
    return weightedStart + weightedEnd + duration * (weightedStartTangent + weightedEndTangent);
}

// Interpolates one number of a pose on a cubic curve. `valueAtKey` returns this number's value at one of the
// four keys.
template <class ValueAtKey>
float CubicInterpolate(const CurveKeys& keys, float t, const ValueAtKey& valueAtKey) {
    std::array<float, kCurveKeyCount> values;
    for (int key = 0; key < kCurveKeyCount; ++key) values[key] = valueAtKey(key);
    return EvaluateHermiteCurve(keys.times, values, t);
}

// Returns the rotations of the keys, some of them negated. A quaternion and its negative are the same
// rotation, but interpolating between distant ones would turn the bone the long way round.
std::array<glm::quat, kCurveKeyCount> RotationsWithoutDetours(const CurveKeys& keys) {
    const glm::quat& startRotation = keys.poses[kStartKey]->rotation;
    std::array<glm::quat, kCurveKeyCount> rotations;
    for (int key = 0; key < kCurveKeyCount; ++key) {
        const glm::quat& rotation = keys.poses[key]->rotation;
        rotations[key] = glm::dot(rotation, startRotation) < 0 ? -rotation : rotation;
    }
    return rotations;
}

// Interpolates the pose between kStartKey and kEndKey: each number of its rotation and translation has a
// curve of its own. `fraction` is 0 at kStartKey and 1 at kEndKey.
BonePose InterpolatePose(const CurveKeys& keys, float fraction) {
    const std::array<glm::quat, kCurveKeyCount> rotations = RotationsWithoutDetours(keys);
    BonePose pose;
    for (int component = 0; component < 4; ++component)  // x, y, z and w
        pose.rotation[component] =
            CubicInterpolate(keys, fraction, [&](int key) { return rotations[key][component]; });
    for (int axis = 0; axis < 3; ++axis)
        pose.translation[axis] =
            CubicInterpolate(keys, fraction, [&](int key) { return keys.poses[key]->translation[axis]; });
    pose.rotation = glm::normalize(pose.rotation);
    return pose;
}

// Returns the index of the first key after a time, or the number of keys if there is none.
int FindFirstKeyAfter(const std::vector<AnimationClip::Key>& keys, float time) {
    const int keyCount = static_cast<int>(keys.size());
    int index = 0;
    while (index < keyCount && keys[index].time <= time) ++index;
    return index;
}

}  // namespace

// Returns the bone's pose at a time within the clip, on a smooth curve through its keys. Before the first key
// and after the last one, the bone has the pose of that key. In a loop, the curve goes on from the last key
// to the first one instead.
BonePose BoneTrack::Sample(double seconds, const AnimationClip& clip) const {
    if (keys.size() == 1) return keys[0].pose;  // a single key has no curve, not even in a loop
    const auto time = static_cast<float>(seconds);
    const int nextKeyIndex = FindFirstKeyAfter(keys, time);
    if (!clip.loop) {
        if (nextKeyIndex == 0) return keys.front().pose;
        if (nextKeyIndex == static_cast<int>(keys.size())) return keys.back().pose;
    }

    const CurveKeys curveKeys = FindCurveKeys(keys, nextKeyIndex, clip);
    const float secondsBetweenKeys = curveKeys.times[kEndKey] - curveKeys.times[kStartKey];
    // The last key of a loop may have the same time as the first key of the next repetition.
    if (secondsBetweenKeys <= 0) return *curveKeys.poses[kEndKey];
    return InterpolatePose(curveKeys, (time - curveKeys.times[kStartKey]) / secondsBetweenKeys);
}

// ---- clips ----

namespace {

struct Repetitions {
    double first, last;  // 0 is the first time that the clip plays
};

// Returns which repetitions of a clip play between two times. If a short loop has played thousands of times,
// only the last repetitions count.
Repetitions RepetitionsBetween(double from, double to, const AnimationClip& clip) {
    if (!clip.loop) return {.first = 0, .last = 0};
    constexpr double kMaxRepetitions = 64;
    const double last = std::floor(to / clip.Duration());
    return {.first = std::max(std::floor(from / clip.Duration()), last - kMaxRepetitions), .last = last};
}

// Returns the events of all repetitions between two times for which `isDue` returns true. It gets the time of
// the event, in seconds since the clip was started.
template <class IsDue>
std::vector<const AnimationClip::Event*> FindEvents(const AnimationClip& clip, double from, double to,
                                                    const IsDue& isDue) {
    std::vector<const AnimationClip::Event*> found;
    if (clip.events.empty()) return found;
    const Repetitions repetitions = RepetitionsBetween(from, to, clip);
    for (double repetition = repetitions.first; repetition <= repetitions.last; ++repetition)
        for (const AnimationClip::Event& event : clip.events)
            if (isDue(repetition * clip.Duration() + event.time)) found.push_back(&event);
    return found;
}

}  // namespace

std::vector<const AnimationClip::Event*> AnimationClip::EventsFrom(double from, double to) const {
    return FindEvents(*this, from, to, [&](double time) { return time >= from && time <= to; });
}

std::vector<const AnimationClip::Event*> AnimationClip::EventsAfter(double from, double to) const {
    return FindEvents(*this, from, to, [&](double time) { return time > from && time <= to; });
}

double AnimationClip::LoopOrClampTime(double time) const {
    return loop ? time - std::floor(time / Duration()) * Duration() : std::min(time, Duration());
}

std::shared_ptr<AnimationClip> ClipSet::Find(std::string_view name) const {
    const auto found =
        std::find_if(clips.begin(), clips.end(), [&](auto& clip) { return clip->name == name; });
    return found == clips.end() ? nullptr : *found;
}

std::shared_ptr<ClipSet> ClipSet::Read(std::string_view bytes) {
    ClipFile file;
    ReadAnimationFile(ClipFile::Fields(), &file, bytes);
    auto set = std::make_shared<ClipSet>();
    set->clips = file.ExtractClips();
    return set;
}

// Reads a list of clips from a layout file. The file contains the names of one or several clip sets, and the
// result contains all clips of these sets.
void FieldTypeOf<ClipList>::Read(void* value, const JsonValue& json) {
    auto& clips = *static_cast<ClipList*>(value);
    clips.clear();
    if (json.is_null()) return;
    for (const JsonValue& name : WrapInList(json)) {
        std::shared_ptr<ClipSet> set;
        FieldTypeOf<std::shared_ptr<ClipSet>>::Read(&set, name);
        if (set) clips.insert(clips.end(), set->clips.begin(), set->clips.end());
    }
}

// ---- the file format ----

namespace {

using NamedPoses = std::map<std::string, SkeletonPose>;

// The poses of the file that this thread is reading. Null while it reads none.
thread_local const NamedPoses* currentPoses = nullptr;

// Sets currentPoses, where FindPose() searches, until this object goes out of scope.
class ScopedCurrentPoses {
public:
    explicit ScopedCurrentPoses(const NamedPoses& poses) : previous_(std::exchange(currentPoses, &poses)) {}
    ~ScopedCurrentPoses() { currentPoses = previous_; }

private:
    const NamedPoses* previous_;
};

// Throws JsonError if the clip's length or the time of a key or event is invalid, or if the events aren't in
// the order of their times.
void CheckClip(const AnimationClip& clip) {
    constexpr double kMaxSeconds = 3600;
    const auto check = [&](bool isValid, const char* problem) {
        if (!isValid) throw JsonError("clip " + clip.name + " " + problem);
    };
    check(clip.Duration() > 0 && clip.Duration() <= kMaxSeconds, "has an invalid length");
    for (const auto& event : clip.events)
        check(event.time >= 0 && event.time <= clip.Duration(),
              "has an event before its start or after its end");
    const auto maxKeyTime = static_cast<float>(clip.Duration());  // rounded like the times of keys
    // Each track has keys, in the order of their times, because reading the tracks has checked that.
    for (const BoneTrack& track : clip.Tracks())
        check(track.keys.front().time >= 0 && track.keys.back().time <= maxKeyTime,
              "has a key before its start or after its end");
    check(std::ranges::is_sorted(clip.events, {}, &AnimationClip::Event::time),
          "has events that aren't in the order of their times");
}

simdjson::dom::object ReadObject(const JsonValue& json) {
    simdjson::dom::object object;
    if (json.get(object)) throw JsonError("not an object");
    return object;
}

// Reads the pose of a bone from a list of numbers: the three angles of its rotation in degrees, followed by
// the three coordinates of its translation if the bone also moves.
BonePose ReadBonePose(const JsonValue& json) {
    std::vector<float> numbers;
    FieldTypeOf<std::vector<float>>::Read(&numbers, json);
    if (numbers.size() != 3 && numbers.size() != 6) throw JsonError("neither 3 nor 6 numbers");
    numbers.resize(6);  // without coordinates, the translation is 0
    return {FromEuler({numbers[0], numbers[1], numbers[2]}), {numbers[3], numbers[4], numbers[5]}};
}

const SkeletonPose& FindPose(const std::string& name) {
    if (currentPoses)
        if (const auto found = currentPoses->find(name); found != currentPoses->end()) return found->second;
    throw JsonError("no pose called " + name);
}

// A key as the file contains it: the poses of all bones that move at that time.
struct Keyframe {
    float time = 0;
    SkeletonPose posesByBone;
};

// Adds the bones of one or several named poses to the keyframe, except those that have a pose already.
void AddMissingPoses(const JsonValue& nameOrNames, Keyframe& keyframe) {
    for (const JsonValue& name : WrapInList(nameOrNames)) {
        std::string poseName;
        ReadJsonString(name, poseName);
        for (const auto& [boneName, pose] : FindPose(poseName)) keyframe.posesByBone.emplace(boneName, pose);
    }
}

// Reads a keyframe: its time, named poses, and poses of single bones. A pose of a single bone replaces the
// one from a named pose, even if the file lists it first.
Keyframe ReadKeyframe(const JsonValue& json) {
    Keyframe keyframe;
    for (const auto [fieldName, value] : ReadObject(json)) {
        if (fieldName == "at") {
            keyframe.time = static_cast<float>(ReadDouble(value));
        } else if (fieldName == "pose") {
            AddMissingPoses(value, keyframe);
        } else {  // all other fields are named after bones
            const std::string boneName(fieldName);
            keyframe.posesByBone.insert_or_assign(boneName, ReadBonePose(value));
        }
    }
    return keyframe;
}

JsonValue ParseAnimationJson(simdjson::dom::parser& parser, std::string_view text) {
    JsonValue json;
    if (const auto error = parser.parse(text.data(), text.size()).get(json))
        throw JsonError(simdjson::error_message(error));
    return json;
}

NamedPoses ReadNamedPoses(const JsonValue& json) {
    NamedPoses poses;
    for (const auto [poseName, pose] : ReadObject(json))
        for (const auto [boneName, bonePose] : ReadObject(pose))
            poses[std::string(poseName)][std::string(boneName)] = ReadBonePose(bonePose);
    return poses;
}

// Fills `target` from JSON, in which keyframes may refer to these poses by name. Throws JsonError if the JSON
// contains an unknown field. ReadRecord() has no parameters for either, so both are set for this thread until
// the function returns.
void ReadRecordWithPoses(const RecordType& recordType, void* target, const JsonValue& json,
                         const NamedPoses& poses) {
    FieldContext context;
    context.onUnknownKey = [](std::string_view fieldName) {
        throw JsonError("unknown field: " + std::string(fieldName));
    };
    const FieldContext::Scope contextScope(context);
    const ScopedCurrentPoses posesScope(poses);
    ReadRecord(recordType, target, json);
}

}  // namespace

// Moves the clips out of the file that was read, and checks them. Names have to be different, because clips
// are found by them.
ClipList ClipFile::ExtractClips() {
    ClipList extracted;
    std::set<std::string_view> names;
    for (AnimationClip& clip : clips) {
        CheckClip(clip);
        extracted.push_back(std::make_shared<AnimationClip>(std::move(clip)));
        const bool isNewName = names.insert(extracted.back()->name).second;
        if (!isNewName) throw JsonError("two clips called " + extracted.back()->name);
    }
    return extracted;
}

// Fills `target` from the text of an animation file. The named poses are read first, because keyframes refer
// to them, but the file may list them after the clips.
void ReadAnimationFile(const RecordType& recordType, void* target, std::string_view text) {
    simdjson::dom::parser parser;
    const JsonValue json = ParseAnimationJson(parser, text);
    JsonValue posesJson;
    const bool hasPoses = json.is_object() && json["poses"].get(posesJson) == simdjson::SUCCESS;
    const NamedPoses poses = hasPoses ? ReadNamedPoses(posesJson) : NamedPoses();
    ReadRecordWithPoses(recordType, target, json, poses);
}

void FieldTypeOf<NamedPoses>::Read(void* value, const JsonValue& json) {
    *static_cast<NamedPoses*>(value) = ReadNamedPoses(json);
}

// Reads an event of a clip, such as [0.2, "OnAnimKey", 9]: the time in seconds, the method that is called,
// and its arguments. Bools become the numbers 0 and 1.
void FieldTypeOf<AnimationClip::Event>::Read(void* value, const JsonValue& json) {
    auto& event = *static_cast<AnimationClip::Event*>(value);
    const auto items = WrapInList(json);
    if (items.size() < 2 || items.size() > 5)
        throw JsonError("an event is [time, method, up to 3 arguments]");
    event.time = ReadDouble(items[0]);
    ReadJsonString(items[1], event.method);
    for (std::size_t i = 2; i < items.size(); ++i) {
        if (IsText(items[i])) {
            std::string text;
            ReadJsonString(items[i], text);
            event.arguments.push_back(text);
        } else {
            event.arguments.push_back(items[i].is_bool() ? double(ReadBool(items[i])) : ReadDouble(items[i]));
        }
    }
}

// In the file, each key lists all bones that move at that time. A clip stores one track for each bone
// instead, with all keys of that bone.
void FieldTypeOf<std::vector<BoneTrack>>::Read(void* value, const JsonValue& json) {
    auto& tracks = *static_cast<std::vector<BoneTrack>*>(value);
    tracks.clear();
    std::map<std::string, std::size_t, std::less<>> trackIndices;  // by the bone's name
    float lastTime = -1;
    for (const JsonValue& keyframeJson : WrapInList(json)) {
        const Keyframe keyframe = ReadKeyframe(keyframeJson);
        if (keyframe.time <= lastTime) throw JsonError("keys aren't in the order of their times");
        lastTime = keyframe.time;
        for (const auto& [boneName, pose] : keyframe.posesByBone) {
            const auto [index, isNew] = trackIndices.try_emplace(boneName, tracks.size());
            if (isNew) tracks.push_back({boneName, {}});
            tracks[index->second].keys.push_back({keyframe.time, pose});
        }
    }
}

}  // namespace engine
