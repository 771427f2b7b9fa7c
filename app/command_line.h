// The command line of the game: options that begin with "--", most of them followed by a value.
#pragma once

#include <algorithm>
#include <filesystem>
#include <map>
#include <stdexcept>
#include <string>
#include <string_view>

class CommandLine {
public:
    static constexpr const char* kHelp = R"(play --content DIR --data DIR [OPTIONS]
  --profile NAME   play as another player on this machine
  --server URL     play on the servers at this address, and start none here
  --host           run only the servers, without a game
  --tour DIR       let the game play by itself without a window, and save screenshots in DIR
  --steps PATH     what to do in that tour: a file, or a folder of files (default: app/tour)
  --follow DIR     play another player's steps in a tour, which come from standard input
  --phone SHAPE    the screen of that tour: 1600x720, or 1600x720,96,40 to hide pixels at the left and below
)";

    // Throws the help text if an option is unknown or lacks its value.
    CommandLine(int argc, char** argv) {
        for (int i = 1; i < argc; ++i) {
            const std::string_view option = argv[i];
            if (option == "--host") {
                values_["host"] = "yes";
                continue;
            }
            const bool isKnown = std::ranges::count(kOptionsWithValue, option) > 0;
            const bool hasValue = i + 1 < argc;
            if (!isKnown || !hasValue) throw std::runtime_error(kHelp);
            values_[std::string(option.substr(2))] = argv[++i];
        }
    }

    bool Has(const std::string& option) const { return values_.contains(option); }

    // Returns an empty text if the option is missing.
    std::string operator[](const std::string& option) const { return Has(option) ? values_.at(option) : ""; }

    // Throws the help text if the option is missing.
    std::filesystem::path Path(const std::string& option) const {
        if (!Has(option)) throw std::runtime_error(kHelp);
        return std::filesystem::absolute(values_.at(option));
    }

private:
    static constexpr std::string_view kOptionsWithValue[] = {"--content", "--data",  "--profile", "--server",
                                                             "--tour",    "--steps", "--follow",  "--phone"};

    std::map<std::string, std::string> values_;  // by the option's name without "--"
};
