#include <algorithm>
#include <atomic>
#include <thread>

#include "tools/synthesiser.h"
#include "tools/workshop.h"

namespace tools {

namespace {

// What a speaker says: each line is a sound with the text in place of notes.
void AddLines(const Source& file, std::vector<Source>& sounds) {
    const Source* speakers = file.Find("lines");
    if (!speakers) return;
    for (const Source& speaker : speakers->items) {
        const Source* says = speaker.Find("say");
        if (!says) continue;
        for (const auto& [name, text] : says->members) {
            Source part, sound = speaker;
            part["instrument"] = Source::OfText(speaker.Text("by"), text.line);
            part["say"] = text;
            sound.Remove("by");
            sound.Remove("say");
            sound["names"] = Source::OfList({Source::OfText(name, text.line)});
            sound["play"] = Source::OfList({part});
            sounds.push_back(std::move(sound));
        }
    }
}

// Only those that it plays, so that it isn't made anew when others change.
Source InstrumentsOf(const Source& sound, const Source& own, const Source& all) {
    Source used = Source::OfList({});
    const Source* parts = sound.Find("play");
    for (const Source& part : parts ? parts->items : std::vector<Source>()) {
        const std::string name = part.Text("instrument");
        const auto isIt = [&](const Source& one) { return one.Text("name") == name; };
        if (std::ranges::any_of(used.items, isIt)) continue;
        for (const Source* list : {&own, &all}) {
            const auto found = std::ranges::find_if(list->items, isIt);
            if (found == list->items.end()) continue;
            used.items.push_back(*found);
            break;
        }
    }
    return used;
}

}  // namespace

std::vector<SoundRecipe> ReadSounds(Workshop& shop) {
    const auto files = shop.Files("sounds", ".json");
    Source all = Source::OfList({});
    std::vector<Source> sources;
    for (const auto& file : files) {
        sources.emplace_back();
        shop.Try(file.name, [&] { sources.back() = file.Read(); });
        if (const Source* own = sources.back().Find("instruments"))
            std::ranges::copy(own->items, std::back_inserter(all.items));
    }
    std::vector<SoundRecipe> recipes;
    for (std::size_t i = 0; i < files.size(); ++i) {
        const Source* list = sources[i].Find("sounds");
        std::vector<Source> sounds = list ? list->items : std::vector<Source>();
        AddLines(sources[i], sounds);
        const Source* own = sources[i].Find("instruments");
        for (Source& sound : sounds)
            for (const Source& name : std::vector(sound["names"].items)) {
                Source description;
                description["instruments"] = InstrumentsOf(sound, own ? *own : all, all);
                sound["names"] = Source::OfList({name});
                description["sounds"] = Source::OfList({sound});
                recipes.push_back({files[i].name, files[i].stem, name, description.Json()});
            }
    }
    return recipes;
}

void PackSounds(Workshop& shop) {
    const auto recipes = ReadSounds(shop);
    std::vector<std::string> sounds(recipes.size()), mistakes(recipes.size());
    {
        std::atomic<std::size_t> next = 0;
        std::vector<std::jthread> players;
        for (unsigned i = std::clamp(std::thread::hardware_concurrency(), 1u, 16u); i > 0; --i)
            players.emplace_back([&] {
                for (std::size_t at; (at = next++) < recipes.size();) {
                    try {
                        const std::string& text = recipes[at].text;
                        sounds[at] = shop.Once(text, [&] { return MakeSounds(text).at(0)->Write(); });
                    } catch (const std::exception& error) {
                        mistakes[at] = error.what();
                    }
                }
            });
    }
    for (std::size_t i = 0; i < recipes.size(); ++i)
        shop.Try(recipes[i].file, [&] {
            const auto& [file, bundle, name, text] = recipes[i];
            if (!mistakes[i].empty()) throw SourceError(file, name.line, mistakes[i]);
            shop.Add(bundle, {{name.text, "sound", std::move(sounds[i])}, file});
        });
}

}  // namespace tools
