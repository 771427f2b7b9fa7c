#include "tools/speech.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstring>

namespace tools {

FIELDS(Speaker, void, name, pace, tone)

namespace {

// A program of its own, and a new one for each text: within one, what was said before colours what comes
// next.
std::string Said(const std::string& text, const Speaker& speaker) {
    std::string words[] = {"espeak-ng", "--stdout",
                           "-v",        speaker.name,
                           "-s",        std::to_string(static_cast<int>(speaker.pace)),
                           "-p",        std::to_string(static_cast<int>(speaker.tone)),
                           "--",        text};
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);

    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) throw engine::JsonError("no pipe to hear espeak-ng through");
    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    pid_t process = 0;
    const bool speaks =
        posix_spawnp(&process, words[0].c_str(), &actions, nullptr, arguments.data(), environ) == 0;
    posix_spawn_file_actions_destroy(&actions);
    close(ends[1]);
    std::string wave;
    char part[65536];
    for (ssize_t size; speaks && (size = read(ends[0], part, sizeof part)) > 0;)
        wave.append(part, static_cast<std::size_t>(size));
    close(ends[0]);
    int result = 0;
    if (!speaks || waitpid(process, &result, 0) != process || result != 0)
        throw engine::JsonError("espeak-ng can't say \"" + text + "\" as " + speaker.name);
    return wave;
}

}  // namespace

std::vector<float> Speak(const std::string& text, const Speaker& speaker, int rate) {
    constexpr std::size_t kHeader = 44, kRateAt = 24;
    const std::string wave = Said(text, speaker);
    if (wave.size() <= kHeader) throw engine::JsonError("espeak-ng says nothing for \"" + text + "\"");
    std::uint32_t spokenRate;
    std::memcpy(&spokenRate, wave.data() + kRateAt, sizeof spokenRate);
    std::vector<std::int16_t> spoken((wave.size() - kHeader) / 2);
    std::memcpy(spoken.data(), wave.data() + kHeader, spoken.size() * 2);

    std::vector<float> samples;
    const double step = static_cast<double>(spokenRate) / rate;
    for (double at = 0; at + 1 < static_cast<double>(spoken.size()); at += step) {
        const auto before = static_cast<std::size_t>(at);
        const auto part = static_cast<float>(at - static_cast<double>(before));
        samples.push_back(
            std::lerp(static_cast<float>(spoken[before]), static_cast<float>(spoken[before + 1]), part) /
            32768);
    }
    return samples;
}

}  // namespace tools
