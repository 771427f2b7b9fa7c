// The player's options. Pictures, sounds and turning are kept by the server, the controls by this machine. It
// also knows how loud it was when he played last, until the server says so, and how fast each hand turns: the
// server has room for one.
#pragma once

#include "client/data/tables/movement_constants.h"
#include "client/net/protocol/base_protocol.h"

enum class eGraphicQuality : int { High, Medium, Low };
enum class eEffectLevel : int { High, Low, Off };

enum class eEventName : int;

class GameOption {
public:
    // How fast the view turns, and how fast through a scope, 0 to 1.
    struct Sensitivity {
        float normal, scoped;
        bool operator==(const Sensitivity&) const = default;
    };
    // Each begins as it is until the player chooses otherwise.
    struct ServerOptions {
        eGraphicQuality GraphicQuality = eGraphicQuality::Medium;
        eEffectLevel GunPointFlash = eEffectLevel::High;
        eEffectLevel BulletTraceEffect = eEffectLevel::High;
        eEffectLevel BulletHits = eEffectLevel::High;
        float BgmSound = 1, EffectSound = 1;  // 0 to 1
        // With less than a quarter a thumb turns to the sides as fast as up and down.
        Sensitivity touchSensitivity{0.2f, 0.2f}, mouseSensitivity{0.5f, 0.5f};
    };
    struct Values : ServerOptions {
        bool PlaySound = true;
        eEffectLevel EffectLevel = eEffectLevel::High;
        bool PostProcessing = false;  // dark corners, the tone, bright edges; a new quality brings its own
        bool WordlLight = false, ModelLight = false;
        int ShadowResolution = 0, Anisotropic = 0;  // kept, but nothing draws by them
        float ReloadRateDefault = 1;                // how fast the arms move when a weapon is taken up
        float ReloadRate = 1;
        float MoveingRate =
            QivData::MovementConstants::kAccelerationBonus;  // added to the player's speed on the ground
        int QualityLevel = 0;                                // what is drawn, see SetQualityLevel

        Sensitivity& SensitivityOf(bool finger) { return finger ? touchSensitivity : mouseSensitivity; }
    };
    static Values& Current();
    static int ToPercent(float part);

    static void Init();
    static void InitDefaultOption();
    static void SetGraphicQuality(eGraphicQuality quality);
    static void SetQualityLevel(int idx);  // 0 is lowest
    static void Apply();  // all that is seen and heard: after every change, and when a match has its map
    static void UpdateOptionData(const QivServerCommon::BaseProtocol::OptionData& data);  // from the server
    static QivServerCommon::BaseProtocol::OptionData ToOptionData();
    static void Save();

    static void ActiveSound(bool active);
    static void ActiveWorldLight(bool active);
    static void ActiveCharLight(bool active);
    static void PostProcessingEnable(bool isPostEnabled);
    static void ChangeEffectLevel(eEffectLevel level);
    static eEffectLevel EffectLevelOf(
        eEventName effect);  // of what a shot leaves behind; others are always High
    static void ChangeShdowResolution(int shadow) { Current().ShadowResolution = shadow; }
    static void ChangeAnisotropic(int filter) { Current().Anisotropic = filter; }

    static bool IsFireButtonFix();
    static void SetIsFireButtonFix(bool fix);
    static bool AimAutoFire();  // never: matches don't fire by themselves
    static void SetAimAutoFire(bool autoFire);
};
