#include "host/announcements.h"

#include "host/realm.h"

using QivServerCommon::BaseProtocol::SYNC_NOTICE;

namespace host {

namespace {

constexpr double kBetweenLines = 300;  // seconds
constexpr int kPause = 10;             // between two passes of a line
constexpr const char* kCloses = "#110722";
enum Kind : int { kLine = 0, kCloseSoon = 1, kStayOpen = 3 };

void Send(Player& player, const SYNC_NOTICE& notice) {
    player.Send(player.isInLobby ? Hub::Lobby : Hub::Auth, notice);
}

}  // namespace

void Announcements::Start(std::function<void()> close) {
    close_ = std::move(close);
    nextLine_ = realm_.timers.Now() + kBetweenLines;
    Look();
}

void Announcements::Look() {
    realm_.timers.After(1, [this] { Look(); });
    const double now = realm_.timers.Now();
    listeners_ = realm_.players.InLobby();
    if (const int wish = wish_.exchange(kNoWish); wish != kNoWish) {
        const bool wasClosing = closes_ > 0;
        closes_ = wish > 0 ? now + wish : 0;
        for (const PlayerPtr& player : realm_.players.All()) {
            if (wish > 0) SendNotice(*player, kCloses);
            SYNC_NOTICE stays;
            stays.NT = kStayOpen;
            if (wish == 0 && wasClosing) Send(*player, stays);
        }
    }
    if (closes_ > 0 && now >= closes_) {
        SYNC_NOTICE closed;  // also for whose clock isn't there yet: a bad line brought it late
        closed.NT = kCloseSoon;
        for (const PlayerPtr& player : realm_.players.All()) Send(*player, closed);
        closes_ = 0;
        close_();
    }
    if (now >= nextLine_ && closes_ == 0) TellLine();
}

void Announcements::Enter(Player& player) {
    if (closes_ > 0) SendNotice(player, kCloses);
}

// Clients take the type and the time of the last notice: while the servers are about to close, all have them.
void Announcements::SendNotice(Player& player, const std::string& text) const {
    SYNC_NOTICE notice;
    notice.M = realm_.tables.LocalisedText(text, player.language);
    notice.I = kPause;
    notice.PlayCnt = 1;
    if (closes_ > 0) {
        notice.NT = kCloseSoon;
        notice.ClosingRemain = std::max(static_cast<int>(closes_ - realm_.timers.Now()), 1);
    }
    Send(player, notice);
}

void Announcements::TellLine() {
    nextLine_ = realm_.timers.Now() + kBetweenLines;
    const auto& lines = realm_.tables.news.Infos.Info;
    if (lines.empty()) return;
    const std::string text = "#" + std::to_string(lines[line_++ % lines.size()].TextID);
    for (const PlayerPtr& player : realm_.players.All())
        if (player->isInLobby) SendNotice(*player, text);
}

}  // namespace host
