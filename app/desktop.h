// Tells the desktop the name and icon of the game's windows.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>

#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/render/window.h"
#include "tools/atlas.h"

// Writes a desktop entry for the game. Without one, GNOME may show a placeholder instead of the window's
// icon. The entry appears in no menu, and GNOME ignores it once the game's folder is gone (TryExec). The
// entry's file isn't called qiv.desktop, because an image viewer already has that name.
inline void WriteDesktopEntry(const std::filesystem::path& entries, const std::filesystem::path& icon,
                              const std::filesystem::path& gameFolder) {
    constexpr const char* kEntry = R"([Desktop Entry]
Type=Application
Name=Qiv
StartupWMClass=Qiv
NoDisplay=true
SingleMainWindow=true
Icon={0}
TryExec={1}/play
Path={1}
Exec=bash play
)";
    const auto writeIfChanged = [](const std::filesystem::path& file, const std::string& content) {
        if (engine::ReadFile(file) != content) engine::WriteFile(file, content);
    };
    writeIfChanged(icon, engine::Window::icon->ToPng());
    writeIfChanged(entries / "qiv-game.desktop", engine::Format(kEntry, icon.string(), gameFolder.string()));
}

// Gives the desktop the name and the icon of the game's windows. Call this before the first window opens.
inline void SetDesktopNameAndIcon(const std::filesystem::path& content, const std::filesystem::path& data) {
    setenv("SDL_VIDEO_X11_WMCLASS", "Qiv", 1);  // SDL uses this name on Wayland, too
    const auto iconSource = content / "icon.json";
    engine::Window::icon =
        tools::DrawVectorImage(tools::ParseSource(iconSource, tools::ReadFile(iconSource)));
    const char* const desktop = getenv("XDG_CURRENT_DESKTOP");
    const bool isGnome = desktop && std::string_view(desktop).find("GNOME") != std::string_view::npos;
    if (isGnome)
        WriteDesktopEntry(data.parent_path() / "applications", data / "icon.png", content.parent_path());
}
