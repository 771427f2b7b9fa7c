// Plays the program by itself, through the same window events that a person causes.
//
//     {"steps": [{"step": "A new player takes a name", "into": "nickname", "type": "Heron_7"},
//                {"step": "and is in the lobby", "tap": "okay", "until": "lobbymain"}]}
//
// A step does what it says in the order of the fields below, then waits for what should come of it, and takes
// a picture.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "engine/application/program.h"
#include "engine/core/vector_field.h"

namespace tools {

struct TourThumb {
    std::string on;  // as `tap`
    glm::vec2 drag{0, 0};
    HAS_FIELDS(TourThumb)
};

struct TourStep {
    std::string step;      // one line about it
    std::string player;    // another one on this machine does it; none is the first
    int number = 0;        // none: the next one
    std::string when;      // left out unless this object shows
    std::string deed;      // one that the program offers: "restart"
    std::string into;      // an input that is touched first
    bool clear = false;    // what stood in it goes
    std::string type;      // this is typed
    std::string tap;       // the name of an object, or the end of its path: "mail/close"
    glm::vec2 drag{0, 0};  // from there, in units
    int key = 0;           // as SDL numbers it, left Shift 1073742049; mouse buttons as engine/input/keys.h
    bool hold = false;     // it stays down until it is named again

    int rate = 0;           // frames a second from now on
    glm::vec2 mouse{0, 0};  // a locked mouse moves so far, in its own steps, within a tenth of a second
    std::vector<TourThumb> thumbs;  // come down one after another and drag at once, until the next step
    glm::vec2 turns{0, 0};          // by how many degrees this must turn the view, to the right and up

    // As long as what should go shows, whichever of these shows is touched, or else the key pressed.
    std::vector<std::string> ways;

    std::string until;    // an object that shows at the end
    std::string gone;     // one that doesn't
    std::string says;     // a text that is to be read …
    std::string at;       // … there; none is anywhere
    std::string changes;  // an object whose text must be another one than before
    std::string sees;     // a fact that the program can tell: see `conditions`
    std::string hears;  // a sound that begins, or the start of its name; what is heard is kept in a file, too
    std::vector<std::string> logs;  // lines of the log with these words are no surprise; others fail the step
    float within = 20;              // seconds, for each of these waits
    float rest = 0.5f;              // seconds until the picture is taken
    bool picture = true;
    HAS_FIELDS(TourStep)
};

class Tour {
public:
    std::map<std::string, std::function<void()>> actions;
    std::map<std::string, std::function<bool()>> conditions;  // what no widget shows
    std::function<engine::Program&()> program;                // a restart makes another one
    std::function<void(const std::string& line)> print;
    std::function<bool(const std::string& player, const std::string& step)> elsewhere;

    explicit Tour(std::filesystem::path folder) : folder_(std::move(folder)) {}  // for the pictures

    // Answers whether all steps were reached. The first that isn't ends it and says what was on screen.
    bool Play(const std::filesystem::path& file);
    bool Play(const TourStep& step);
    bool PlayAll(const std::filesystem::path& folder);  // its tours in the order of their names

    void Frame();  // one of the program, with its sounds

    void Log(const std::string& line);  // the program's and the servers' lines come here, from any thread
    static bool TellsOfFault(const std::string& line);  // news and broken lines are none

private:
    void Frames(double seconds);
    bool Wait(double seconds, const std::string& what, const std::function<bool()>& until);
    bool Act(const TourStep& step);
    void Write(const TourStep& step);
    bool Await(const TourStep& step, const std::string& read);  // what `changes` said before
    bool Touch(const std::string& name, const glm::vec2& drag, double seconds);
    bool PutThumbs(const TourStep& step);
    void LiftThumbs();
    void Press(const TourStep& step);
    void TryWays(const TourStep& step);
    bool Heard(const std::string& sound) const;
    std::string WhatBegan() const;
    void WriteSlow(double begin, double end, double busy) const;
    std::string TakeSurprises(const std::vector<std::string>& expected);

    std::filesystem::path folder_;
    int steps_ = 0;
    std::set<std::string> others_;   // who took part
    std::set<int> held_;             // keys
    std::vector<glm::vec2> thumbs_;  // where they are, in pixels
    std::string missed_;             // what it waited for in vain
    std::mutex logMutex_;
    std::vector<std::string> logged_;  // since the last step

    double slowest_ = 0;  // seconds that a frame of this step kept the main thread busy
    std::string doing_;

    double listened_ = 0;        // until when, in real time
    bool followsOther_ = false;  // what another one did may be heard at once, and belongs to the next step
    std::vector<std::int16_t> heard_;
    std::vector<std::string> begun_;
};

}  // namespace tools
