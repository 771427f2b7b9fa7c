#include "client/world/effects/effect_manager.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>

#include "client/core/define.h"
#include "client/core/qiv_log.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/tables/effect_table.h"
#include "client/login/options/game_option.h"
#include "engine/assets/template.h"
#include "engine/core/enum_names.h"
#include "engine/core/fields.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/render/decal_renderer.h"
#include "engine/render/light.h"
#include "engine/render/particles.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

using EffectName = eEventName;

constexpr const char* kBundle = "etc/effect/base_effects";
constexpr int kClosedAfterUse = 256;  // the loader closes bundles with this priority after use
constexpr int kNoEffect = -1;
constexpr double kNoEndTime = -1;

struct EffectData {
    std::string json;
};

// An object of a pool, which is unused, playing, or fading out.
struct Effect {
    Ref<SceneObject> object;
    int id = 0;                   // the effect's id for Despawn(); each start of an effect gets a new one
    double endTime = kNoEndTime;  // in real time; kNoEndTime: plays until Despawn() is called
    bool isFadingOut = false;
};

struct Pool {
    EffectName name{};
    // The name of the object to which the effect is attached; empty if it isn't attached.
    std::string attachTarget;
    bool IsAttached() const { return !attachTarget.empty(); }

    std::deque<Effect> unused;
    std::deque<Effect> playing;  // in the order in which the effects have started
};

bool HasParticles(const Ref<SceneObject>& object) {
    for (const auto& particles : object->FindAllInDescendants<Particles>())
        if (particles->IsPlaying()) return true;
    return false;
}

void StopParticles(const Ref<SceneObject>& object, Particles::StopMode mode) {
    for (const auto& particles : object->FindAllInDescendants<Particles>()) particles->Stop(mode);
}

// Returns the time at which an effect that starts now will end. A negative duration means that it has no end.
double EndTimeAfter(float duration) {
    return duration < 0 ? kNoEndTime : World::current->clock.realTime + duration;
}

// Restarts the particles, lights and decals of an effect. With a negative duration, the particles play until
// the effect is stopped.
void PlayFromStart(SceneObject& object, EffectName name, float duration) {
    const bool isEndless = duration < 0;
    for (const auto& particles : object.FindAllInDescendants<Particles>()) {
        particles->loops = particles->loops || isEndless;
        particles->Clear();
        particles->Play();
    }
    const bool hasLight = GameOption::EffectLevelOf(name) == eEffectLevel::High;
    for (const auto& light : object.FindAllInDescendants<Light>()) light->SetEnabled(hasLight);
    for (const auto& decal : object.FindAllInDescendants<DecalRenderer>())
        if (duration > 0) decal->life = duration;
}

// Lets an effect fade out once its time is over. Returns whether any part of the effect is still visible.
bool UpdateEffect(Effect& effect) {
    const bool isVisible = effect.object && effect.object->IsActive();
    if (!isVisible) return false;
    const bool isOver = effect.endTime >= 0 && effect.endTime < World::current->clock.realTime;
    if (isOver && !effect.isFadingOut) {
        effect.isFadingOut = true;
        StopParticles(effect.object, Particles::StopMode::StopEmitting);
    }
    return !effect.isFadingOut || HasParticles(effect.object);
}

}  // namespace

struct EffectManager::Pools {
    std::map<EffectName, Pool> byName;
    Ref<SceneObject> unusedRoot;  // parent of all unused objects
    int lastEffectID = 0;
    std::set<EffectName> reportedEffects;  // missing effects that were logged

    void CreateFromTable();
    void CreatePool(const QivData::EffectDataTable::Info& row);
    void AddObjects(Pool& pool, const Template& effect, int count);
    void StopAll();
    void ReturnToPool(Pool& pool, Effect effect);
    Pool* FindPool(EffectName name, bool wantsAttached);
    void ReportMissingOnce(EffectName name, bool wantsAttached);
    Effect TakeUnusedOrOldest(Pool& pool);
    int PlayFromPool(Pool& pool, const Ref<SceneObject>& parent, const Pose& pose, float duration);
};

EffectManager::EffectManager() : _pools(std::make_unique<Pools>()) {}
EffectManager::~EffectManager() = default;

void EffectManager::SetEffectData(const std::string& json) { GlobalObjects::Get<EffectData>().json = json; }

