#include "client/login/options/game_option.h"

#include "client/core/define.h"
#include "client/core/qiv_client.h"
#include "client/data/tables/data_util.h"
#include "client/hud/nhud_first_steps.h"
#include "client/login/my_info.h"
#include "client/net/manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/qiv_world.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/assets/settings.h"
#include "engine/core/global_objects.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/input/controls.h"
#include "engine/render/quality.h"
#include "engine/render/screen.h"

using engine::Format;
using engine::Settings;
using QivServerCommon::BaseProtocol::OptionData;

namespace {

// Settings that this device stores.
constexpr const char* AIM_BUTTON_FIX_KEY = "aimButtonFixKey";
constexpr const char* AIM_AUTO_FIRE = "aimAutoFire";
constexpr const char* kMusicVolumeKey = "musicVolume";    // percent
constexpr const char* kEffectVolumeKey = "effectVolume";  // percent

// What a quality level does to the graphics.
struct QualityPreset {
    int antiAliasingSamples;  // 0: none, 2: smooths the finished frame, 4: multisampling
    int maxWorldPixels;       // resolution limit of the 3D world; widgets are always drawn in full resolution
    int shadowMapSize;        // width and height in pixels
    bool softShadowsAndSmoke;  // blurs shadows, and lets smoke fade out in front of walls
    float lodDistanceScale;    // scales the distance up to which fine details are drawn
    float particleDensity;     // fraction of the particles that effects spawn
    int maxPointLights;        // point lights that light moving objects
    bool muzzleAndExplosionLights;
    bool hasPostProcessing;  // the default until the player changes the option
};
constexpr QualityPreset kQualityPresets[] = {
    // by quality level, the lowest first
    {.antiAliasingSamples = 0,
     .maxWorldPixels = 1'000'000,
     .shadowMapSize = 2048,
     .softShadowsAndSmoke = false,
     .lodDistanceScale = 0.6f,
     .particleDensity = 0.5f,
     .maxPointLights = 2,
     .muzzleAndExplosionLights = false,
     .hasPostProcessing = false},
    {.antiAliasingSamples = 2,
     .maxWorldPixels = 100'000'000,
     .shadowMapSize = 2048,
     .softShadowsAndSmoke = true,
     .lodDistanceScale = 1,
     .particleDensity = 1,
     .maxPointLights = 6,
     .muzzleAndExplosionLights = true,
     .hasPostProcessing = true},
    {.antiAliasingSamples = 4,
     .maxWorldPixels = 100'000'000,
     .shadowMapSize = 3072,
     .softShadowsAndSmoke = true,
     .lodDistanceScale = 2,
     .particleDensity = 1,
     .maxPointLights = 12,
     .muzzleAndExplosionLights = true,
     .hasPostProcessing = true},
};

// Returns which entry of kQualityPresets belongs to this quality. 0 is the lowest.
int QualityLevelOf(eGraphicQuality quality) {
    switch (quality) {
        case eGraphicQuality::High:
            return 2;
        case eGraphicQuality::Low:
            return 0;
        default:
            return 1;
    }
}

void SaveSwitch(const char* key, bool isOn) {
    Settings::Instance().Set(key, isOn ? 1 : 0);
    Settings::Instance().Save();
}

float FromPercent(int percent) { return static_cast<float>(percent) / 100; }

// ---- sensitivity ----
//
// Touch and the mouse have a sensitivity of their own, but the server stores only one: that of the input
// which the player used when the options were saved. This device therefore stores both for each account.

// Name of the setting that stores how fast touch and mouse turn the view, for the account that is logged in.
std::string SensitivityKey() {
    const std::string& accountKey = MyInfo::Instance().UKey;
    return "Turning " + accountKey;  // this name has to stay, because devices have stored it
}

// The sensitivities as this device stores them: four percentages, which LoadStoredSensitivity() reads in the
// same order.
std::string SensitivityText(const GameOption::ServerOptions& options) {
    const GameOption::Sensitivity &touch = options.touchSensitivity, &mouse = options.mouseSensitivity;
    return Format("{0},{1},{2},{3}", GameOption::ToPercent(touch.normal), GameOption::ToPercent(touch.scoped),
                  GameOption::ToPercent(mouse.normal), GameOption::ToPercent(mouse.scoped));
}

// Reads the sensitivities for touch and for the mouse from this device's settings. Returns false if none are
// stored for this account.
bool LoadStoredSensitivity(GameOption::ServerOptions& options) {
    constexpr std::size_t kStoredNumbers = 4;  // touch, touch with a scope, mouse, mouse with a scope
    const std::string storedText = Settings::Instance().GetString(SensitivityKey());
    const std::vector<int> percentages = DataUtil::SplitValueBy(storedText);
    if (percentages.size() != kStoredNumbers) return false;
    options.touchSensitivity = {.normal = FromPercent(percentages[0]), .scoped = FromPercent(percentages[1])};
    options.mouseSensitivity = {.normal = FromPercent(percentages[2]), .scoped = FromPercent(percentages[3])};
    return true;
}

// Uses the sensitivity that the server has saved. The server doesn't know whether it belongs to touch or to
// the mouse, so this function guesses it from the inputs that the player has used on this device.
void ApplyServerSensitivity(GameOption::ServerOptions& options, const GameOption::Sensitivity& saved) {
    const GameOption::ServerOptions defaults;
    const bool isMouseDefault = saved == defaults.mouseSensitivity;
    const bool isTouchDefault = saved == defaults.touchSensitivity;
    const bool hasUsedTouch = NHUDFirstSteps::HasPlayedWithTouch();
    const bool hasUsedMouse = NHUDFirstSteps::HasPlayedWithMouse();
    const bool isNewDevice = !hasUsedTouch && !hasUsedMouse;
    if (isNewDevice) {
        if (!isMouseDefault) options.touchSensitivity = saved;
        if (!isTouchDefault) options.mouseSensitivity = saved;
        return;
    }
    // Even the mouse's default can come from touch, because it was once the default for touch.
    if (hasUsedTouch) options.touchSensitivity = saved;
    if (hasUsedMouse && !isTouchDefault) options.mouseSensitivity = saved;
}

// ---- saving and applying ----

// Stores the volumes and the account's sensitivities for touch and mouse on this device. The volumes are
// needed again before the next login.
void SaveOnDevice(const GameOption::ServerOptions& options) {
    auto& settings = Settings::Instance();
    settings.Set(kMusicVolumeKey, GameOption::ToPercent(options.BgmSound));
    settings.Set(kEffectVolumeKey, GameOption::ToPercent(options.EffectSound));
    const bool isLoggedIn = !MyInfo::Instance().UKey.empty();
    if (isLoggedIn) settings.Set(SensitivityKey(), SensitivityText(options));
    settings.Save();
}

// Passes the quality level and the option for post-processing on to the renderer. That option switches
// several effects together.
void ApplyToGraphics(const GameOption::Values& options) {
    const QualityPreset& preset = kQualityPresets[options.QualityLevel];
    engine::Screen::Instance().samples = preset.antiAliasingSamples;
    engine::Quality::Instance() = {.maxWorldPixels = preset.maxWorldPixels,
                                   .shadowMapSize = preset.shadowMapSize,
                                   .softShadowsAndSmoke = preset.softShadowsAndSmoke,
                                   .lodDistanceScale = preset.lodDistanceScale,
                                   .particleDensity = preset.particleDensity,
                                   .maxPointLights = preset.maxPointLights,
                                   .ambientOcclusion = options.PostProcessing,
                                   .colourGrading = options.PostProcessing,
                                   .rimLight = options.PostProcessing,
                                   .muzzleAndExplosionLights = preset.muzzleAndExplosionLights};
}

// Switches the lights and effects of the map, if a match is running.
void ApplyToMatch(const GameOption::Values& options) {
    const auto client = Define::QivClient();
    if (!client || !client->IsStart) return;
    const auto world = QivWorld::instance();
    if (!world) return;
    world->ActiveWorldLights(options.WordlLight);
    world->ActiveCharacterLight(options.ModelLight);
    world->ActiveWorldEffect(options.EffectLevel == eEffectLevel::High);
}

// Whether an effect is a mark that a bullet, a blade or blood leaves on a surface.
bool IsHitMark(eEventName effect) {
    using enum eEventName;
    return (effect >= DirtMark1 && effect <= MeleeMark1) || effect == Zombie_BloodMark1 ||
           effect == Zombie_BloodMark2;
}

}  // namespace

