// What the servers tell everybody: lines from a table, one after the other, and when they close.
#pragma once

#include <atomic>
#include <functional>

namespace host {

struct Realm;
class Player;

class Announcements {
public:
    explicit Announcements(Realm& realm) : realm_(realm) {}
    void Start(std::function<void()> close);
    void Enter(Player& player);  // he hears what the others know
    void SendNotice(Player& player,
                    const std::string& text) const;  // only him; see GameTables::LocalisedText

    // These two from any thread.
    void CloseIn(int seconds) { wish_ = seconds; }  // 0: they stay open after all
    int Listeners() const { return listeners_; }

private:
    static constexpr int kNoWish = -1;

    void Look();
    void TellLine();

    Realm& realm_;
    std::function<void()> close_;
    std::atomic<int> wish_ = kNoWish, listeners_ = 0;
    double closes_ = 0;  // 0: nobody has said so
    double nextLine_ = 0;
    std::size_t line_ = 0;
};

}  // namespace host