// ---- before and after a match ----

void EffectManager::SetUp() {
    if (!_pools->byName.empty()) return;
    const auto onLoaded = [this] { _pools->CreateFromTable(); };
    Define::QivDataLoader()->LoadResourceBundle(kBundle, {this, onLoaded}, kClosedAfterUse);
}

// Creates the pools of all effects in the effect table, so that a match only has to reuse their objects.
// Called when the effects' assets are loaded.
void EffectManager::Pools::CreateFromTable() {
    if (!byName.empty()) return;
    unusedRoot = Create("effectParent");
    KeepAcrossScenes(unusedRoot);
    QivData::Records<QivData::EffectDataTable::Info> table;
    try {
        table.Read(GlobalObjects::Get<EffectData>().json);
    } catch (const JsonError&) {
        return QivLog::LogError(" EffectFactory Failed on parse json");
    }
    for (const auto& row : table.Infos.Info) CreatePool(row);
}

// Creates the objects for an effect in advance, so that a match can reuse them. The effect either moves with
// the object to which it is attached, or stays where it starts. Rows of other types are skipped.
void EffectManager::Pools::CreatePool(const QivData::EffectDataTable::Info& row) {
    const bool isAttached = row.effectType == "TargetEffect";
    const bool hasFixedPosition = row.effectType == "NonTargetEffect";
    if (!isAttached && !hasFixedPosition) return;
    const auto name = ParseEnum<EffectName>(row.eventName);
    if (!name) return QivLog::LogError("eventName Parse Error : " + row.eventName);
    const auto asset = Define::QivDataLoader()->GetAsset<Template>(ToLower(row.prefabPath));
    const bool lacksAttachTarget = isAttached && row.attachTarget.empty();
    if (!asset || lacksAttachTarget)
        return QivLog::LogError("Load VFX Fail prefabPath : " + row.prefabPath);
    Pool& pool = byName[*name];
    pool.name = *name;
    pool.attachTarget = isAttached ? row.attachTarget : "";
    AddObjects(pool, *asset, row.poolCount);
}

// Adds copies of an effect to its pool, which stay invisible until they are needed.
void EffectManager::Pools::AddObjects(Pool& pool, const Template& effect, int count) {
    for (int i = 0; i < count; ++i) {
        const auto object = effect.Copy(unusedRoot);
        object->SetActive(false);
        pool.unused.push_back({object});
    }
}

void EffectManager::OnExitWorld() { _pools->StopAll(); }

void EffectManager::Pools::StopAll() {
    for (auto& [name, pool] : byName)
        while (!pool.playing.empty()) {
            const Effect effect = pool.playing.front();
            pool.playing.pop_front();
            ReturnToPool(pool, effect);
        }
    lastEffectID = 0;
}

void EffectManager::ReleasePool() {
    if (_pools->unusedRoot) {
        OnExitWorld();
        Destroy(_pools->unusedRoot);
    }
    *_pools = {};
}

// Makes the effect's object available again. If the object was destroyed together with its parent, the pool
// gets no replacement.
void EffectManager::Pools::ReturnToPool(Pool& pool, Effect effect) {
    if (!effect.object) return;
    StopParticles(effect.object, Particles::StopMode::StopAndClear);
    effect.object->SetActive(false);
    effect.object->SetParent(unusedRoot);
    pool.unused.push_back({effect.object});
}

// ---- playing ----

// The pool of an effect; null if the effect doesn't exist, or isn't of the kind that the caller wants:
// attached to an object, or at a fixed position.
Pool* EffectManager::Pools::FindPool(EffectName name, bool wantsAttached) {
    const auto found = byName.find(name);
    if (found != byName.end()) {
        Pool& pool = found->second;
        if (pool.IsAttached() == wantsAttached) return &pool;
    }
    ReportMissingOnce(name, wantsAttached);
    return nullptr;
}

// Logs that there is no effect with this name, or none of the kind that the caller wants. Each name is only
// logged once, because the same effect can be wanted many times in a match.
void EffectManager::Pools::ReportMissingOnce(EffectName name, bool wantsAttached) {
    // Until the effect table is loaded, every effect is missing, which is no error.
    const bool isSetUp = !byName.empty(), isReported = reportedEffects.contains(name);
    if (!isSetUp || isReported) return;
    reportedEffects.insert(name);
    QivLog::LogWarning("no effect " + std::to_string(static_cast<int>(name)) +
                       (wantsAttached ? " to attach" : ""));
}

