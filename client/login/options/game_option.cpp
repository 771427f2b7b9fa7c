#include "client/login/options/game_option.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/data_util.h"
#include "client/hud/nhud_first_steps.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/player/input/qiv_input_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/qiv_world.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/assets/settings.h"
#include "engine/core/maths.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"

using engine::Format;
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
    Settings::Instance().Set(key, value ? 1 : 0);
    Settings::Instance().Save();
}

constexpr const char *kMusic = "musicVolume", *kEffects = "effectVolume";
constexpr std::uint8_t kNothingSaved = 255;

float Part(int percent) { return static_cast<float>(percent) / 100; }

std::string SensitivityKey() { return "Turning " + MyInfo::Instance().UKey; }

// Thumbs and the mouse have their own speeds, and the server has those of the hand that saved last. What this
// machine remembers holds for both. Until it does, the server's hold for each hand that has played here, or
// for both if none has. What thumbs begin with is never the mouse's. What the mouse begins with may be that
// of thumbs that have played: older accounts have it for both.
void LoadSensitivity(GameOption::ServerOptions& options, const GameOption::Sensitivity& saved) {
    const std::vector<int> known = DataUtil::SplitValueBy(Settings::Instance().GetString(SensitivityKey()));
    if (known.size() == 4) {
        options.touchSensitivity = {Part(known[0]), Part(known[1])};
        options.mouseSensitivity = {Part(known[2]), Part(known[3])};
        return;
    }
    const GameOption::ServerOptions usual;
    const bool thumbs = NHUDFirstSteps::HasPlayed(true), mouse = NHUDFirstSteps::HasPlayed(false);
    if (thumbs || (!mouse && saved != usual.mouseSensitivity)) options.touchSensitivity = saved;
    if ((mouse || !thumbs) && saved != usual.touchSensitivity) options.mouseSensitivity = saved;
}

void Remember(const GameOption::ServerOptions& options) {
    const auto percent = [](float part) { return GameOption::ToPercent(part); };
    const GameOption::Sensitivity &thumb = options.touchSensitivity, &mouse = options.mouseSensitivity;
    auto& settings = Settings::Instance();
    settings.Set(kMusic, percent(options.BgmSound));
    settings.Set(kEffects, percent(options.EffectSound));
    if (!MyInfo::Instance().UKey.empty())
        settings.Set(SensitivityKey(), Format("{0},{1},{2},{3}", percent(thumb.normal), percent(thumb.scoped),
                                              percent(mouse.normal), percent(mouse.scoped)));
    settings.Save();
}

// None outside a match.
engine::Ref<QivWorld> RunningWorld() {
    const auto client = Define::QivClient();
    return client && client->IsStart ? QivWorld::instance() : nullptr;
}

}  // namespace

int GameOption::ToPercent(float part) { return static_cast<int>(engine::RoundHalfToEven(part * 100)); }
GameOption::Values& GameOption::Current() { return engine::ProcessState::Of<Values>(); }

void GameOption::Init() {
    InitDefaultOption();
    Current().BgmSound = Part(Settings::Instance().GetInt(kMusic, 100));
    Current().EffectSound = Part(Settings::Instance().GetInt(kEffects, 100));
    Apply();
}

void GameOption::InitDefaultOption() {
    Current() = {};
    SetGraphicQuality(Current().GraphicQuality);
    IsFireButtonFix();
}

// ---- pictures and sounds ----

void GameOption::SetGraphicQuality(eGraphicQuality quality) {
    Current().GraphicQuality = quality;
    SetQualityLevel(quality == eGraphicQuality::High ? 2 : quality == eGraphicQuality::Low ? 0 : 1);
}

void GameOption::SetQualityLevel(int idx) {
    if (idx < 0 || idx >= static_cast<int>(std::size(kLevels))) return;
    if (std::exchange(Current().QualityLevel, idx) != idx)
        Current().PostProcessing = kLevels[idx].postProcessing;
    Apply();
}

