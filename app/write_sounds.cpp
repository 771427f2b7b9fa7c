// Writes the sounds of content/ as WAV files into a folder: write_sounds FOLDER [NAME]
//
// With a NAME, it only writes sounds whose name starts with it. The sounds are compressed and unpacked again
// before, so that the files sound as in the game.
#include <cstdio>
#include <fstream>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

int main(int argc, char** argv) {
    if (argc < 2) return std::fprintf(stderr, "write_sounds FOLDER [NAME]\n"), 2;
    const std::filesystem::path folder = argv[1];
    const std::string prefix = argc > 2 ? argv[2] : "";
    std::filesystem::create_directories(folder);
    tools::ContentBuilder builder("content", folder);
    builder.ReadWeapons();
    bool hasMatch = false;
    for (const auto& recipe : tools::ReadSounds(builder)) {
        if (!recipe.name.text.starts_with(prefix)) continue;
        hasMatch = true;
        builder.CollectErrors(recipe.file, [&] {
            const auto sound = engine::Sound::Read(tools::MakeSounds(recipe.text).at(0)->Write());
            std::ofstream(folder / (sound->name + ".wav"), std::ios::binary) << sound->ToWav();
            std::printf("%-44s %6.2f s\n", sound->name.c_str(), sound->Seconds());
        });
    }
    for (const auto& line : builder.report.errors) std::fprintf(stderr, "%s\n", line.c_str());
    if (!hasMatch) std::fprintf(stderr, "no sound in ./content starts with \"%s\"\n", prefix.c_str());
    return hasMatch && builder.report.errors.empty() ? 0 : 1;
}
