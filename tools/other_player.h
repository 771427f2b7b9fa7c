// Another player of a tour: the same program in a process of its own, told what to do line by line.
#pragma once

#include <functional>
#include <string>
#include <vector>

namespace tools {

class OtherPlayer {
public:
    explicit OtherPlayer(std::vector<std::string> command);  // the program and its words
    ~OtherPlayer();
    OtherPlayer(const OtherPlayer&) = delete;

    // Hands it a step and passes on what it prints, until it is done. Answers whether it reached it.
    bool Play(const std::string& step, const std::function<void()>& meanwhile,
              const std::function<void(const std::string& line)>& print);

    bool End();  // answers whether it did so without a fault

    // The other side: plays the steps that come in, one a line, until there are no more.
    static void Follow(const std::function<bool(const std::string& step)>& play,
                       const std::function<void()>& meanwhile);

private:
    int line_ = -1;  // to and from its standard input and output
    int process_ = -1;
    std::string read_;
};

}  // namespace tools
