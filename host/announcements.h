// Announces news to all players, which are texts from a table, and warns them before the servers close.
#pragma once

#include <atomic>
#include <functional>

namespace host {

struct ServerContext;
class Player;

class Announcements {
public:
    explicit Announcements(ServerContext& server) : server_(server) {}
    void Start(std::function<void()> closeServers);
    void WarnIfServersClose(Player& player);
    // Shows a text to one player: see GameTables::LocalisedText().
    void SendNotice(Player& player, const std::string& textOrId) const;

    // CloseIn() and PlayerCount() can be called on any thread.
    void CloseIn(int seconds) { requestedClosing_ = seconds; }  // 0 cancels the closing
    int PlayerCount() const { return playerCount_; }

private:
    static constexpr int kNoRequest = -1;

    void Update();
    void ScheduleClosing(int seconds);
    void Close();
    void SendNextNews();
    bool IsClosingScheduled() const { return closingTime_ > 0; }

    ServerContext& server_;
    std::function<void()> closeServers_;
    std::atomic<int> requestedClosing_ = kNoRequest;  // the argument of CloseIn(), until the next update
    std::atomic<int> playerCount_ = 0;                // in the lobby or in matches
    double closingTime_ = 0;                          // on the host's clock; 0 if the servers stay open
    double nextNewsTime_ = 0;                         // on the host's clock
    // Number of the next news text. It is only counted up: after the last text of the table follows the
    // first.
    std::size_t nextNews_ = 0;
};

}  // namespace host
