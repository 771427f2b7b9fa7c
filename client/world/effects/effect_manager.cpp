#include "client/world/effects/effect_manager.h"

#include <array>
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
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/render/decal_renderer.h"
#include "engine/render/light.h"
#include "engine/render/particles.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

constexpr const char* kBundle = "etc/effect/base_effects";

struct EffectData {
    std::string json;
};

// One copy: in its pool, playing, or fading out.
struct Effect {
    Ref<SceneObject> object;
    int index = 0;    // of its present use
    double end = -1;  // when it stops by itself; below 0 it doesn't
    bool fades = false;
};

struct Kind {
    std::string attachTarget;       // empty: it stands at a place
    std::deque<Effect> idle, used;  // the one used longest is the first
};

bool Plays(const Ref<SceneObject>& object) {
    for (const auto& particles : object->FindAllInDescendants<Particles>())
        if (particles->IsPlaying()) return true;
    return false;
}

void Stop(const Ref<SceneObject>& object, Particles::StopMode ending) {
    for (const auto& particles : object->FindAllInDescendants<Particles>()) particles->Stop(ending);
}

}  // namespace

struct EffectManager::Pools {
    std::map<eEventName, Kind> kinds;
    Ref<SceneObject> waiting;  // what waits hangs below it
    int spawns = 0;
    std::set<eEventName> complaints;

    void Read();
    void GiveBack(Kind& kind, Effect effect);
    int Start(eEventName name, bool attached, const Ref<SceneObject>& parent, const Pose& pose,
              float duration);
};

EffectManager::EffectManager() : _pools(std::make_unique<Pools>()) {}
EffectManager::~EffectManager() = default;

void EffectManager::SetEffectData(const std::string& json) { ProcessState::Of<EffectData>().json = json; }

// ---- before and after a match ----

void EffectManager::SetUp() {
    if (!_pools->kinds.empty()) return;
    Define::QivDataLoader()->LoadResourceBundle(kBundle, {this, [this] { _pools->Read(); }}, 256);
}

void EffectManager::Pools::Read() {
    if (!kinds.empty()) return;
    waiting = Create("effectParent");
    KeepAcrossScenes(waiting);
    QivData::Records<QivData::EffectDataTable::Info> table;
    try {
        table.Read(ProcessState::Of<EffectData>().json);
    } catch (const JsonError&) {
        return QivLog::LogError(" EffectFactory Failed on parse json");
    }
    for (const auto& row : table.Infos.Info) {
        const bool attached = row.effectType == "TargetEffect";
        if (!attached && row.effectType != "NonTargetEffect") continue;
        const auto name = EnumOf<eEventName>(row.eventName);
        if (!name) {
            QivLog::LogError("eventName Parse Error : " + row.eventName);
            continue;
        }
        const auto asset = Define::QivDataLoader()->GetAsset<Template>(ToLower(row.prefabPath));
        if (!asset || (attached && row.attachTarget.empty())) {
            QivLog::LogError("Load VFX Fail prefabPath : " + row.prefabPath);
            continue;
        }
        Kind& kind = kinds[*name];
        kind.attachTarget = attached ? row.attachTarget : "";
        for (int copy = 0; copy < row.poolCount; ++copy) {
            const auto object = asset->Copy(waiting);
            object->SetActive(false);
            kind.idle.push_back({object});
        }
    }
}

void EffectManager::OnExitWorld() {
    for (auto& [name, kind] : _pools->kinds)
        while (!kind.used.empty()) {
            const Effect effect = kind.used.front();
            kind.used.pop_front();
            _pools->GiveBack(kind, effect);
        }
    _pools->spawns = 0;
}

void EffectManager::ReleasePool() {
    if (_pools->waiting) {
        OnExitWorld();
        Destroy(_pools->waiting);
    }
    *_pools = {};
}

// What went with a thing it was attached to is not made anew: the pool has one less.
void EffectManager::Pools::GiveBack(Kind& kind, Effect effect) {
    if (!effect.object) return;
    Stop(effect.object, Particles::StopMode::StopAndClear);
    effect.object->SetActive(false);
    effect.object->SetParent(waiting);
    kind.idle.push_back({effect.object});
}

