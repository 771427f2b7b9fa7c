// Writes the sounds of content/ as WAV files into a folder: write_sounds FOLDER [NAME]
//
// With a NAME, it only writes sounds whose name starts with it. The sounds are compressed and unpacked again
// before, so that the files sound as in the game.
#include <cstdio>
#include <fstream>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

namespace {

// Writes one sound into a WAV file.
void WriteSoundAndPrintDuration(const std::filesystem::path& outputFolder,
                                const tools::SoundDefinition& definition) {
    const auto original =
        tools::SynthesiseSounds(definition.synthesiserInput).at(0);  // a definition makes one sound
    // The file gets the compressed sound, so that it sounds as in the game.
    const std::string compressed = original->Write();
    const auto sound = engine::Sound::Read(compressed);
    std::ofstream(outputFolder / (sound->name + ".wav"), std::ios::binary) << sound->ToWav();
    std::printf("%-44s %6.2f s\n", sound->name.c_str(), sound->Seconds());
}

// Writes a file for each sound whose name starts with the prefix. Returns false if there is none, or if one
// of them has errors.
bool WriteSoundsWithPrefix(const std::filesystem::path& outputFolder, const std::string& prefix) {
    tools::ContentBuilder builder("content", outputFolder);
    builder.GenerateWeaponSources();  // comes first, because weapons also define sounds
    bool hasMatch = false;
    for (const auto& definition : tools::ReadSoundDefinitions(builder)) {
        const std::string& name = definition.name.text;
        if (!name.starts_with(prefix)) continue;
        hasMatch = true;
        // If a sound has errors, the next one is written all the same.
        builder.RunAndCollectErrors(definition.file,
                                    [&] { WriteSoundAndPrintDuration(outputFolder, definition); });
    }
    for (const auto& line : builder.report.errors) std::fprintf(stderr, "%s\n", line.c_str());
    if (!hasMatch) std::fprintf(stderr, "no sound in ./content starts with \"%s\"\n", prefix.c_str());
    return hasMatch && builder.report.errors.empty();
}

}  // namespace

int main(int argc, char** argv) {
    if (argc < 2) {
        std::fprintf(stderr, "write_sounds FOLDER [NAME]\n");
        return 2;
    }
    std::filesystem::create_directories(argv[1]);
    return WriteSoundsWithPrefix(argv[1], argc > 2 ? argv[2] : "") ? 0 : 1;
}
