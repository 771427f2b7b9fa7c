// The application as a whole: its folders and settings, and what it needs from the operating system.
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
    std::filesystem::path programFolder;  // files that come with the program; read only
    std::filesystem::path dataFolder;     // files that the program keeps between runs

    int frameRate = 60;            // frames per second to aim at
    bool fullScreen = false;       // the window covers the whole screen
    bool keepsScreenOn = false;    // the screen doesn't turn off while nobody touches it
    bool runsInBackground = true;  // the program goes on while another window has the keyboard

    // The strips at the edges of the screen that are hidden by notches and round corners, in pixels.
    // BottomLeft: x is the width of the left strip, and y the height of the bottom one. TopRight: x is the
    // width of the right strip, and y the height of the top one. On a phone, the code that starts the program
    // sets them.
    glm::vec2 safeInsetBottomLeft{0, 0}, safeInsetTopRight{0, 0};

    // A random id, created at the first call and saved in the settings. Two data folders on one machine have
    // different ids, because each has its own settings.
    std::string DeviceId();
    std::string Language() const;  // the system's language: "ko", "en", "pt"

    // Returns what is printed on a key of the user's keyboard. `key` is the key that a US keyboard has at
    // the same position, see engine/input/keys.h: for 'q', a French keyboard has an "A" there.
    std::string KeyLabel(int key) const;

    std::string Clipboard() const;
    void SetClipboard(const std::string& text);

    // Opens a web address in the browser. Returns false for addresses other than http and https, and if there
    // is no browser.
    bool OpenUrl(const std::string& url);

    // Pauses or resumes the application, and notifies all components if that changes anything. Only phones
    // and tests call this; on a desktop, a window that loses the keyboard doesn't pause the application.
    void SetPaused(bool isPaused);
    bool IsPaused() const { return isPaused_; }

    // Ends the program after this frame, once all components have been notified.
    void Quit() { isQuitting_ = true; }
    bool IsQuitting() const { return isQuitting_; }

    // If this function is set, it opens web addresses instead of the system's browser.
    std::function<bool(const std::string& url)> customUrlOpener;

private:
    bool isPaused_ = false;
    bool isQuitting_ = false;
    std::string clipboard_;  // stands in for the system's clipboard while there is no window
};

}  // namespace engine
