#include "engine/application/application.h"

#include <SDL.h>

#include <cctype>

#include "engine/assets/settings.h"
#include "engine/core/cipher.h"
#include "engine/core/global_objects.h"
#include "engine/core/text.h"
#include "engine/scene/world.h"

namespace engine {

namespace {

bool HasWindows() { return SDL_WasInit(SDL_INIT_VIDEO) != 0; }

// The position of a letter or bracket on a US keyboard.
SDL_Scancode KeyPosition(int key) {
    if (key >= 'a' && key <= 'z') return static_cast<SDL_Scancode>(SDL_SCANCODE_A + key - 'a');
    if (key == '[') return SDL_SCANCODE_LEFTBRACKET;
    if (key == ']') return SDL_SCANCODE_RIGHTBRACKET;
    return SDL_SCANCODE_UNKNOWN;
}

bool IsWebAddress(const std::string& url) {
    const std::string start = ToLower(url.substr(0, 8));
    const bool hasWebScheme = start.starts_with("http://") || start.starts_with("https://");
    const bool hasUnsafeCharacter = url.find_first_of(std::string_view("\0\r\n\"", 4)) != url.npos;
    return hasWebScheme && !hasUnsafeCharacter;
}

}  // namespace

Application& Application::Instance() { return GlobalObjects::GetPersistent<Application>(); }

std::string Application::DeviceId() {
    constexpr auto kKey = "deviceId";
    Settings& settings = Settings::Instance();
    if (!settings.Has(kKey)) {
        settings.Set(kKey, HashHex(RandomBytes(16)));
        settings.Save();
    }
    return settings.GetString(kKey);
}

std::string Application::Language() const {
    const std::unique_ptr<SDL_Locale, void (*)(void*)> preferred(SDL_GetPreferredLocales(), &SDL_free);
    return preferred && preferred->language ? preferred->language : "en";
}

std::string Application::KeyLabel(int key) const {
    const std::string usLabel{static_cast<char>(std::toupper(key))};
    const SDL_Scancode position = KeyPosition(key);
    if (position == SDL_SCANCODE_UNKNOWN || !HasWindows()) return usLabel;
    const std::string label = SDL_GetKeyName(SDL_GetKeyFromScancode(position));
    return label.empty() ? usLabel : ToUpper(label);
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
    if (!IsWebAddress(url)) {
        World::current->Log(nullptr, "not opened, as it is no web address: " + url);
        return false;
    }
    return customUrlOpener ? customUrlOpener(url) : SDL_OpenURL(url.c_str()) == 0;
}

void Application::SetPaused(bool isPaused) {
    if (isPaused == isPaused_) return;
    isPaused_ = isPaused;
    World::current->Notify(&Component::OnApplicationPause, isPaused);
}

}  // namespace engine
