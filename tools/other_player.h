// Another player of a tour, in which the game plays by itself. The other player's game runs in a second
// process, and gets the steps to play as lines of text.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace tools {

class OtherPlayerProcess {
public:
    explicit OtherPlayerProcess(std::vector<std::string> command);  // the program and its arguments
    ~OtherPlayerProcess();
    OtherPlayerProcess(const OtherPlayerProcess&) = delete;

    // Sends a step of the tour to the other player's process, and prints what the process prints until the
    // step is finished. Returns whether the step has succeeded. Meanwhile, `runFrame` runs this player's game
    // frame by frame.
    bool PlayStep(const std::string& step, const std::function<void()>& runFrame,
                  const std::function<void(const std::string& line)>& print);

    // Ends the other player's process, which can be done once. Returns false if the process has failed or had
    // to be killed.
    bool Stop();

    // For the program in the second process: plays the steps from its standard input until that is closed.
    static void PlayStepsFromInput(const std::function<bool(const std::string& step)>& play,
                                   const std::function<void()>& runFrame);

private:
    int socket_ = -1;  // connected to the process's standard input and output; -1 after Stop()
    int processId_ = -1;
    std::string buffer_;  // text that isn't a whole line yet
};

}  // namespace tools
