#include <algorithm>
#include <atomic>
#include <thread>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

namespace tools {

namespace {

// What a speaker says: each line is a sound with the text in place of notes.
void AddLines(const JsonNode& file, std::vector<JsonNode>& sounds) {
    const JsonNode* speakers = file.Find("lines");
    if (!speakers) return;
    for (const JsonNode& speaker : speakers->items) {
        const JsonNode* says = speaker.Find("say");
        if (!says) continue;
        for (const auto& [name, text] : says->members) {
            JsonNode part, sound = speaker;
            part["instrument"] = JsonNode::OfText(speaker.Text("by"), text.line);
            part["say"] = text;
            sound.Remove("by");
            sound.Remove("say");
            sound["names"] = JsonNode::OfList({JsonNode::OfText(name, text.line)});
            sound["play"] = JsonNode::OfList({part});
            sounds.push_back(std::move(sound));
        }
    }
}

// Only those that it plays, so that it isn't made anew when others change.
JsonNode InstrumentsOf(const JsonNode& sound, const JsonNode& own, const JsonNode& all) {
    JsonNode used = JsonNode::OfList({});
    const JsonNode* parts = sound.Find("play");
    for (const JsonNode& part : parts ? parts->items : std::vector<JsonNode>()) {
        const std::string name = part.Text("instrument");
        const auto isIt = [&](const JsonNode& one) { return one.Text("name") == name; };
        if (std::ranges::any_of(used.items, isIt)) continue;
        for (const JsonNode* list : {&own, &all}) {
            const auto found = std::ranges::find_if(list->items, isIt);
            if (found == list->items.end()) continue;
            used.items.push_back(*found);
            break;
        }
    }
    return used;
}

}  // namespace

std::vector<SoundRecipe> ReadSounds(ContentBuilder& shop) {
    const auto files = shop.Files("sounds", ".json");
    JsonNode all = JsonNode::OfList({});
    std::vector<JsonNode> sources;
    for (const auto& file : files) {
        sources.emplace_back();
        shop.CollectErrors(file.name, [&] { sources.back() = file.Read(); });
        if (const JsonNode* own = sources.back().Find("instruments"))
            std::ranges::copy(own->items, std::back_inserter(all.items));
    }
    std::vector<SoundRecipe> recipes;
    for (std::size_t i = 0; i < files.size(); ++i) {
        const JsonNode* list = sources[i].Find("sounds");
        std::vector<JsonNode> sounds = list ? list->items : std::vector<JsonNode>();
        AddLines(sources[i], sounds);
        const JsonNode* own = sources[i].Find("instruments");
        for (JsonNode& sound : sounds)
            for (const JsonNode& name : std::vector(sound["names"].items)) {
                JsonNode description;
                description["instruments"] = InstrumentsOf(sound, own ? *own : all, all);
                sound["names"] = JsonNode::OfList({name});
                description["sounds"] = JsonNode::OfList({sound});
                recipes.push_back({files[i].name, files[i].stem, name, description.Json()});
            }
    }
    return recipes;
}

void PackSounds(ContentBuilder& shop) {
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
                        sounds[at] = shop.BuildCached(text, [&] { return MakeSounds(text).at(0)->Write(); });
                    } catch (const std::exception& error) {
                        mistakes[at] = error.what();
                    }
                }
            });
    }
    for (std::size_t i = 0; i < recipes.size(); ++i)
        shop.CollectErrors(recipes[i].file, [&] {
            const auto& [file, bundle, name, text] = recipes[i];
            if (!mistakes[i].empty()) throw SourceError(file, name.line, mistakes[i]);
            shop.Add(bundle, {{name.text, "sound", std::move(sounds[i])}, file});
        });
}

}  // namespace tools
