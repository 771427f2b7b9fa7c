#include "client/ai/bots/ai_bot_players.h"

#include <algorithm>

#include "client/ai/bots/ai_bot_controller.h"
#include "client/match/game_mode_ai_td.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "engine/navigation/nav_agent.h"
#include "engine/scene/scene_object.h"

using namespace engine;

// ---- players as others see them ----

AIBotGame3rdPlayer::~AIBotGame3rdPlayer() {
    if (AIController) Destroy(&AIController->Owner());
}

// Creates the player's model, and a controller unless this is the local player.
void AIBotGame3rdPlayer::CreateModel(bool checkCreatingList) {
    Game3rdPlayer::CreateModel(checkCreatingList);
    const auto localPlayer = _gameMode.GetGamePlayer();
    auto* const trainingMode = dynamic_cast<GameMode_AI_TD*>(&_gameMode);
    if (AIController || !trainingMode || !localPlayer || localPlayer->IsPlayer(playerIndex)) return;
    AIController = Create("Bot_" + strUserName)->Add<AIBotController>();
    AIController->Initialize(*this, *trainingMode);
}

void AIBotGame3rdPlayer::AddEnemyPlayer(const Player& player) {
    if (std::ranges::count(enemyPlayerList, player) == 0) enemyPlayerList.push_back(player);
}

void AIBotGame3rdPlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rotation) {
    const bool isFirstSpawn = mySpawnPos == glm::vec3(0);
    if (isFirstSpawn) mySpawnPos = pos;
    Game3rdPlayer::OnRespawn(pos, rotation);
    if (AIController) AIController->OnRespawn(pos);
}

void AIBotGame3rdPlayer::OnDie(const glm::vec3& attackPos, int weaponItemID, int hitBoxType) {
    Game3rdPlayer::OnDie(attackPos, weaponItemID, hitBoxType);
    if (AIController) AIController->ChangeState(eAIBotState::Dead);
}

void AIBotGame3rdPlayer::SetAssistant(const Player& attacker) {
    PriveusAttacker = attacker;
    AssistTime = 0;
}

// Updates the player's body, and the AI if the player is a bot. Some seconds after SetAssistant(), the
// attacker who was passed to it can't get an assist any more.
void AIBotGame3rdPlayer::Update(float deltaTime) {
    constexpr float kMaxAssistTime = 10;  // seconds
    if (AIController) AIController->OnUpdate();
    Game3rdPlayer::Update(deltaTime);
    if (!PriveusAttacker) return;
    AssistTime += deltaTime;
    if (AssistTime > kMaxAssistTime) PriveusAttacker = nullptr;  // no assist any more
}

// ---- the local player ----

namespace {

GameMode_AI_TD& TrainingMode(GameMode& mode) { return dynamic_cast<GameMode_AI_TD&>(mode); }

}  // namespace

// Spawns the local player, and gives him a navigation agent, so that bots walk around him.
void AIBotGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rotation) {
    GamePlayer::OnRespawn(pos, rotation);
    movement.SetInAirState(PLAYER_JUMPFALL_STATE);
    if (Owner().Get<NavAgent>()) return;
    const auto agent = Owner().Add<NavAgent>();
    agent->radius = 1;
    agent->updatesRotation = false;
}

// Finishes reloading immediately, because no server has to confirm it.
void AIBotGamePlayer::SendReloadFinish() { OnMessageReloadFinish(); }

void AIBotGamePlayer::SendFire(int weaponItemID, const Bullets& bulletList) {
    TrainingMode(Mode()).SendProcFire2(m_nPlayerIndex, weaponItemID, bulletList);
}

// Shows the thrown grenade by the message that a server would send to all players.
void AIBotGamePlayer::SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel) {
    QivServerCommon::GameProtocol::SYNC_THROW_GRENADE message;
    message.charIndex = m_nPlayerIndex;
    message.weaponIndex = weaponItemID;
    message.shotPos = pos;
    message.shotVel = vel;
    QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, "SYNC_THROW_GRENADE", ToJson(message));
}
