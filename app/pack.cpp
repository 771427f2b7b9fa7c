// Packs the game's content for the content server: pack CONTENT OUT
#include "tools/pack.h"

#include <cstdio>

// Packs the folder CONTENT into the folder OUT. Returns 1 if the content has errors.
int main(int argc, char** argv) {
    if (argc != 3) {
        std::fprintf(stderr, "pack CONTENT OUT\n");
        return 2;
    }
    try {
        const tools::PackReport report = tools::Pack(argv[1], argv[2]);
        for (const auto& warning : report.warnings) std::fprintf(stderr, "%s\n", warning.c_str());
        for (const auto& error : report.errors) std::fprintf(stderr, "%s\n", error.c_str());
        return report.errors.empty() ? 0 : 1;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
