// The program as a whole, and the machine it runs on.
#pragma once

#include <filesystem>
#include <functional>
#include <glm/vec2.hpp>
#include <string>

namespace engine {

class Application {
public:
    static Application& Instance();

    std::string version = "1.0.0";
    std::filesystem::path programFolder;  // what came with the program; read only
    std::filesystem::path dataFolder;     // what it may keep between runs

    int frameRate = 60;            // what drawing aims at
    bool fullScreen = false;       // followed by the window
    bool keepsScreenOn = false;    // the screen stays lit
    bool runsInBackground = true;  // goes on while another window has the keyboard

    // What notches and round corners hide at the left and the lower side, and at the right and the upper one,
    // in pixels. Whoever starts the program on a phone tells it.
    glm::vec2 safeInsetLow{0, 0}, safeInsetHigh{0, 0};

    // Made up at the first call and kept in the settings: one for each profile on this machine.
    std::string DeviceId();
    std::string Language() const;  // of the system: "ko", "en", "pt"

    std::string KeyLabel(int key) const;  // what the user's keyboard has where others have this one

    std::string Clipboard() const;
    void SetClipboard(const std::string& text);

    // Opens http and https addresses in the browser, and nothing else. Answers whether it did.
    bool OpenUrl(const std::string& url);

    // Tells all components, once for each change. Only a phone or a test does it: a window that loses the
    // keyboard is not paused.
    void SetPaused(bool paused);
    bool Paused() const { return paused_; }

    // The program ends after this frame, when all components have been told.
    void Quit() { quitting_ = true; }
    bool Quitting() const { return quitting_; }

    std::function<bool(const std::string& url)> browser;  // in place of the system's

private:
    bool paused_ = false;
    bool quitting_ = false;
    std::string clipboard_;  // without a window there is no other
};

}  // namespace engine
