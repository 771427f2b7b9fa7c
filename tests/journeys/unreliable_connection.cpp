#include "tests/journeys/unreliable_connection.h"

#include <string>

#include "engine/net/hub_transport.h"
#include "tests/journeys/game_clock.h"

using namespace engine;

UnreliableConnection::UnreliableConnection(unsigned short serverPort) : relay_(serverPort) {
    HubTransport::factory = [this](const std::string& url, const auto& hubs, const auto& query) {
        const auto colon = url.rfind(':'), slash = url.find('/', colon);
        const std::string relayUrl =
            url.substr(0, colon + 1) + std::to_string(relay_.Port()) + url.substr(slash);
        return HubTransport::OpenWebSocket(relayUrl, hubs, query);
    };
}

UnreliableConnection::~UnreliableConnection() { HubTransport::factory = &HubTransport::OpenWebSocket; }

// Changes the delay of the connection. In three of four cases, also closes it, interrupts it for some
// seconds, or lets it die without telling the game.
void UnreliableConnection::CauseRandomFault(std::minstd_rand& random) {
    using std::chrono::milliseconds;
    constexpr unsigned kLongestInterruption = 10;  // seconds in the game
    constexpr double kSecondsToNotice = 9;  // real time until a game notices that its connection is dead
    relay_.SetDelay(milliseconds(random() % 20), milliseconds(20 + random() % 50));
    switch (random() % 4) {
        case 0:
            relay_.CloseConnections();
            break;
        case 1:
            Interrupt(random() % kLongestInterruption);
            break;
        case 2:
            relay_.RefuseConnections(true);
            relay_.KillConnections();
            noticeTime_ = GameSeconds() + kSecondsToNotice * kTimeScale;
            isInterrupted_ = true;
            interruptionEnd_ = GameSeconds() + random() % kLongestInterruption;
            break;
        default:
            break;
    }
}

void UnreliableConnection::Interrupt(double seconds) {
    relay_.RefuseConnections(true);
    relay_.CloseConnections();
    isInterrupted_ = true;
    interruptionEnd_ = GameSeconds() + seconds;
}

void UnreliableConnection::Update() {
    if (isInterrupted_ && GameSeconds() > interruptionEnd_) Restore();
}

void UnreliableConnection::Restore() {
    if (!isInterrupted_) return;
    isInterrupted_ = false;
    relay_.RefuseConnections(false);
}

bool UnreliableConnection::IsWorking() const { return !isInterrupted_ && GameSeconds() > noticeTime_; }
