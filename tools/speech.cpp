#include "tools/speech.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstring>
#include <optional>

namespace tools {

FIELDS(Speaker, void, voice, wordsPerMinute, pitch)

namespace {

constexpr std::size_t kWavHeaderSize = 44, kWavRateOffset = 24;  // bytes

// Starts a program, and connects its standard output to a pipe. Returns the id of the process, or -1 if the
// program can't be started.
pid_t StartProcess(std::vector<std::string> command, int outputPipe) {
    std::vector<char*> arguments;
    for (std::string& argument : command) arguments.push_back(argument.data());
    arguments.push_back(nullptr);  // marks the end

    posix_spawn_file_actions_t actions;
    posix_spawn_file_actions_init(&actions);
    posix_spawn_file_actions_adddup2(&actions, outputPipe, STDOUT_FILENO);
    pid_t process = -1;
    const int error = posix_spawnp(&process, arguments[0], &actions, nullptr, arguments.data(), environ);
    posix_spawn_file_actions_destroy(&actions);
    return error == 0 ? process : -1;
}

std::string ReadAll(int pipe) {
    std::string bytes;
    char buffer[65536];
    for (;;) {
        const ssize_t size = read(pipe, buffer, sizeof buffer);
        if (size <= 0) return bytes;
        bytes.append(buffer, static_cast<std::size_t>(size));
    }
}

struct OutputPipe {
    int readEnd, writeEnd;
};

// Creates a pipe for the output of a program. When the program starts, both ends are closed there, and only
// the copy that StartProcess() makes stays open. Throws a JsonError, to which SynthesiseSounds() adds the
// sound's name.
OutputPipe CreateOutputPipe(const std::string& program) {
    int pipeEnds[2];
    if (pipe2(pipeEnds, O_CLOEXEC) != 0) throw engine::JsonError("can't create a pipe to " + program);
    return {.readEnd = pipeEnds[0], .writeEnd = pipeEnds[1]};
}

// Waits until a process has ended, and returns whether it has succeeded. The id is -1 if the process couldn't
// be started.
bool WaitForSuccess(pid_t process) {
    int status = 0;
    return process >= 0 && waitpid(process, &status, 0) == process && status == 0;
}

// Runs a program, and returns what it writes to its standard output. Returns null if the program fails.
std::optional<std::string> RunAndReadOutput(const std::vector<std::string>& command) {
    const auto [readEnd, writeEnd] = CreateOutputPipe(command[0]);
    const pid_t process = StartProcess(command, writeEnd);
    close(writeEnd);  // otherwise, reading would never reach the end of the output
    std::string output = ReadAll(readEnd);
    close(readEnd);
    return WaitForSuccess(process) ? std::optional(std::move(output)) : std::nullopt;
}

// Lets espeak-ng speak the text, and returns the WAV file. Each text gets a new process, because in the same
// process, a text sounds different after other texts.
std::string RunEspeak(const std::string& text, const Speaker& speaker) {
    const std::string wordsPerMinute = std::to_string(static_cast<int>(speaker.wordsPerMinute));
    const std::string pitch = std::to_string(static_cast<int>(speaker.pitch));
    const std::optional<std::string> wavFile = RunAndReadOutput(
        {"espeak-ng", "--stdout", "-v", speaker.voice, "-s", wordsPerMinute, "-p", pitch, "--", text});
    if (!wavFile)
        throw engine::JsonError("espeak-ng can't say \"" + text + "\" with the voice " + speaker.voice);
    return *wavFile;
}

// Converts samples to another rate, with linear interpolation.
std::vector<float> Resample(const std::vector<std::int16_t>& source, std::uint32_t sourceRate, int rate) {
    std::vector<float> samples;
    const double step = static_cast<double>(sourceRate) / rate;
    for (double position = 0; position + 1 < static_cast<double>(source.size()); position += step) {
        const auto index = static_cast<std::size_t>(position);
        const auto fraction = static_cast<float>(position - static_cast<double>(index));
        const auto before = static_cast<float>(source[index]), after = static_cast<float>(source[index + 1]);
        samples.push_back(std::lerp(before, after, fraction) / 32768);
    }
    return samples;
}

struct WavContent {
    std::uint32_t sampleRate;
    std::vector<std::int16_t> samples;
};

// Reads a WAV file of espeak-ng, which has a header of fixed size and a single channel.
WavContent ReadWav(const std::string& file) {
    WavContent wav;
    std::memcpy(&wav.sampleRate, file.data() + kWavRateOffset, sizeof wav.sampleRate);
    wav.samples.resize((file.size() - kWavHeaderSize) / 2);
    std::memcpy(wav.samples.data(), file.data() + kWavHeaderSize, wav.samples.size() * 2);
    return wav;
}

}  // namespace

// Lets espeak-ng read the text, and converts its WAV file to the sample rate that the caller needs.
std::vector<float> SynthesiseSpeech(const std::string& text, const Speaker& speaker, int sampleRate) {
    const std::string wavFile = RunEspeak(text, speaker);
    const bool isSilent = wavFile.size() <= kWavHeaderSize;
    if (isSilent) throw engine::JsonError("espeak-ng is silent for \"" + text + "\"");
    const WavContent wav = ReadWav(wavFile);
    return Resample(wav.samples, wav.sampleRate, sampleRate);
}

}  // namespace tools
