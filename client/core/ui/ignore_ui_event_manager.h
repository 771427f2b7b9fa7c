// Keeps the player from starting a second thing while the first one waits.
//
//     _block = IgnoreUiEventManager::HoldFor("mail, take all");    // until _block is released or gone
#pragma once

#include <string>
#include <utility>

class IgnoreUiEventManager {
public:
    // While one is held, widgets get no touches.
    class InputBlock {
    public:
        InputBlock() = default;
        InputBlock(InputBlock&& other) noexcept : _number(std::exchange(other._number, 0)) {}
        InputBlock& operator=(InputBlock&& other) noexcept {
            std::swap(_number, other._number);
            return *this;
        }
        ~InputBlock() { Release(); }

        void Release();  // again, or after Clear(): nothing happens
        explicit operator bool() const { return _number != 0; }

    private:
        friend class IgnoreUiEventManager;
        explicit InputBlock(int number) : _number(number) {}
        int _number = 0;
    };

    [[nodiscard]] static InputBlock BlockInput(
        std::string tag);  // the tag says who, for whoever looks for it
    static void Clear();   // frees the player, whoever still waits

private:
    struct State;
};
