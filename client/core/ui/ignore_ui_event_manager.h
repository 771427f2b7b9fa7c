// Keeps the player from starting a second thing while the first one waits.
//
//     block_ = IgnoreUiEventManager::HoldFor("mail, take all");    // until block_ is released or gone
#pragma once

#include <string>
#include <utility>

class IgnoreUiEventManager {
public:
    // While one is held, widgets get no touches.
    class Hold {
    public:
        Hold() = default;
        Hold(Hold&& other) noexcept : number_(std::exchange(other.number_, 0)) {}
        Hold& operator=(Hold&& other) noexcept {
            std::swap(number_, other.number_);
            return *this;
        }
        ~Hold() { Release(); }

        void Release();  // again, or after Clear(): nothing happens
        explicit operator bool() const { return number_ != 0; }

    private:
        friend class IgnoreUiEventManager;
        explicit Hold(int number) : number_(number) {}
        int number_ = 0;
    };

    [[nodiscard]] static Hold HoldFor(std::string tag);  // the tag says who, for whoever looks for it
    static void Clear();                                 // frees the player, whoever still waits

private:
    struct State;
};
