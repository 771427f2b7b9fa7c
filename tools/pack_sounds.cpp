#include <algorithm>
#include <atomic>
#include <thread>

#include "tools/synthesiser.h"
#include "tools/workshop.h"

namespace tools {

namespace {

// One name on its own, so that only what changed is played again.
struct Job {
    std::string file, bundle;
    Source name;
    std::string recipe, sound, mistake;
};

void Collect(const Workshop::File& file, std::vector<Job>& jobs) {
    const Source source = file.Read();
    const Source* sounds = source.Find("sounds");
    if (!sounds) throw SourceError(file.name, 1, "no \"sounds\"");
    for (Source sound : sounds->items)
        for (const Source& name : std::vector(sound["names"].items)) {
            Source description;
            if (const Source* instruments = source.Find("instruments"))
                description["instruments"] = *instruments;
            sound["names"] = Source::OfList({name});
            description["sounds"] = Source::OfList({sound});
            jobs.push_back({file.name, file.stem, name, description.Json(), {}, {}});
        }
}

void Play(Workshop& shop, Job& job) {
    try {
        job.sound = shop.Once(job.recipe, [&] { return MakeSounds(job.recipe).at(0)->Write(); });
    } catch (const std::exception& error) {
        job.mistake = error.what();
    }
}

}  // namespace

void PackSounds(Workshop& shop) {
    std::vector<Job> jobs;
    for (const auto& file : shop.Files("sounds", ".json")) shop.Try(file.name, [&] { Collect(file, jobs); });
    {
        std::atomic<std::size_t> next = 0;
        std::vector<std::jthread> players;
        for (unsigned i = std::clamp(std::thread::hardware_concurrency(), 1u, 16u); i > 0; --i)
            players.emplace_back([&] {
                for (std::size_t job; (job = next++) < jobs.size();) Play(shop, jobs[job]);
            });
    }
    for (Job& job : jobs)
        shop.Try(job.file, [&] {
            if (!job.mistake.empty()) throw SourceError(job.file, job.name.line, job.mistake);
            shop.Add(job.bundle, {{job.name.text, "sound", std::move(job.sound)}, job.file});
        });
}

}  // namespace tools
