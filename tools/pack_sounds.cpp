#include "tools/synthesiser.h"
#include "tools/workshop.h"

namespace tools {

// Each name on its own, so that only what changed is drawn again.
void PackSounds(Workshop& shop) {
    for (const auto& file : shop.Files("sounds", ".json"))
        shop.Try(file.name, [&] {
            const Source source = ParseSource(file.name, ReadFile(file.path));
            const Source* sounds = source.Find("sounds");
            if (!sounds) throw SourceError(file.name, 1, "no \"sounds\"");
            for (Source sound : sounds->items) {
                for (const Source& name : sound["names"].items) {
                    Source description;
                    description.kind = Source::Kind::Object;
                    if (const Source* instruments = source.Find("instruments"))
                        description["instruments"] = *instruments;
                    Source alone = sound;
                    alone["names"] = Source::OfList({name});
                    description["sounds"] = Source::OfList({alone});
                    shop.Try(file.name, [&] {
                        const std::string recipe = description.Json();
                        const auto make = [&]() -> std::string {
                            try {
                                return MakeSounds(recipe).at(0)->Write();
                            } catch (const std::exception& error) {
                                throw SourceError(file.name, name.line, error.what());
                            }
                        };
                        shop.Add(file.stem, {{name.text, "sound", shop.Once(recipe, make)}, file.name});
                    });
                }
            }
        });
}

}  // namespace tools
