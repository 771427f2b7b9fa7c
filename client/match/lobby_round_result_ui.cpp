#include "client/match/lobby_round_result_ui.h"

#include "engine/core/process_state.h"

namespace {

struct LastMatch {
    QivClient::ExitGameReason reason = QivClient::eReaonExit_Max;  // there was none
};

}  // namespace

QivClient::ExitGameReason& LobbyRoundResultUI::CurrentExitReason() {
    return engine::ProcessState::Of<LastMatch>().reason;
}
