#include "host/announcements.h"

#include "host/server_context.h"

using QivServerCommon::BaseProtocol::SYNC_NOTICE;

namespace host {

namespace {

constexpr double kNewsInterval = 300;  // seconds
enum NoticeType : int { kNews = 0, kClosing = 1, kClosingCancelled = 3 };

void Send(Player& player, const SYNC_NOTICE& notice) {
    player.Send(player.hasEnteredLobby ? Hub::Lobby : Hub::Auth, notice);
}

}  // namespace

void Announcements::Start(std::function<void()> closeServers) {
    closeServers_ = std::move(closeServers);
    nextNewsTime_ = server_.timers.Now() + kNewsInterval;
    Update();
}

// Announces the next news or the closing of the servers when it is time. Runs every second.
void Announcements::Update() {
    server_.timers.After(1, [this] { Update(); });
    playerCount_ = server_.players.CountInLobby();
    const int request = requestedClosing_.exchange(kNoRequest);
    if (request != kNoRequest) ScheduleClosing(request);
    const double now = server_.timers.Now();
    if (IsClosingScheduled() && now >= closingTime_) Close();
    if (!IsClosingScheduled() && now >= nextNewsTime_) SendNextNews();
}

// Tells all players when the servers will close, or, for 0 seconds, that they stay open after all.
void Announcements::ScheduleClosing(int seconds) {
    const bool wasClosingScheduled = IsClosingScheduled();
    closingTime_ = seconds > 0 ? server_.timers.Now() + seconds : 0;
    SYNC_NOTICE cancellation;
    cancellation.SetType(kClosingCancelled);
    for (const PlayerPtr& player : server_.players.All()) {
        if (seconds > 0) SendNotice(*player, text_id::kServersCloseSoon);
        if (seconds == 0 && wasClosingScheduled) Send(*player, cancellation);
    }
}

// Tells all players that the servers close now, and closes them.
void Announcements::Close() {
    // A closing notice without remaining time means that the servers close now. It also ends the countdown of
    // clients that have received its start late, and still show a few seconds.
    SYNC_NOTICE notice;
    notice.SetType(kClosing);
    for (const PlayerPtr& player : server_.players.All()) Send(*player, notice);
    closingTime_ = 0;
    closeServers_();
}

void Announcements::WarnIfServersClose(Player& player) {
    if (IsClosingScheduled()) SendNotice(player, text_id::kServersCloseSoon);
}

// Shows a text to a player. While the servers are closing, every notice contains the remaining time, because
// it replaces the countdown that the client shows.
void Announcements::SendNotice(Player& player, const std::string& textOrId) const {
    SYNC_NOTICE notice;
    notice.SetText(server_.tables.LocalisedText(textOrId, player.language));
    notice.SetPlayCount(1);  // how often the text scrolls over the screen
    notice.SetPauseSeconds(10);
    if (IsClosingScheduled()) {
        const int secondsLeft = static_cast<int>(closingTime_ - server_.timers.Now());
        notice.SetType(kClosing);
        notice.SetSecondsUntilClosing(std::max(secondsLeft, 1));  // 0 would mean that the servers close now
    }
    Send(player, notice);
}

// Shows the next text of the news table to everybody who is in the lobby.
void Announcements::SendNextNews() {
    nextNewsTime_ = server_.timers.Now() + kNewsInterval;
    const auto& news = server_.tables.news.Infos.Info;
    if (news.empty()) return;
    const std::string text = text_id::IdOf(news[nextNews_ % news.size()].TextID);
    ++nextNews_;
    for (const PlayerPtr& player : server_.players.All())
        if (player->hasEnteredLobby) SendNotice(*player, text);
}

}  // namespace host