// Takes an unused object out of the pool. If all objects are playing, the oldest effect ends and its object
// is reused. Returns an effect without an object if the pool has none.
Effect EffectManager::Pools::TakeUnusedOrOldest(Pool& pool) {
    while (!pool.unused.empty() && !pool.unused.front().object) pool.unused.pop_front();
    if (pool.unused.empty() && !pool.playing.empty()) {
        const Effect oldest = pool.playing.front();
        pool.playing.pop_front();
        ReturnToPool(pool, oldest);
    }
    if (pool.unused.empty()) return {};
    const Effect effect = pool.unused.front();
    pool.unused.pop_front();
    return effect;
}

// Plays an effect of this pool, in place of the oldest one if all objects are in use. `pose` is relative to
// the parent; without a parent it is global. With a negative duration, the effect plays until Despawn() is
// called. Returns the effect's id, or kNoEffect if the pool has no objects.
int EffectManager::Pools::PlayFromPool(Pool& pool, const Ref<SceneObject>& parent, const Pose& pose,
                                       float duration) {
    Effect effect = TakeUnusedOrOldest(pool);
    if (!effect.object) return kNoEffect;
    effect.id = ++lastEffectID;
    effect.endTime = EndTimeAfter(duration);
    effect.object->SetParent(parent);
    effect.object->SetLocalPose(pose);
    effect.object->SetActive(true);
    PlayFromStart(*effect.object, pool.name, duration);
    pool.playing.push_back(effect);
    return effect.id;
}

// Plays an effect at a position. At the low effect level, the effect ends after a third of `duration`.
int EffectManager::Spawn(EffectName effectName, const glm::vec3& pos, const glm::quat& rot, float duration,
                         const glm::vec3& scale) {
    const eEffectLevel level = GameOption::EffectLevelOf(effectName);
    if (level == eEffectLevel::Off) return kNoEffect;
    if (level == eEffectLevel::Low && duration > 0) duration /= 3;
    Pool* const pool = _pools->FindPool(effectName, /*wantsAttached=*/false);
    return pool ? _pools->PlayFromPool(*pool, nullptr, {pos, rot, scale}, duration) : kNoEffect;
}

// Plays an effect that moves with the parent, or with the part of the parent that the effect table names.
int EffectManager::Spawn(EffectName effectName, const Ref<SceneObject>& parent, float duration,
                         const glm::vec3& scale) {
    if (!parent || GameOption::EffectLevelOf(effectName) == eEffectLevel::Off) return kNoEffect;
    Pool* const pool = _pools->FindPool(effectName, /*wantsAttached=*/true);
    if (!pool) return kNoEffect;
    const std::string& partName = pool->attachTarget;
    const Ref<SceneObject> part = parent->name == partName ? parent : parent->FindDescendant(partName);
    if (!part) return kNoEffect;
    return _pools->PlayFromPool(*pool, part, {{0, 0, 0}, {1, 0, 0, 0}, scale}, duration);
}

// Ends an effect: at once with `isImmediate`, otherwise the next Update() lets the effect fade out.
void EffectManager::Despawn(int effectId, bool isImmediate) {
    for (auto& [name, pool] : _pools->byName) {
        const auto found = std::ranges::find(pool.playing, effectId, &Effect::id);
        if (found == pool.playing.end()) continue;
        found->endTime = 0;  // a time in the past
        if (!isImmediate) return;
        const Effect effect = *found;
        pool.playing.erase(found);
        return _pools->ReturnToPool(pool, effect);
    }
}

// Looks for effects that have ended, and gives their objects back to the pools.
void EffectManager::Update() {
    for (auto& [name, pool] : _pools->byName)
        for (std::size_t i = 0; i < pool.playing.size();) {
            if (UpdateEffect(pool.playing[i])) {
                ++i;
                continue;
            }
            const Effect ended = pool.playing[i];
            pool.playing.erase(pool.playing.begin() + static_cast<std::ptrdiff_t>(i));
            _pools->ReturnToPool(pool, ended);
        }
}
