// Stands between a client and a server on this machine, and can cut or hold back what passes.
#pragma once

#include <atomic>
#include <memory>

namespace engine {

class Relay {
public:
    explicit Relay(unsigned short server);
    ~Relay();
    unsigned short Port() const;

    void Delay(int milliseconds);  // everything, from now on
    void Cut();                    // every connection that is open now
    void CutAfter(int bytes);      // once the server has sent so many more
    void Refuse(bool on);          // cuts new ones at once
    void HoldBack(bool on);        // what the server sends stays here; what is held back is lost in a cut
    std::size_t HeldBack() const;  // bytes, since it was last asked to

private:
    struct Work;
    std::unique_ptr<Work> work_;
};

}  // namespace engine