int GameOption::ToPercent(float fraction) {
    return static_cast<int>(engine::RoundHalfToEven(fraction * 100));
}

GameOption::Values& GameOption::Current() { return engine::GlobalObjects::Get<Values>(); }

// Sets the options for the screens before the lobby: the defaults, and the volumes that were used last.
void GameOption::Init() {
    InitDefaultOption();
    Current().BgmSound = FromPercent(Settings::Instance().GetInt(kMusicVolumeKey, 100));
    Current().EffectSound = FromPercent(Settings::Instance().GetInt(kEffectVolumeKey, 100));
    Apply();
}

void GameOption::InitDefaultOption() {
    Current() = {};
    SetGraphicQuality(Current().GraphicQuality);
    IsFireButtonFix();  // stores the default if nothing is stored yet
}

// ---- graphics and sound ----

void GameOption::SetGraphicQuality(eGraphicQuality quality) {
    Current().GraphicQuality = quality;
    SetQualityLevel(QualityLevelOf(quality));
}

// Changes the level of detail. A new level also resets the option for post-processing to the level's default.
void GameOption::SetQualityLevel(int idx) {
    const int levelCount = static_cast<int>(std::size(kQualityPresets));
    if (idx < 0 || idx >= levelCount) return;
    Values& options = Current();
    if (options.QualityLevel != idx) {
        options.QualityLevel = idx;
        options.PostProcessing = kQualityPresets[idx].hasPostProcessing;
    }
    Apply();
}