void GameOption::Apply() {
    const Values& now = Current();
    const Level& level = kLevels[now.QualityLevel];
    engine::Screen::Instance().samples = level.samples;
    engine::Quality::Instance() = {.pixels = level.pixels,
                                   .shadowMapSize = level.shadows,
                                   .softEdges = level.soft,
                                   .lodDistanceScale = level.detail,
                                   .particleDensity = level.effects,
                                   .maxLamps = level.lamps,
                                   .ambientOcclusion = now.PostProcessing,
                                   .colourGrading = now.PostProcessing,
                                   .rim = now.PostProcessing,
                                   .flashes = level.flashes};
    Define::SoundMgr().UpdateSoundObj();
    const auto world = RunningWorld();
    if (!world) return;
    world->ActiveWorldLights(now.WordlLight);
    world->ActiveCharacterLight(now.ModelLight);
    world->ActiveWorldEffect(now.EffectLevel == eEffectLevel::High);
}

void GameOption::ActiveSound(bool active) {
    Current().PlaySound = active;
    Apply();
}

void GameOption::ActiveWorldLight(bool active) {
    Current().WordlLight = active;
    Apply();
}

void GameOption::ActiveCharLight(bool active) {
    Current().ModelLight = active;
    Apply();
}

void GameOption::PostProcessingEnable(bool isPostEnabled) {
    Current().PostProcessing = isPostEnabled;
    Apply();
}

void GameOption::ChangeEffectLevel(eEffectLevel level) {
    Current().EffectLevel = level;
    Apply();
}

eEffectLevel GameOption::EffectLevelOf(eEventName effect) {
    using enum eEventName;
    const Values& now = Current();
    if (effect == PVMuzzle_Target || effect == GVMuzzle_Target) return now.GunPointFlash;
    if (effect == BulletTracer) return now.BulletTraceEffect;
    const bool isMark = (effect >= DirtMark1 && effect <= MeleeMark1) || effect == Zombie_BloodMark1 ||
                        effect == Zombie_BloodMark2;
    return isMark ? now.BulletHits : eEffectLevel::High;
}

// ---- what the server keeps ----

void GameOption::UpdateOptionData(const OptionData& data) {
    ServerOptions& now = Current();
    now = {};
    if (data.BM != kNothingSaved) {
        now.GraphicQuality = static_cast<eGraphicQuality>(data.GQ);
        now.BulletHits = static_cast<eEffectLevel>(data.BM);
        now.GunPointFlash = static_cast<eEffectLevel>(data.FE);
        now.BulletTraceEffect = static_cast<eEffectLevel>(data.BT);
        now.BgmSound = Part(data.GBGM);
        now.EffectSound = Part(data.GS);
        LoadSensitivity(now, {Part(data.BMS), Part(data.AMS)});
    }
    SetGraphicQuality(now.GraphicQuality);
    Remember(now);
}

OptionData GameOption::ToOptionData() {
    const auto level = [](auto chosen) { return static_cast<std::uint8_t>(chosen); };
    const auto percent = [](float part) { return static_cast<std::uint8_t>(ToPercent(part)); };
    const Values& now = Current();
    OptionData data;
    data.GQ = level(now.GraphicQuality);
    data.BM = level(now.BulletHits);
    data.FE = level(now.GunPointFlash);
    data.BT = level(now.BulletTraceEffect);
    data.GBGM = percent(now.BgmSound);
    data.GS = percent(now.EffectSound);
    data.BMS = percent(QivInputManager::MouseSensitivity());
    data.AMS = percent(QivInputManager::ZoomMouseSensitivity());
    return data;
}

void GameOption::Save() {
    QivServerCommon::BaseProtocol::UPDATE_GAME_OPTION update;
    update.OD = ToOptionData();
    QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
    Remember(Current());
}

// ---- what this machine keeps ----

bool GameOption::IsFireButtonFix() {
    if (!Settings::Instance().Has(AIM_BUTTON_FIX_KEY)) Store(AIM_BUTTON_FIX_KEY, true);
    return Settings::Instance().GetInt(AIM_BUTTON_FIX_KEY) == 1;
}

void GameOption::SetIsFireButtonFix(bool fix) { Store(AIM_BUTTON_FIX_KEY, fix); }
bool GameOption::AimAutoFire() {
    if (!Settings::Instance().Has(AIM_AUTO_FIRE)) Store(AIM_AUTO_FIRE, true);
    return false;
}
void GameOption::SetAimAutoFire(bool autoFire) { Store(AIM_AUTO_FIRE, autoFire); }
