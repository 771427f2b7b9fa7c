// The player's options: graphics, sound, sensitivity and controls.
//
// The server stores those in ServerOptions, and sends them when the player enters the lobby. This device
// stores the controls, the volumes for the screens before the lobby, and the sensitivities for touch and for
// the mouse, because the server has room for only one of them. The other options last until the client quits.
#pragma once

#include "client/data/tables/movement_constants.h"
#include "client/net/protocol/base_protocol.h"

enum class eGraphicQuality : int { High, Medium, Low };
enum class eEffectLevel : int { High, Low, Off };

enum class eEventName : int;

class GameOption {
public:
    // How fast the view turns, from 0 to 1.
    struct Sensitivity {
        float normal;
        float scoped;  // while aiming through a scope
        bool operator==(const Sensitivity&) const = default;
    };
    // The options that the server stores, with their default values.
    struct ServerOptions {
        eGraphicQuality GraphicQuality = eGraphicQuality::Medium;
        eEffectLevel GunPointFlash = eEffectLevel::High;      // muzzle flashes
        eEffectLevel BulletTraceEffect = eEffectLevel::High;  // trails behind bullets
        eEffectLevel BulletHits = eEffectLevel::High;         // marks where bullets hit
        float BgmSound = 1, EffectSound = 1;                  // volumes of music and other sounds, 0 to 1
        // The sensitivity for touch changes only how fast a finger turns the view to the sides. The speed up
        // and down is fixed. With the default for touch, both speeds are about equal.
        Sensitivity touchSensitivity{0.2f, 0.2f}, mouseSensitivity{0.5f, 0.5f};
    };
    struct Values : ServerOptions {
        bool PlaySound = true;
        eEffectLevel EffectLevel = eEffectLevel::High;  // the effects that belong to a map
        // Switches ambient occlusion, colour grading and rim light together. A new quality level resets this
        // option to the level's default.
        bool PostProcessing = false;
        bool WordlLight = false, ModelLight = false;  // lights of the map, and of the characters
        int ShadowResolution = 0, Anisotropic = 0;    // stored, but without any effect
        // Speed of the arms' animation when the player changes the weapon; 1 is normal.
        float ReloadRateDefault = 1;
        float ReloadRate = 1;  // set by a scene for developers, but without any effect
        // Added to the factor for the player's acceleration and highest speed, which is 1 for a normal run.
        // Not added while he rises in a jump.
        float MoveingRate = QivData::MovementConstants::kAccelerationBonus;
        int QualityLevel = 0;  // 0 is the lowest quality, 2 the highest

        Sensitivity& SensitivityOf(bool finger) { return finger ? touchSensitivity : mouseSensitivity; }
    };
    static Values& Current();
    static int ToPercent(float fraction);

    static void Init();
    static void InitDefaultOption();
    static void SetGraphicQuality(eGraphicQuality quality);
    static void SetQualityLevel(int idx);  // 0 is the lowest quality, 2 the highest
    // Passes the current options on to graphics, sound and the running match. It is called after each change,
    // and when the map of a match is loaded.
    static void Apply();
    static void UpdateOptionData(const QivServerCommon::BaseProtocol::OptionData& data);  // from the server
    static QivServerCommon::BaseProtocol::OptionData ToOptionData();
    static void Save();  // on the server and on this device

    static void ActiveSound(bool active);
    static void ActiveWorldLight(bool active);
    static void ActiveCharLight(bool active);
    static void PostProcessingEnable(bool isPostEnabled);
    static void ChangeEffectLevel(eEffectLevel level);
    // The player's level for a visual effect of shots; High for all other effects.
    static eEffectLevel EffectLevelOf(eEventName effect);
    static void ChangeShdowResolution(int shadow) { Current().ShadowResolution = shadow; }
    static void ChangeAnisotropic(int filter) { Current().Anisotropic = filter; }

    // Whether the fire button stays in its place, instead of following the finger.
    static bool IsFireButtonFix();
    static void SetIsFireButtonFix(bool fix);
    static bool AimAutoFire();  // always false: matches don't support automatic firing
    static void SetAimAutoFire(bool autoFire);
};