// ---- playing ----

int EffectManager::Pools::Start(eEventName name, bool attached, const Ref<SceneObject>& parent,
                                const Pose& pose, float duration) {
    const auto found = kinds.find(name);
    if (found == kinds.end() || found->second.attachTarget.empty() == attached) {
        if (!kinds.empty() && complaints.insert(name).second)  // once each
            QivLog::LogWarning("no effect " + std::to_string(static_cast<int>(name)) +
                               (attached ? " to attach" : ""));
        return -1;
    }
    Kind& kind = found->second;
    const auto target = !attached                           ? nullptr
                        : parent->name == kind.attachTarget ? parent
                                                            : parent->Find(kind.attachTarget);
    if (attached && !target) return -1;
    while (!kind.idle.empty() && !kind.idle.front().object) kind.idle.pop_front();
    if (kind.idle.empty() && !kind.used.empty()) {  // the oldest one makes way
        const Effect oldest = kind.used.front();
        kind.used.pop_front();
        GiveBack(kind, oldest);
    }
    if (kind.idle.empty()) return -1;
    Effect effect = kind.idle.front();
    kind.idle.pop_front();
    effect.index = ++spawns;
    effect.end = duration < 0 ? -1 : World::current->clock.realTime + duration;
    SceneObject& object = *effect.object;
    object.SetParent(target);
    object.SetLocal(pose);
    object.SetActive(true);
    for (const auto& particles : object.FindAllInDescendants<Particles>()) {
        particles->loops = particles->loops || duration < 0;
        particles->Clear();
        particles->Play();
    }
    for (const auto& light : object.FindAllInDescendants<Light>())
        light->SetEnabled(GameOption::EffectLevelOf(name) == eEffectLevel::High);
    for (const auto& stain : object.FindAllInDescendants<DecalRenderer>())
        if (duration > 0) stain->life = duration;
    kind.used.push_back(effect);
    return effect.index;
}

int EffectManager::Spawn(eEventName eventName, const glm::vec3& pos, const glm::quat& rot, float duration,
                         const glm::vec3& scale) {
    const eEffectLevel level = GameOption::EffectLevelOf(eventName);
    if (level == eEffectLevel::Off) return -1;
    if (level == eEffectLevel::Low && duration > 0) duration /= 3;
    return _pools->Start(eventName, false, nullptr, {pos, rot, scale}, duration);
}
int EffectManager::Spawn(eEventName eventName, const Ref<SceneObject>& parent, float duration,
                         const glm::vec3& scale) {
    if (GameOption::EffectLevelOf(eventName) == eEffectLevel::Off) return -1;
    return parent ? _pools->Start(eventName, true, parent, {{0, 0, 0}, {1, 0, 0, 0}, scale}, duration) : -1;
}

void EffectManager::Despawn(int spawnIndex, bool isImmediate) {
    for (auto& [name, kind] : _pools->kinds)
        for (auto effect = kind.used.begin(); effect != kind.used.end(); ++effect) {
            if (effect->index != spawnIndex) continue;
            effect->end = 0;
            if (!isImmediate) return;
            const Effect ended = *effect;
            kind.used.erase(effect);
            return _pools->GiveBack(kind, ended);
        }
}

void EffectManager::Update() {
    const double now = World::current->clock.realTime;
    for (auto& [name, kind] : _pools->kinds)
        for (std::size_t i = 0; i < kind.used.size();) {
            Effect& effect = kind.used[i];
            const bool hidden = effect.object && !effect.object->IsActive();
            if (effect.object && !hidden && !effect.fades && effect.end >= 0 && effect.end < now) {
                effect.fades = true;
                Stop(effect.object, Particles::StopMode::StopEmitting);
            }
            if (effect.object && !hidden && !(effect.fades && !Plays(effect.object))) {
                ++i;
                continue;
            }
            const Effect ended = effect;
            kind.used.erase(kind.used.begin() + static_cast<std::ptrdiff_t>(i));
            _pools->GiveBack(kind, ended);
        }
}
