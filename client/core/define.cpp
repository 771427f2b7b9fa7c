#include "client/core/define.h"

#include "client/ai/bots/ai_bot_local_server.h"
#include "client/core/qiv_client.h"
#include "client/data/qiv_data_loader.h"
#include "client/data/texture_manager.h"
#include "client/world/effects/effect_manager.h"
#include "client/world/map/world_object_mgr.h"
#include "client/world/models/qiv_gv_model_factory.h"
#include "client/world/models/qiv_pv_model_factory.h"
#include "client/world/sound/audio_mixer_manager.h"
#include "client/world/sound/qiv_audio_mixer.h"
#include "client/world/sound/sound_mgr.h"
#include "engine/core/global_objects.h"
#include "engine/core/random.h"
#include "engine/scene/world.h"

using engine::GlobalObjects;
using engine::Ref;

struct Define::State : engine::Object {
    Ref<::QivClient> client;
    Ref<WorldObjectMgr> worldObjects;
    Ref<AudioMixerManager> audioMixerManager;
    Ref<QivAudioMixer> audioMixer;
    Ref<::AIBotLocalServer> botServer;
    std::unique_ptr<::QivDataLoader> assetLoader;
    eDataLoaderType loaderType = eDataLoaderType::Streaming;
    bool isNewMail = false;
};

Define::State& Define::Instance() { return GlobalObjects::Get<State>(); }

namespace {

// Returns a component of the object "GameMain", or null if it doesn't exist. Remembers the component, because
// searching the world by name is slow.
template <class T>
const Ref<T>& FindCached(Ref<T>& component) {
    if (!component && engine::World::current)
        if (const auto gameMain = engine::World::current->Find("GameMain")) component = gameMain->Get<T>();
    return component;
}

}  // namespace

// Whether the player has new mail. If so, the lobby marks its mail button when it opens.
bool& Define::isNewMail() { return Instance().isNewMail; }

// ---- components of "GameMain": found in the world, because its layout creates them ----

// The main component of the client, which starts and ends matches and sessions.
Ref<::QivClient> Define::QivClient() { return FindCached(Instance().client); }

// Remembers the SoundState of the match, for example that the player is under water.
Ref<AudioMixerManager> Define::AudioMixerMgr() { return FindCached(Instance().audioMixerManager); }

// Blends the ambient sounds of a map, for example when the player enters a building.
Ref<QivAudioMixer> Define::AudioMixer() { return FindCached(Instance().audioMixer); }

// The server of training matches, which runs inside the client.
Ref<::AIBotLocalServer> Define::AIBotLocalServer() { return FindCached(Instance().botServer); }

// Finds the objects of the current map by their numbers.
Ref<WorldObjectMgr> Define::QivWorldObjMgr() {
    Ref<WorldObjectMgr>& manager = Instance().worldObjects;
    if (const auto found = FindCached(manager)) return found;
    // Tests create "GameMain" without this manager.
    if (const auto client = QivClient()) manager = client->Owner().Add<WorldObjectMgr>();
    return manager;
}

// ---- managers that aren't components: created at the first call ----

::EffectManager& Define::EffectManager() { return GlobalObjects::Get<::EffectManager>(); }

// Third-person models: characters, weapons and zombies as other players see them.
::QivGVModelFactory& Define::QivGVModelFactory() { return GlobalObjects::Get<::QivGVModelFactory>(); }

// First-person models: the player's own arms and weapons.
::QivPVModelFactory& Define::QivPVModelFactory() { return GlobalObjects::Get<::QivPVModelFactory>(); }

TextureManager& Define::TextureMgr() { return GlobalObjects::Get<TextureManager>(); }
::SoundMgr& Define::SoundMgr() { return GlobalObjects::Get<::SoundMgr>(); }

// ---- the loader of assets: created by the boot scene, which chooses its type ----

::QivDataLoader* Define::QivDataLoader() { return Instance().assetLoader.get(); }
eDataLoaderType Define::DataLoaderType() { return Instance().loaderType; }

// Replaces the loader of assets. The callbacks of loads that aren't finished never run.
void Define::CreateQivDataLoader(eDataLoaderType type) {
    Instance().loaderType = type;
    switch (type) {
        case eDataLoaderType::Streaming:  // opens asset bundles when they are needed
            Instance().assetLoader = std::make_unique<QivStreamingDataLoader>();
            break;
        case eDataLoaderType::Predownload:  // opens all asset bundles before the login
            Instance().assetLoader = std::make_unique<QivDownloadedDataLoader>();
            break;
    }
}

int Define::rand() { return engine::Random::Instance().Next(); }
