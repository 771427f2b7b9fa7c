#include <algorithm>
#include <atomic>
#include <thread>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

namespace tools {

namespace {

// Returns a sound in which a speaker says a text. For the synthesiser, a speaker is an instrument.
JsonNode MakeVoiceLine(const std::string& name, const std::string& speaker, const JsonNode& text,
                       const JsonNode& settings) {
    JsonNode part;
    part["instrument"] = JsonNode::MakeText(speaker, text.line);
    part["say"] = text;
    JsonNode sound = settings;
    sound["names"] = JsonNode::MakeList({JsonNode::MakeText(name, text.line)});
    sound["play"] = JsonNode::MakeList({part});
    return sound;
}

// Returns a sound for each text that a speaker says. A sound file lists these texts under the key "lines",
// grouped by their speaker. So this group
//
//     { "by": "soldier", "level": -17, "say": { "voice_a_00": "Enemy down!" } }
//
// becomes the sound
//
//     { "level": -17, "names": ["voice_a_00"], "play": [{ "instrument": "soldier", "say": "Enemy down!" }] }
std::vector<JsonNode> MakeVoiceLines(const JsonNode& soundFile) {
    std::vector<JsonNode> sounds;
    const JsonNode* speakerGroups = soundFile.Find("lines");
    if (!speakerGroups) return sounds;
    for (const JsonNode& speakerGroup : speakerGroups->items) {
        const JsonNode* textsByName = speakerGroup.Find("say");
        if (!textsByName) continue;
        const std::string speaker = speakerGroup.Text("by");
        JsonNode settings = speakerGroup;  // what remains are settings of the sounds, like their volume
        settings.Remove("by");
        settings.Remove("say");
        for (const auto& [name, text] : textsByName->members)
            sounds.push_back(MakeVoiceLine(name, speaker, text, settings));
    }
    return sounds;
}

const JsonNode* FindByName(const JsonNode& list, const std::string& name) {
    const auto found =
        std::ranges::find_if(list.items, [&](const JsonNode& item) { return item.Text("name") == name; });
    return found == list.items.end() ? nullptr : &*found;
}

// Returns an instrument, or null. If several files have an instrument of this name, the one in the sound's
// own file counts.
const JsonNode* FindInstrument(const std::string& name, const JsonNode& instrumentsOfSameFile,
                               const JsonNode& instrumentsOfAllFiles) {
    const JsonNode* ownInstrument = FindByName(instrumentsOfSameFile, name);
    return ownInstrument ? ownInstrument : FindByName(instrumentsOfAllFiles, name);
}

// Returns the instruments that a sound uses. A sound is made again when the result changes, so instruments
// that it doesn't use are left out.
JsonNode FindUsedInstruments(const JsonNode& sound, const JsonNode& instrumentsOfSameFile,
                             const JsonNode& instrumentsOfAllFiles) {
    JsonNode usedInstruments = JsonNode::MakeList({});
    const JsonNode* parts = sound.Find("play");
    if (!parts) return usedInstruments;
    for (const JsonNode& part : parts->items) {
        const std::string name = part.Text("instrument");
        if (FindByName(usedInstruments, name)) continue;
        const JsonNode* instrument = FindInstrument(name, instrumentsOfSameFile, instrumentsOfAllFiles);
        if (instrument)
            usedInstruments.items.push_back(*instrument);  // else SynthesiseSounds() reports the error
    }
    return usedInstruments;
}

// Returns the synthesiser's input for a sound under one of its names: JSON with the sound and the instruments
// that it uses. This text is also the key by which the sound is cached.
std::string SynthesiserInput(JsonNode sound, const JsonNode& name, const JsonNode& usedInstruments) {
    sound["names"] = JsonNode::MakeList({name});
    JsonNode description;
    description["instruments"] = usedInstruments;
    description["sounds"] = JsonNode::MakeList({std::move(sound)});
    return description.ToJson();
}

// Returns the list under a key of a source, or an empty list if the key is missing.
JsonNode FindListOrEmpty(const JsonNode& source, const char* key) {
    const JsonNode* list = source.Find(key);
    return list ? *list : JsonNode::MakeList({});
}

std::vector<JsonNode> FindSoundsAndVoiceLines(const JsonNode& fileContent) {
    std::vector<JsonNode> sounds = FindListOrEmpty(fileContent, "sounds").items;
    std::ranges::move(MakeVoiceLines(fileContent), std::back_inserter(sounds));
    return sounds;
}

// Appends one definition for each name of each sound in a file. The name is the seed of the random details, so
// a sound with several names, like footsteps, gets several variants.
void AddSoundDefinitions(const ContentBuilder::SourceFile& file, const JsonNode& fileContent,
                         const JsonNode& instrumentsOfAllFiles, std::vector<SoundDefinition>& definitions) {
    const JsonNode instrumentsOfSameFile = FindListOrEmpty(fileContent, "instruments");
    for (const JsonNode& sound : FindSoundsAndVoiceLines(fileContent)) {
        const JsonNode usedInstruments =
            FindUsedInstruments(sound, instrumentsOfSameFile, instrumentsOfAllFiles);
        const JsonNode names = FindListOrEmpty(sound, "names");
        for (const JsonNode& name : names.items)
            definitions.push_back({.file = file.nameInErrors,
                                   .bundle = file.stem,
                                   .name = name,
                                   .synthesiserInput = SynthesiserInput(sound, name, usedInstruments)});
    }
}

struct SoundResult {
    std::string bytes;
    std::string error;  // empty if the sound could be made
};

// Returns the bytes of the sound that a definition describes, from the cache if the sound has been made
// before. Several threads can call this at once for different definitions.
std::string MakeSingleSound(ContentBuilder& builder, const SoundDefinition& definition) {
    return builder.BuildCached(definition.synthesiserInput,
                               [&] { return SynthesiseSounds(definition.synthesiserInput).at(0)->Write(); });
}

// Synthesises a sound from each definition, on several threads because that takes long. The results have the
// order of the definitions. They include the errors, because an exception that leaves a thread would end the
// program.
std::vector<SoundResult> MakeAllSounds(ContentBuilder& builder,
                                       const std::vector<SoundDefinition>& definitions) {
    std::vector<SoundResult> sounds(definitions.size());
    std::atomic<std::size_t> nextSound = 0;
    // Each thread makes the next sound, until none is left. MakeSingleSound() may run on all threads at once.
    const auto makeRemainingSounds = [&] {
        for (std::size_t i = nextSound++; i < definitions.size(); i = nextSound++) {
            try {
                sounds[i].bytes = MakeSingleSound(builder, definitions[i]);
            } catch (const std::exception& error) {
                sounds[i].error = error.what();
            }
        }
    };
    std::vector<std::jthread> threads;
    const unsigned threadCount = std::clamp(std::thread::hardware_concurrency(), 1u, 16u);
    for (unsigned i = 0; i < threadCount; ++i) threads.emplace_back(makeRemainingSounds);
    threads.clear();  // waits until all have ended
    return sounds;
}

// Returns the JSON of each file. For a file with errors, this is null, which has no sounds.
std::vector<JsonNode> ReadSoundFiles(ContentBuilder& builder,
                                     const std::vector<ContentBuilder::SourceFile>& files) {
    std::vector<JsonNode> contents(files.size());
    for (std::size_t i = 0; i < files.size(); ++i)
        builder.RunAndCollectErrors(files[i].nameInErrors, [&] { contents[i] = files[i].Read(); });
    return contents;
}

JsonNode CollectInstruments(const std::vector<JsonNode>& fileContents) {
    JsonNode allInstruments = JsonNode::MakeList({});
    for (const JsonNode& content : fileContents)
        if (const JsonNode* instruments = content.Find("instruments"))
            std::ranges::copy(instruments->items, std::back_inserter(allInstruments.items));
    return allInstruments;
}

}  // namespace

// Returns the definitions from which the synthesiser makes all sounds.
std::vector<SoundDefinition> ReadSoundDefinitions(ContentBuilder& builder) {
    const auto files = builder.FindSources("sounds", ".json");
    const std::vector<JsonNode> contents = ReadSoundFiles(builder, files);
    const JsonNode instrumentsOfAllFiles = CollectInstruments(contents);  // each sound can use all of them
    std::vector<SoundDefinition> definitions;
    for (std::size_t i = 0; i < files.size(); ++i)
        AddSoundDefinitions(files[i], contents[i], instrumentsOfAllFiles, definitions);
    return definitions;
}

// Makes all sounds, and adds each of them to the bundle that is called like its source.
void PackSounds(ContentBuilder& builder) {
    const auto definitions = ReadSoundDefinitions(builder);
    std::vector<SoundResult> sounds = MakeAllSounds(builder, definitions);
    for (std::size_t i = 0; i < definitions.size(); ++i)
        builder.RunAndCollectErrors(definitions[i].file, [&] {
            const auto& [file, bundle, name, description] = definitions[i];
            if (!sounds[i].error.empty()) throw SourceError(file, name.line, sounds[i].error);
            builder.Add(bundle, {{name.text, "sound", std::move(sounds[i].bytes)}, file});
        });
}

}  // namespace tools
