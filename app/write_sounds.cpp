// Writes the sounds of content/sounds as WAV files into a folder, to listen to them: write_sounds FOLDER NAME
// With a NAME only those that begin so.
#include <cstdio>
#include <fstream>

#include "tools/sources.h"
#include "tools/synthesiser.h"

int main(int count, char** arguments) {
    if (count < 2) return std::fprintf(stderr, "write_sounds FOLDER\n"), 2;
    const std::filesystem::path folder = arguments[1];
    const std::string named = count > 2 ? arguments[2] : "";
    std::filesystem::create_directories(folder);
    try {
        for (const auto& file : std::filesystem::directory_iterator("content/sounds")) {
            for (const auto& sound : tools::MakeSounds(tools::ReadFile(file.path()), named)) {
                std::ofstream(folder / (sound->name + ".wav"), std::ios::binary) << sound->ToWav();
                std::printf("%-44s %6.2f s\n", sound->name.c_str(), sound->Seconds());
            }
        }
    } catch (const std::exception& error) {
        return std::fprintf(stderr, "%s\n", error.what()), 1;
    }
}
