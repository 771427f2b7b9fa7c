#include "client/match/game_interwork.h"

#include "client/net/manager.h"
#include "client/net/protocol/game_protocol.h"
#include "engine/core/process_state.h"

using namespace QivServerCommon::GameProtocol;
using QivSignalR::eHubType;
using QivSignalR::Manager;

namespace {

struct Callbacks : engine::Object {
    engine::Handler<> onLogin, onRefused;  // of the last login

    void OnLogin(const ANS_LOGIN& answer) { (answer.loginResult ? onLogin : onRefused)(); }
    static Callbacks& Now() { return engine::ProcessState::Of<Callbacks>(); }
};

}  // namespace

void Game_Interwork::request_Login(const std::string& _nickName, int _mapIdx, eModeIndex _modeType,
                                   int _teamIdx, int _roomNo, int _characterID,
                                   engine::Handler<> _onRecevieSuccessCallBack, engine::Handler<> onRefused) {
    Callbacks& callbacks = Callbacks::Now();
    callbacks.onLogin = std::move(_onRecevieSuccessCallBack);
    callbacks.onRefused = std::move(onRefused);
    REQ_LOGIN login;
    login.nickName = _nickName;
    login.mapIndex = static_cast<std::int16_t>(_mapIdx);
    login.MT = _modeType;
    login.team = static_cast<std::uint8_t>(_teamIdx);
    login.roomID = static_cast<std::int16_t>(_roomNo);
    login.characterID = _characterID;
    if (login.roomID > 0)
        Manager::Request<ANS_LOGIN>(eHubType::game, login, {&callbacks, &Callbacks::OnLogin}, true);
}
