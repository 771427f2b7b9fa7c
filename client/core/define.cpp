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
#include "engine/core/process_state.h"
#include "engine/core/random.h"
#include "engine/scene/world.h"

using engine::ProcessState;
using engine::Ref;

struct Define::State : engine::Object {
    Ref<::QivClient> client;
    Ref<WorldObjectMgr> worldObjects;
    Ref<AudioMixerManager> mixers;
    Ref<QivAudioMixer> mixer;
    Ref<::AIBotLocalServer> botServer;
    std::unique_ptr<::QivDataLoader> loader;
    eDataLoaderType loaderType = eDataLoaderType::Streaming;
    bool isNewMail = false;
};

Define::State& Define::Instance() { return ProcessState::Of<State>(); }

namespace {

// Looked up once, and again only when it has gone.
template <class T>
const Ref<T>& OnGameMain(Ref<T>& known) {
    if (!known && engine::World::current)
        if (const auto main = engine::World::current->Find("GameMain")) known = main->Get<T>();
    return known;
}

}  // namespace

bool& Define::isNewMail() { return Instance().isNewMail; }

Ref<::QivClient> Define::QivClient() { return OnGameMain(Instance().client); }
Ref<AudioMixerManager> Define::AudioMixerMgr() { return OnGameMain(Instance().mixers); }
Ref<QivAudioMixer> Define::AudioMixer() { return OnGameMain(Instance().mixer); }
Ref<::AIBotLocalServer> Define::AIBotLocalServer() { return OnGameMain(Instance().botServer); }

Ref<WorldObjectMgr> Define::QivWorldObjMgr() {
    auto& known = Instance().worldObjects;
    if (!OnGameMain(known))
        if (const auto client = QivClient()) known = client->Owner().Add<WorldObjectMgr>();
    return known;
}

::EffectManager& Define::EffectManager() { return ProcessState::Of<::EffectManager>(); }
::QivGVModelFactory& Define::QivGVModelFactory() { return ProcessState::Of<::QivGVModelFactory>(); }
::QivPVModelFactory& Define::QivPVModelFactory() { return ProcessState::Of<::QivPVModelFactory>(); }
TextureManager& Define::TextureMgr() { return ProcessState::Of<TextureManager>(); }
::SoundMgr& Define::SoundMgr() { return ProcessState::Of<::SoundMgr>(); }

::QivDataLoader* Define::QivDataLoader() { return Instance().loader.get(); }
eDataLoaderType Define::DataLoaderType() { return Instance().loaderType; }

void Define::CreateQivDataLoader(eDataLoaderType type) {
    Instance().loaderType = type;
    Instance().loader.reset();  // one at a time: what it had begun ends with it
    if (type == eDataLoaderType::Streaming)
        Instance().loader = std::make_unique<QivStreamingDataLoader>();
    else
        Instance().loader = std::make_unique<QivDownloadedDataLoader>();
}

int Define::rand() { return engine::Random::Instance().Next(); }