// Passes the current options on to graphics, sound and the running match.
void GameOption::Apply() {
    const Values& options = Current();
    ApplyToGraphics(options);
    Define::SoundMgr().UpdateSoundObj();
    ApplyToMatch(options);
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

// Returns how much of an effect the player wants to see. PV stands for the first-person view, and GV for
// the figures of other players. Effects without an option are always shown.
eEffectLevel GameOption::EffectLevelOf(eEventName effect) {
    using enum eEventName;
    const Values& options = Current();
    if (effect == PVMuzzle_Target || effect == GVMuzzle_Target) return options.GunPointFlash;
    if (effect == BulletTracer) return options.BulletTraceEffect;
    if (IsHitMark(effect)) return options.BulletHits;
    return eEffectLevel::High;
}

// ---- options that the server stores ----

namespace {

// The sensitivity that the server has saved, for the normal view and for the view through a scope.
GameOption::Sensitivity SensitivityFrom(const OptionData& data) {
    return {.normal = FromPercent(data.Sensitivity()), .scoped = FromPercent(data.SensitivityWhileAiming())};
}

// Reads the options from the server's data.
void UnpackOptions(const OptionData& data, GameOption::ServerOptions& options) {
    options.GraphicQuality = static_cast<eGraphicQuality>(data.GraphicsQuality());
    options.BulletHits = static_cast<eEffectLevel>(data.BulletMarks());
    options.GunPointFlash = static_cast<eEffectLevel>(data.MuzzleFlash());
    options.BulletTraceEffect = static_cast<eEffectLevel>(data.BulletTrails());
    options.BgmSound = FromPercent(data.MusicVolume());
    options.EffectSound = FromPercent(data.SoundVolume());
    // The sensitivities stored on this device come first, because the server knows only one of them.
    const bool isStoredOnDevice = LoadStoredSensitivity(options);
    if (!isStoredOnDevice) ApplyServerSensitivity(options, SensitivityFrom(data));
}

}  // namespace

// Applies the options that the server has stored for the player, or the defaults if it has stored none.
void GameOption::UpdateOptionData(const OptionData& data) {
    ServerOptions& options = Current();
    options = {};
    if (data.IsSaved()) UnpackOptions(data, options);
    SetGraphicQuality(options.GraphicQuality);
    SaveOnDevice(options);
}

// Packs the options for the server, which stores only the sensitivity of the input in use: touch or mouse.
OptionData GameOption::ToOptionData() {
    const auto toByte = [](auto level) { return static_cast<std::uint8_t>(level); };
    const auto toPercentByte = [](float fraction) { return static_cast<std::uint8_t>(ToPercent(fraction)); };
    Values& options = Current();
    const Sensitivity& sensitivity = options.SensitivityOf(engine::Controls::Instance().usesTouch);
    OptionData data;
    data.SetGraphicsQuality(toByte(options.GraphicQuality));
    data.SetEffectLevels(toByte(options.BulletHits), toByte(options.GunPointFlash),
                         toByte(options.BulletTraceEffect));
    data.SetVolumes(toPercentByte(options.BgmSound), toPercentByte(options.EffectSound));
    data.SetSensitivity(toPercentByte(sensitivity.normal), toPercentByte(sensitivity.scoped));
    return data;
}

// Sends the options to the server, and stores volumes and sensitivities on this device.
void GameOption::Save() {
    QivServerCommon::BaseProtocol::UPDATE_GAME_OPTION update;
    update.SetOptions(ToOptionData());
    QivSignalR::Manager::Notify(QivSignalR::eHubType::lobby, update);
    SaveOnDevice(Current());
}

// ---- options that only this device stores ----

// Whether the fire button stays in its place, instead of following the finger. It does by default.
bool GameOption::IsFireButtonFix() {
    if (!Settings::Instance().Has(AIM_BUTTON_FIX_KEY)) SaveSwitch(AIM_BUTTON_FIX_KEY, true);
    return Settings::Instance().GetInt(AIM_BUTTON_FIX_KEY) == 1;
}

void GameOption::SetIsFireButtonFix(bool fix) { SaveSwitch(AIM_BUTTON_FIX_KEY, fix); }

// Always returns false, because matches don't support automatic firing. The option itself is still stored.
bool GameOption::AimAutoFire() {
    if (!Settings::Instance().Has(AIM_AUTO_FIRE)) SaveSwitch(AIM_AUTO_FIRE, true);
    return false;
}

void GameOption::SetAimAutoFire(bool autoFire) { SaveSwitch(AIM_AUTO_FIRE, autoFire); }
