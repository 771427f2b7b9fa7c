#include <algorithm>
#include <atomic>
#include <thread>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

namespace tools {

namespace {

// Adds a sound for each text under the key "lines" of a file, which speakers say. In such a sound, the text
// stands in place of notes.
void AddSpokenLines(const JsonNode& file, std::vector<JsonNode>& sounds) {
    const JsonNode* speakers = file.Find("lines");
    if (!speakers) return;
    for (const JsonNode& speaker : speakers->items) {
        const JsonNode* lines = speaker.Find("say");
        if (!lines) continue;
        for (const auto& [name, text] : lines->members) {
            JsonNode part;  // what one instrument plays in the sound; here, the instrument is a voice
            part["instrument"] = JsonNode::MakeText(speaker.Text("by"), text.line);
            part["say"] = text;
            JsonNode sound = speaker;  // with its level, room and so on
            sound.Remove("by");
            sound.Remove("say");
            sound["names"] = JsonNode::MakeList({JsonNode::MakeText(name, text.line)});
            sound["play"] = JsonNode::MakeList({part});
            sounds.push_back(std::move(sound));
        }
    }
}

const JsonNode* FindByName(const JsonNode& list, const std::string& name) {
    const auto found =
        std::ranges::find_if(list.items, [&](const JsonNode& item) { return item.Text("name") == name; });
    return found == list.items.end() ? nullptr : &*found;
}

// Returns the instruments that a sound uses. If two files have an instrument of the same name, the one in the
// sound's own file counts. The sound's recipe, by which it is cached, contains no other instruments, so that
// the sound isn't made again when those change.
JsonNode FindUsedInstruments(const JsonNode& sound, const JsonNode& fileInstruments,
                             const JsonNode& allInstruments) {
    JsonNode used = JsonNode::MakeList({});
    const JsonNode* parts = sound.Find("play");
    if (!parts) return used;
    for (const JsonNode& part : parts->items) {
        const std::string name = part.Text("instrument");
        if (FindByName(used, name)) continue;
        const JsonNode* instrument = FindByName(fileInstruments, name);
        if (!instrument) instrument = FindByName(allInstruments, name);
        if (instrument) used.items.push_back(*instrument);
    }
    return used;
}

// Appends a recipe for each name of each sound in a file. A recipe is the complete description of a single
// sound, so that the sound can be cached until something in it changes.
void AddRecipes(const ContentBuilder::SourceFile& file, const JsonNode& source,
                const JsonNode& allInstruments, std::vector<SoundRecipe>& recipes) {
    const JsonNode *sounds = source.Find("sounds"), *instruments = source.Find("instruments");
    std::vector<JsonNode> allSounds = sounds ? sounds->items : std::vector<JsonNode>();
    AddSpokenLines(source, allSounds);
    for (JsonNode& sound : allSounds) {
        const JsonNode allNames = sound["names"];
        for (const JsonNode& name : allNames.items) {
            sound["names"] = JsonNode::MakeList({name});  // in the recipe, the sound has only this name
            JsonNode recipe;
            recipe["instruments"] =
                FindUsedInstruments(sound, instruments ? *instruments : allInstruments, allInstruments);
            recipe["sounds"] = JsonNode::MakeList({sound});
            recipes.push_back({file.name, file.stem, name, recipe.ToJson()});
        }
    }
}

struct MadeSound {
    std::string bytes;
    std::string error;  // empty if the sound could be made
};

// Makes a sound from each recipe, on several threads because that takes long. The results have the recipes'
// order.
std::vector<MadeSound> MakeAllSounds(ContentBuilder& builder, const std::vector<SoundRecipe>& recipes) {
    std::vector<MadeSound> sounds(recipes.size());
    std::atomic<std::size_t> nextSound = 0;
    const auto makeSounds = [&] {  // runs on each thread, and takes the next recipe until there is none left
        for (std::size_t i = nextSound++; i < recipes.size(); i = nextSound++) {
            const std::string& description = recipes[i].description;  // the cache's key, too
            try {
                sounds[i].bytes =
                    builder.BuildCached(description, [&] { return MakeSounds(description).at(0)->Write(); });
            } catch (const std::exception& error) {
                sounds[i].error = error.what();
            }
        }
    };
    std::vector<std::jthread> threads;
    const unsigned threadCount = std::clamp(std::thread::hardware_concurrency(), 1u, 16u);
    for (unsigned i = 0; i < threadCount; ++i) threads.emplace_back(makeSounds);
    threads.clear();  // waits until all have ended
    return sounds;
}

}  // namespace

// Returns a recipe for each name of each sound. Sounds can use the instruments of all files, so these are
// collected first.
std::vector<SoundRecipe> ReadSounds(ContentBuilder& builder) {
    const auto files = builder.Files("sounds", ".json");
    std::vector<JsonNode> sources(files.size());
    JsonNode allInstruments = JsonNode::MakeList({});
    for (std::size_t i = 0; i < files.size(); ++i) {
        builder.CollectErrors(files[i].name, [&] { sources[i] = files[i].Read(); });
        if (const JsonNode* instruments = sources[i].Find("instruments"))
            std::ranges::copy(instruments->items, std::back_inserter(allInstruments.items));
    }

    std::vector<SoundRecipe> recipes;
    for (std::size_t i = 0; i < files.size(); ++i) AddRecipes(files[i], sources[i], allInstruments, recipes);
    return recipes;
}

// Makes all sounds, and adds each of them to the bundle that is called like its source.
void PackSounds(ContentBuilder& builder) {
    const auto recipes = ReadSounds(builder);
    std::vector<MadeSound> sounds = MakeAllSounds(builder, recipes);
    for (std::size_t i = 0; i < recipes.size(); ++i)
        builder.CollectErrors(recipes[i].file, [&] {
            const auto& [file, bundle, name, description] = recipes[i];
            if (!sounds[i].error.empty()) throw SourceError(file, name.line, sounds[i].error);
            builder.Add(bundle, {{name.text, "sound", std::move(sounds[i].bytes)}, file});
        });
}

}  // namespace tools
