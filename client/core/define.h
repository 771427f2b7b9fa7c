// Where the client finds what everybody shares.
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
    static constexpr float RESPAWN_TIME = 6, SUPERMODE_TIME = 3;  // in seconds
    static constexpr int PLAYER_MAX = 16;
    static constexpr int MAX_DETAILREACTPITCHSHOTTYPE = 8, MAX_DETAILREACTPITCHSTATE = 5;
    static constexpr int MAX_DETAILREACTYAWSHOTTYPE = 8, MAX_DETAILREACTYAWSTATE = 5;
    static constexpr int MAX_SIDEDIRECT = 13, MAX_SIDEDIRECT_DIR = 4;
    static constexpr float DefaultPVFov = 75;     // of the player's own arms, upright, in degrees
    static constexpr float _DEFAULT_FOV = 1.87f;  // of the game camera, across, in radians

    static bool& isNewMail();  // shown at the lobby's mail button when the lobby opens next

    // ---- on the kept object "GameMain"; none before it exists ----

    static engine::Ref<::QivClient> QivClient();
    static engine::Ref<WorldObjectMgr> QivWorldObjMgr();
    static engine::Ref<AudioMixerManager> AudioMixerMgr();
    static engine::Ref<QivAudioMixer> AudioMixer();
    static engine::Ref<::AIBotLocalServer> AIBotLocalServer();

    // ---- made when they are first asked for ----

    static ::EffectManager& EffectManager();
    static ::QivGVModelFactory& QivGVModelFactory();
    static ::QivPVModelFactory& QivPVModelFactory();
    static TextureManager& TextureMgr();
    static ::SoundMgr& SoundMgr();

    // ---- the loader: none before the boot scene has made it ----

    static ::QivDataLoader* QivDataLoader();
    static eDataLoaderType DataLoaderType();
    static void CreateQivDataLoader(eDataLoaderType type);  // ends the one before

    static int rand();  // never negative

private:
    struct State;
    static State& Instance();
};
