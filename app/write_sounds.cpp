// Writes the content's sounds as WAV files into a folder, as players hear them: write_sounds FOLDER [NAME]
// With a NAME only those that begin so.
#include <cstdio>
#include <fstream>

#include "tools/content_builder.h"
#include "tools/synthesiser.h"

int main(int count, char** arguments) {
    if (count < 2) return std::fprintf(stderr, "write_sounds FOLDER [NAME]\n"), 2;
    const std::filesystem::path folder = arguments[1];
    const std::string named = count > 2 ? arguments[2] : "";
    std::filesystem::create_directories(folder);
    tools::ContentBuilder shop("content", folder);
    shop.ReadWeapons();
    bool isAny = false;
    for (const auto& recipe : tools::ReadSounds(shop)) {
        if (!recipe.name.text.starts_with(named)) continue;
        isAny = true;
        shop.CollectErrors(recipe.file, [&] {
            const auto sound = engine::Sound::Read(tools::MakeSounds(recipe.text).at(0)->Write());
            std::ofstream(folder / (sound->name + ".wav"), std::ios::binary) << sound->ToWav();
            std::printf("%-44s %6.2f s\n", sound->name.c_str(), sound->Seconds());
        });
    }
    for (const auto& line : shop.report.errors) std::fprintf(stderr, "%s\n", line.c_str());
    if (!isAny) std::fprintf(stderr, "no sound in ./content begins with \"%s\"\n", named.c_str());
    return isAny && shop.report.errors.empty() ? 0 : 1;
}
