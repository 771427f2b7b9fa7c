// Stands between a client and a server on this machine, and does to what passes whatever lines do.
#pragma once

#include <chrono>
#include <memory>

namespace engine {

class Relay {
public:
    explicit Relay(unsigned short server);
    ~Relay();
    unsigned short Port() const;

    void Cut();                    // every connection that is open now
    void Kill();                   // as well, at once and in silence: what goes into them is lost
    void CutAfter(int bytes);      // once the server has sent so many more
    void Refuse(bool on);          // cuts new ones at once
    void HoldBack(bool on);        // what the server sends stays here; what is held back is lost in a cut
    std::size_t HeldBack() const;  // bytes, since it was last asked to

    // How long everything is on its way, each time anew between these two; nothing overtakes.
    void Delay(std::chrono::milliseconds least, std::chrono::milliseconds most);

private:
    struct Work;
    std::unique_ptr<Work> work_;
};

}  // namespace engine
