// By what name and icon the desktop lists the game's windows.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>

#include "engine/core/files.h"
#include "engine/core/text.h"
#include "engine/render/window.h"
#include "tools/atlas.h"

// GNOME may show a stand-in for a program without an entry. This one is in no menu, and is ignored once the
// game's folder is gone. The plain name is taken, by a viewer of pictures.
inline void ListInGnome(const std::filesystem::path& entries, const std::filesystem::path& icon,
                        const std::filesystem::path& game) {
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
    const auto keep = [](const std::filesystem::path& file, const std::string& bytes) {
        if (engine::ReadFile(file) != bytes) engine::WriteFile(file, bytes);
    };
    keep(icon, engine::Window::icon->ToPng());
    keep(entries / "qiv-game.desktop", engine::Format(kEntry, icon.string(), game.string()));
}

// Before any window opens.
inline void TellDesktop(const std::filesystem::path& content, const std::filesystem::path& data) {
    setenv("SDL_VIDEO_X11_WMCLASS", "Qiv", 1);  // heeded on Wayland, too
    const auto icon = content / "icon.json";
    engine::Window::icon = tools::DrawPicture(tools::ParseSource(icon, tools::ReadFile(icon)));
    const char* const desktop = getenv("XDG_CURRENT_DESKTOP");
    if (desktop && std::string_view(desktop).find("GNOME") != std::string_view::npos)
        ListInGnome(data.parent_path() / "applications", data / "icon.png", content.parent_path());
}
