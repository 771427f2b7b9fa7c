#include "engine/application/application.h"

#include <SDL.h>

#include <cctype>

#include "engine/assets/settings.h"
#include "engine/core/cipher.h"
#include "engine/core/process_state.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

bool HasWindows() { return SDL_WasInit(SDL_INIT_VIDEO) != 0; }

}  // namespace

Application& Application::Instance() { return ProcessState::Persistent<Application>(); }

std::string Application::DeviceId() {
    constexpr auto kKey = "deviceId";
    Settings& settings = Settings::Instance();
    if (!settings.Has(kKey)) {
        settings.Set(kKey, HashOf(RandomBytes(16)));
        settings.Save();
    }
    return settings.GetString(kKey);
}

std::string Application::Language() const {
    const std::unique_ptr<SDL_Locale, void (*)(void*)> preferred(SDL_GetPreferredLocales(), &SDL_free);
    return preferred && preferred->language ? preferred->language : "en";
}

std::string Application::KeyLabel(int key) const {
    const std::string letter{static_cast<char>(std::toupper(key))};
    const int place = key >= 'a' && key <= 'z' ? SDL_SCANCODE_A + key - 'a'
                      : key == '['             ? SDL_SCANCODE_LEFTBRACKET
                      : key == ']'             ? SDL_SCANCODE_RIGHTBRACKET
                                               : SDL_SCANCODE_UNKNOWN;
    if (place == SDL_SCANCODE_UNKNOWN || !HasWindows()) return letter;
    const std::string own = SDL_GetKeyName(SDL_GetKeyFromScancode(static_cast<SDL_Scancode>(place)));
    return own.empty() ? letter : ToUpper(own);
}

std::string Application::Clipboard() const {
    if (!HasWindows()) return clipboard_;
    const std::unique_ptr<char, void (*)(void*)> text(SDL_GetClipboardText(), &SDL_free);
    return text ? text.get() : "";
}

void Application::SetClipboard(const std::string& text) {
    clipboard_ = text;
    if (HasWindows()) SDL_SetClipboardText(text.c_str());
}

bool Application::OpenUrl(const std::string& url) {
    const std::string start = ToLower(url.substr(0, 8));
    const bool safe = (start.starts_with("http://") || start.starts_with("https://")) &&
                      url.find_first_of(std::string_view("\0\r\n\"", 4)) == url.npos;
    if (!safe) {
        World::current->Log(nullptr, "not opened, as it is no web address: " + url);
        return false;
    }
    return browser ? browser(url) : SDL_OpenURL(url.c_str()) == 0;
}

void Application::SetPaused(bool paused) {
    if (std::exchange(paused_, paused) != paused)
        World::current->Notify(&Component::OnApplicationPause, paused);
}

}  // namespace engine
