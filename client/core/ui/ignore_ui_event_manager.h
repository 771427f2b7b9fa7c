// Blocks all touches while the client waits for something, so that the player can't start a second request.
//
//     _block = IgnoreUiEventManager::BlockInput("mail, take all");  // until _block is released or destroyed
#pragma once

#include <string>
#include <utility>

class IgnoreUiEventManager {
public:
    // Widgets get no touches as long as at least one InputBlock exists.
    class InputBlock {
    public:
        InputBlock() = default;
        InputBlock(InputBlock&& other) noexcept : _number(std::exchange(other._number, 0)) {}
        InputBlock& operator=(InputBlock&& other) noexcept {
            std::swap(_number, other._number);
            return *this;
        }
        ~InputBlock() { Release(); }

        void Release();  // does nothing if it is released already
        explicit operator bool() const { return _number != 0; }

    private:
        friend class IgnoreUiEventManager;
        explicit InputBlock(int number) : _number(number) {}
        int _number = 0;  // 0: released
    };

    // `tag` says what the block is for. It is only read in the debugger.
    [[nodiscard]] static InputBlock BlockInput(std::string tag);
    static void Clear();  // releases all blocks

private:
    struct State;
};
