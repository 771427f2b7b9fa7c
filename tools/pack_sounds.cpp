#include <algorithm>
#include <atomic>
#include <thread>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

namespace tools {

namespace {

// Adds a sound for each text that a speaker says. A file lists these texts under the key "lines", grouped by
// their speaker. So this line
//
//     { "by": "soldier", "level": -17, "say": { "voice_a_00": "Enemy down!" } }
//
// becomes the sound
//
//     { "level": -17, "names": ["voice_a_00"], "play": [{ "instrument": "soldier", "say": "Enemy down!" }] }
void AddSpokenLines(const JsonNode& file, std::vector<JsonNode>& sounds) {
    const JsonNode* linesBySpeaker = file.Find("lines");
    if (!linesBySpeaker) return;
    for (const JsonNode& linesOfSpeaker : linesBySpeaker->items) {
        const JsonNode* textsByName = linesOfSpeaker.Find("say");
        if (!textsByName) continue;
        JsonNode settings = linesOfSpeaker;  // what remains are settings of the sounds, like their volume
        settings.Remove("by");
        settings.Remove("say");
        for (const auto& [name, text] : textsByName->members) {
            JsonNode part;
            part["instrument"] = JsonNode::MakeText(linesOfSpeaker.Text("by"), text.line);
            part["say"] = text;
            JsonNode sound = settings;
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
                             const JsonNode& instrumentsOfAllFiles) {
    JsonNode used = JsonNode::MakeList({});
    const JsonNode* parts = sound.Find("play");
    if (!parts) return used;
    for (const JsonNode& part : parts->items) {
        const std::string name = part.Text("instrument");
        if (FindByName(used, name)) continue;
        const JsonNode* instrument = FindByName(fileInstruments, name);
        if (!instrument) instrument = FindByName(instrumentsOfAllFiles, name);
        if (instrument) used.items.push_back(*instrument);
    }
    return used;
}

// Returns the complete description of a sound under one of its names: the sound and the instruments that it
// uses. The sound is cached by this text, until something in it changes.
std::string DescribeSingleSound(JsonNode sound, const JsonNode& name, const JsonNode& usedInstruments) {
    sound["names"] = JsonNode::MakeList({name});
    JsonNode description;
    description["instruments"] = usedInstruments;
    description["sounds"] = JsonNode::MakeList({std::move(sound)});
    return description.ToJson();
}

// Appends a recipe for each name of each sound in a file. A sound with several names is made once for each of
// them, because its random details then differ: that is how footsteps get their variants.
void AddRecipes(const ContentBuilder::SourceFile& file, const JsonNode& source,
                const JsonNode& instrumentsOfAllFiles, std::vector<SoundRecipe>& recipes) {
    const JsonNode* fileSounds = source.Find("sounds");
    std::vector<JsonNode> sounds = fileSounds ? fileSounds->items : std::vector<JsonNode>();
    AddSpokenLines(source, sounds);
    const JsonNode* instruments = source.Find("instruments");
    const JsonNode fileInstruments = instruments ? *instruments : JsonNode::MakeList({});
    for (JsonNode& sound : sounds) {
        const JsonNode usedInstruments = FindUsedInstruments(sound, fileInstruments, instrumentsOfAllFiles);
        for (const JsonNode& name : sound["names"].items)
            recipes.push_back(
                {file.name, file.stem, name, DescribeSingleSound(sound, name, usedInstruments)});
    }
}

struct MadeSound {
    std::string bytes;
    std::string error;  // empty if the sound could be made
};

// Returns the bytes of the only sound that a recipe describes, from the cache if it has been made before.
std::string MakeSingleSound(ContentBuilder& builder, const SoundRecipe& recipe) {
    return builder.BuildCached(recipe.description,
                               [&] { return MakeSounds(recipe.description).at(0)->Write(); });
}

// Makes a sound from each recipe, on several threads because that takes long. The results have the recipes'
// order. BuildCached() allows several threads, because each sound has its own key.
std::vector<MadeSound> MakeAllSounds(ContentBuilder& builder, const std::vector<SoundRecipe>& recipes) {
    std::vector<MadeSound> sounds(recipes.size());
    std::atomic<std::size_t> nextSound = 0;
    const auto runWorker = [&] {  // on each thread: makes the next sound until there is none left
        for (std::size_t i = nextSound++; i < recipes.size(); i = nextSound++) {
            try {
                sounds[i].bytes = MakeSingleSound(builder, recipes[i]);
            } catch (const std::exception& error) {
                sounds[i].error = error.what();
            }
        }
    };
    std::vector<std::jthread> threads;
    const unsigned threadCount = std::clamp(std::thread::hardware_concurrency(), 1u, 16u);
    for (unsigned i = 0; i < threadCount; ++i) threads.emplace_back(runWorker);
    threads.clear();  // waits until all have ended
    return sounds;
}

}  // namespace

// Returns the recipes of all sounds. A sound with several names, like footsteps, has a recipe for each name,
// because it is made in as many variants. Sounds can use the instruments of all files, so these are collected
// first.
std::vector<SoundRecipe> ReadSoundRecipes(ContentBuilder& builder) {
    const auto files = builder.FindSources("sounds", ".json");
    std::vector<JsonNode> sources(files.size());
    JsonNode instrumentsOfAllFiles = JsonNode::MakeList({});
    for (std::size_t i = 0; i < files.size(); ++i) {
        builder.CollectErrors(files[i].name, [&] { sources[i] = files[i].Read(); });
        if (const JsonNode* instruments = sources[i].Find("instruments"))
            std::ranges::copy(instruments->items, std::back_inserter(instrumentsOfAllFiles.items));
    }

    std::vector<SoundRecipe> recipes;
    for (std::size_t i = 0; i < files.size(); ++i)
        AddRecipes(files[i], sources[i], instrumentsOfAllFiles, recipes);
    return recipes;
}

// Makes all sounds, and adds each of them to the bundle that is called like its source.
void PackSounds(ContentBuilder& builder) {
    const auto recipes = ReadSoundRecipes(builder);
    std::vector<MadeSound> sounds = MakeAllSounds(builder, recipes);
    for (std::size_t i = 0; i < recipes.size(); ++i)
        builder.CollectErrors(recipes[i].file, [&] {
            const auto& [file, bundle, name, description] = recipes[i];
            if (!sounds[i].error.empty()) throw SourceError(file, name.line, sounds[i].error);
            builder.Add(bundle, {{name.text, "sound", std::move(sounds[i].bytes)}, file});
        });
}

}  // namespace tools
