// Keeps the player from starting a second thing while the first one waits.
//
//     _block = IgnoreUiEventManager::HoldFor("mail, take all");    // until _block is released or gone
#pragma once

#include <string>
#include <utility>

class IgnoreUiEventManager {
public:
    // While one is held, widgets get no touches.
    class Hold {
    public:
        Hold() = default;
        Hold(Hold&& other) noexcept : _number(std::exchange(other._number, 0)) {}
        Hold& operator=(Hold&& other) noexcept {
            std::swap(_number, other._number);
            return *this;
        }
        ~Hold() { Release(); }

        void Release();  // again, or after Clear(): nothing happens
        explicit operator bool() const { return _number != 0; }

    private:
        friend class IgnoreUiEventManager;
        explicit Hold(int number) : _number(number) {}
        int _number = 0;
    };

    [[nodiscard]] static Hold HoldFor(std::string tag);  // the tag says who, for whoever looks for it
    static void Clear();                                 // frees the player, whoever still waits

private:
    struct State;
};
