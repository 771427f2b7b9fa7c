#include "client/ai/bots/ai_bot_players.h"

#include <algorithm>

#include "client/ai/bots/ai_bot_controller.h"
#include "client/match/game_mode_ai_td.h"
#include "client/net/manager.h"
#include "client/net/protocol/action_protocol.h"
#include "engine/navigation/nav_agent.h"
#include "engine/scene/scene_object.h"

using namespace engine;

// ---- everybody ----

AIBotGame3rdPlayer::~AIBotGame3rdPlayer() {
    if (AIController) Destroy(&AIController->Owner());
}

void AIBotGame3rdPlayer::CreateModel(bool checkCreatingList) {
    Game3rdPlayer::CreateModel(checkCreatingList);
    const auto local = _gameMode.GetGamePlayer();
    auto* const training = dynamic_cast<GameMode_AI_TD*>(&_gameMode);
    if (AIController || !training || !local || local->IsPlayer(playerIndex)) return;
    AIController = Create("Bot_" + strUserName)->Add<AIBotController>();
    AIController->Initialize(*this, *training);
}

void AIBotGame3rdPlayer::AddEnemyPlayer(const Player& player) {
    if (std::ranges::count(enemyPlayerList, player) == 0) enemyPlayerList.push_back(player);
}

void AIBotGame3rdPlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rot) {
    if (mySpawnPos == glm::vec3(0)) mySpawnPos = pos;
    Game3rdPlayer::OnRespawn(pos, rot);
    if (AIController) AIController->OnRespawn(pos);
}

void AIBotGame3rdPlayer::OnDie(const glm::vec3& attackPos, int attackWeaponIndex, int HitNode) {
    Game3rdPlayer::OnDie(attackPos, attackWeaponIndex, HitNode);
    if (AIController) AIController->ChangeState(eAIBotState::Dead);
}

void AIBotGame3rdPlayer::Update(float deltaTime) {
    constexpr float kRemembered = 10;  // seconds
    if (AIController) AIController->OnUpdate();
    Game3rdPlayer::Update(deltaTime);
    if (PriveusAttacker && (AssistTime += deltaTime) > kRemembered) PriveusAttacker = nullptr;
}

// ---- the local player ----

namespace {

GameMode_AI_TD& Training(GameMode& mode) { return dynamic_cast<GameMode_AI_TD&>(mode); }

}  // namespace

void AIBotGamePlayer::OnRespawn(const glm::vec3& pos, const glm::quat& rot) {
    GamePlayer::OnRespawn(pos, rot);
    movement.SetInAirState(PLAYER_JUMPFALL_STATE);
    if (Owner().Get<NavAgent>()) return;
    const auto room = Owner().Add<NavAgent>();  // the bots go around him
    room->radius = 1;
    room->updatesRotation = false;
}

void AIBotGamePlayer::SendReloadFinish() { OnMessageReloadFinish(); }

void AIBotGamePlayer::SendFire(int weaponIndex, const Bullets& bulletList) {
    Training(Mode()).SendProcFire2(m_nPlayerIndex, weaponIndex, bulletList);
}

void AIBotGamePlayer::SendThrowGrenade(int weaponItemID, const glm::vec3& pos, const glm::vec3& vel) {
    QivServerCommon::GameProtocol::SYNC_THROW_GRENADE push;
    push.charIndex = m_nPlayerIndex;
    push.weaponIndex = weaponItemID;
    push.shotPos = pos;
    push.shotVel = vel;
    QivSignalR::Manager::PushFakeMessage(QivSignalR::eHubType::game, "SYNC_THROW_GRENADE", ToJson(push));
}
