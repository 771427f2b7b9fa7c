// Constants of the game, and access to the objects that every part of the client shares.
//
//     if (const auto client = Define::QivClient()) client->QuitGame();
#pragma once

#include "engine/core/ref.h"

class AIBotLocalServer;
class AudioMixerManager;
class EffectManager;
class QivAudioMixer;
class QivClient;
class QivDataLoader;
class QivGVModelFactory;
class QivPVModelFactory;
class SoundMgr;
class TextureManager;
class WorldObjectMgr;

enum class eDataLoaderType : int { Streaming, Predownload };

class Define {
public:
    static constexpr const char* KEY_PRIVACY_POLICY = "PrivacyPolicy";
    static constexpr const char* KEY_TERMS_OF_SERVICE = "TermsOfService";
    static constexpr float RESPAWN_TIME = 6;    // unused
    static constexpr float SUPERMODE_TIME = 3;  // seconds for which a player is invulnerable after a respawn
    static constexpr int PLAYER_MAX = 16;
    // Sizes of a weapon's recoil tables. These constants are unused.
    static constexpr int MAX_DETAILREACTPITCHSHOTTYPE = 8, MAX_DETAILREACTPITCHSTATE = 5;
    static constexpr int MAX_DETAILREACTYAWSHOTTYPE = 8, MAX_DETAILREACTYAWSTATE = 5;
    static constexpr int MAX_SIDEDIRECT = 13, MAX_SIDEDIRECT_DIR = 4;
    static constexpr float DefaultPVFov = 75;  // vertical field of view of the player's own arms, in degrees
    static constexpr float _DEFAULT_FOV = 1.87f;  // horizontal field of view of the game camera, in radians

    static bool& isNewMail();  // whether the player has new mail, which the lobby shows when it opens

    // ---- components of the persistent object "GameMain": null until it exists ----

    static engine::Ref<::QivClient> QivClient();
    static engine::Ref<WorldObjectMgr> QivWorldObjMgr();
    static engine::Ref<AudioMixerManager> AudioMixerMgr();
    static engine::Ref<QivAudioMixer> AudioMixer();
    static engine::Ref<::AIBotLocalServer> AIBotLocalServer();

    // ---- managers that are created at the first call ----

    static ::EffectManager& EffectManager();
    static ::QivGVModelFactory& QivGVModelFactory();
    static ::QivPVModelFactory& QivPVModelFactory();
    static TextureManager& TextureMgr();
    static ::SoundMgr& SoundMgr();

    // ---- the loader of assets ----

    static ::QivDataLoader* QivDataLoader();  // null until the boot scene has created it
    static eDataLoaderType DataLoaderType();
    static void CreateQivDataLoader(eDataLoaderType type);  // deletes the previous loader

    static int rand();  // a random number that is never negative

private:
    struct State;
    static State& Instance();
};
