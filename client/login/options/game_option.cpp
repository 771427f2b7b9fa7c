#include "client/login/options/game_option.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/net/manager.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/qiv_world.h"
#include "engine/assets/settings.h"
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
#include "engine/input/controls.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"

using engine::Settings;
using QivServerCommon::BaseProtocol::OptionData;

namespace {

constexpr const char* AIM_BUTTON_FIX_KEY = "aimButtonFixKey";
constexpr const char* AIM_AUTO_FIRE = "aimAutoFire";

// What each level of quality has, the lowest first.
struct Level {
    int samples;          // smooth edges; 2 are made afterwards, from the finished picture
    int pixels;           // that the world has at most; what lies over it is always sharp
    int shadows;          // pixels each way
    bool soft;            // shadows
    float detail;         // how far away fine edges are drawn
    float effects;        // the part of all sparks and bits that fly
    int lamps;            // that light what moves
    bool flashes;         // shots and explosions light what is around them
    bool postProcessing;  // until the player chooses otherwise
};
constexpr Level kLevels[] = {{0, 1'000'000, 2048, false, 0.6f, 0.5f, 2, false, false},
                             {2, 100'000'000, 2048, true, 1, 1, 6, true, true},
                             {4, 100'000'000, 3072, true, 2, 1, 12, true, true}};

void Store(const char* key, bool value) {
    Settings::Now().Set(key, value ? 1 : 0);
    Settings::Now().Save();
}

// None outside a match.
engine::Ref<QivWorld> RunningWorld() {
    const auto client = Define::QivClient();
    return client && client->IsStart ? QivWorld::instance() : nullptr;
}

}  // namespace

GameOption::Values& GameOption::Now() { return engine::ProcessState::Of<Values>(); }

void GameOption::InitDefaultOption() {
    Values& now = Now();
    now.GunPointFlash = now.BulletTraceEffect = now.BulletHits = eEffectLevel::High;
    now.BgmSound = now.EffectSound = 1;
    // With less than a quarter a thumb turns to the sides as fast as up and down.
    const float sensitivity = engine::Controls::Now().byFinger ? 0.2f : 0.5f;
    QivInputManager::SetMouseSensitivity(sensitivity);
    QivInputManager::ZoomMouseSensitivity() = sensitivity;
    SetGraphicQuality(eGraphicQuality::Medium);
    IsFireButtonFix();
}

// ---- pictures ----

void GameOption::SetGraphicQuality(eGraphicQuality quality) {
    Now().GraphicQuality = quality;
    SetQualityLevel(quality == eGraphicQuality::High ? 2 : quality == eGraphicQuality::Low ? 0 : 1);
}

void GameOption::SetQualityLevel(int idx) {
    if (idx < 0 || idx >= static_cast<int>(std::size(kLevels))) return;
    if (std::exchange(Now().QualityLevel, idx) != idx) Now().PostProcessing = kLevels[idx].postProcessing;
    Apply();
}

void GameOption::Apply() {
    const Values& now = Now();
    const Level& level = kLevels[now.QualityLevel];
    engine::Screen::Now().samples = level.samples;
    engine::Quality::Now() = {.pixels = level.pixels,
                              .shadows = level.shadows,
                              .soft = level.soft,
                              .detail = level.detail,
                              .effects = level.effects,
                              .lamps = level.lamps,
                              .corners = now.PostProcessing,
                              .tone = now.PostProcessing,
                              .rim = now.PostProcessing,
                              .flashes = level.flashes};
    const auto world = RunningWorld();
    if (!world) return;
    world->ActiveWorldLights(now.WordlLight);
    world->ActiveCharacterLight(now.ModelLight);
    world->ActiveWorldEffect(now.EffectLevel == eEffectLevel::High);
}

void GameOption::ActiveWorldLight(bool active) {
    Now().WordlLight = active;
    Apply();
}

void GameOption::ActiveCharLight(bool active) {
    Now().ModelLight = active;
    Apply();
}

void GameOption::PostProcessingEnable(bool isPostEnabled) {
    Now().PostProcessing = isPostEnabled;
    Apply();
}

void GameOption::ChangeEffectLevel(eEffectLevel level) {
    Now().EffectLevel = level;
    Apply();
}

eEffectLevel GameOption::LevelOf(eEventName effect) {
    using enum eEventName;
    const Values& now = Now();
    if (effect == PVMuzzle_Target || effect == GVMuzzle_Target) return now.GunPointFlash;
    if (effect == BulletTracer) return now.BulletTraceEffect;
    const bool isMark = (effect >= DirtMark1 && effect <= MeleeMark1) || effect == Zombie_BloodMark1 ||
                        effect == Zombie_BloodMark2;
    return isMark ? now.BulletHits : eEffectLevel::High;
}

// ---- what the server keeps ----

void GameOption::UpdateOptionData(const OptionData& data) {
    if (data.BM == 255) return InitDefaultOption();  // nothing was saved yet
    Values& now = Now();
    now.BulletHits = static_cast<eEffectLevel>(data.BM);
    now.GunPointFlash = static_cast<eEffectLevel>(data.FE);
    now.BulletTraceEffect = static_cast<eEffectLevel>(data.BT);
    now.BgmSound = static_cast<float>(data.GBGM) / 100;
    now.EffectSound = static_cast<float>(data.GS) / 100;
    QivInputManager::SetMouseSensitivity(static_cast<float>(data.BMS) / 100);
    QivInputManager::ZoomMouseSensitivity() = static_cast<float>(data.AMS) / 100;
    SetGraphicQuality(static_cast<eGraphicQuality>(data.GQ));
}

OptionData GameOption::ToOptionData() {
    const auto rounded = [](float part) {
        return static_cast<std::uint8_t>(engine::RoundHalfToEven(part * 100));
    };
    const Values& now = Now();
    OptionData data;
    data.GQ = static_cast<std::uint8_t>(now.GraphicQuality);
    data.BM = static_cast<std::uint8_t>(now.BulletHits);
    data.FE = static_cast<std::uint8_t>(now.GunPointFlash);
    data.BT = static_cast<std::uint8_t>(now.BulletTraceEffect);
    data.GBGM = static_cast<std::uint8_t>(now.BgmSound * 100);
    data.GS = static_cast<std::uint8_t>(now.EffectSound * 100);
    data.BMS = rounded(QivInputManager::MouseSensitivity());
    data.AMS = rounded(QivInputManager::ZoomMouseSensitivity());
    return data;
}

void GameOption::Save() {
    QivServerCommon::BaseProtocol::UPDATE_GAME_OPTION update;
    update.OD = ToOptionData();
    QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
}

// ---- what this machine keeps ----

bool GameOption::IsFireButtonFix() {
    if (!Settings::Now().Has(AIM_BUTTON_FIX_KEY)) Store(AIM_BUTTON_FIX_KEY, true);
    return Settings::Now().Whole(AIM_BUTTON_FIX_KEY) == 1;
}

void GameOption::SetIsFireButtonFix(bool fix) { Store(AIM_BUTTON_FIX_KEY, fix); }
bool GameOption::AimAutoFire() {
    if (!Settings::Now().Has(AIM_AUTO_FIRE)) Store(AIM_AUTO_FIRE, true);
    return false;
}
void GameOption::SetAimAutoFire(bool autoFire) { Store(AIM_AUTO_FIRE, autoFire); }
