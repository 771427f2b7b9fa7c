#include "tools/tour.h"

#include <SDL.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <ctime>
#include <optional>
#include <regex>

#include "engine/application/application.h"
#include "engine/core/files.h"
#include "engine/core/log.h"
#include "engine/core/maths.h"
#include "engine/core/text.h"
#include "engine/input/keys.h"
#include "engine/render/camera.h"
#include "engine/render/screen.h"
#include "tools/visible_widgets.h"

using namespace engine;

namespace tools {

FIELDS(TourThumb, void, on, drag)
FIELDS(TourStep, void, step, player, number, when, deed, into, clear, type, tap, drag, key, hold, rate, mouse,
       thumbs, turns, ways, until, gone, says, at, changes, sees, hears, logs, within, rest, picture)

namespace {

struct TourFile {
    std::vector<TourStep> steps;
    HAS_FIELDS(TourFile)
};
FIELDS(TourFile, void, steps)

constexpr double kTap = 0.08;    // seconds that a finger stays down
constexpr double kAnswer = 0.5;  // until something comes of a touch, before another way is tried
constexpr double kLongestFrame = 1;
constexpr double kSlowFrame = 0.03;  // of the main thread alone: others on the machine don't count

// ---- the window's events ----

void Mouse(Program& program, unsigned type, const glm::vec2& pixels) {
    glm::ivec2 points;
    SDL_GetWindowSize(program.window.Handle(), &points.x, &points.y);
    const glm::vec2 part = pixels / glm::vec2(program.window.Size());
    const int x = static_cast<int>(part.x * static_cast<float>(points.x)),
              y = static_cast<int>((1 - part.y) * static_cast<float>(points.y));
    SDL_Event event{};
    event.type = type;
    if (type == SDL_MOUSEMOTION) {
        event.motion.x = x, event.motion.y = y;
    } else {
        event.button.button = SDL_BUTTON_LEFT;
        event.button.x = x, event.button.y = y;
    }
    SDL_PushEvent(&event);
}

void Finger(Program& program, unsigned type, std::size_t number, const glm::vec2& pixels) {
    const glm::vec2 part = pixels / glm::vec2(program.window.Size());
    SDL_Event event{};
    event.type = type;
    event.tfinger.fingerId = static_cast<SDL_FingerID>(number);
    event.tfinger.x = part.x, event.tfinger.y = 1 - part.y;
    SDL_PushEvent(&event);
}

// Where the world's camera looks, in degrees to the right and up.
glm::vec2 View() {
    for (const Camera* camera : Camera::AllInDrawOrder())
        if (!camera->flat) {
            const glm::vec3 angles = ToEuler(camera->Owner().Global().rotation);
            return {angles.y, -angles.x};
        }
    return {0, 0};
}

void MoveMouse(const glm::vec2& way, int moves, const std::function<void()>& frame) {
    glm::ivec2 told(0);
    for (int move = 1; move <= moves; ++move, frame()) {
        const glm::ivec2 now = glm::round(way * static_cast<float>(move) / static_cast<float>(moves));
        SDL_Event event{};
        event.type = SDL_MOUSEMOTION;
        event.motion.xrel = now.x - told.x, event.motion.yrel = told.y - now.y;
        SDL_PushEvent(&event);
        told = now;
    }
}

void Key(int code, bool down) {
    SDL_Event event{};
    if (code >= keys::Mouse0 && code <= keys::Mouse2) {
        event.type = down ? SDL_MOUSEBUTTONDOWN : SDL_MOUSEBUTTONUP;
        event.button.button = code == keys::Mouse0 ? SDL_BUTTON_LEFT : SDL_BUTTON_RIGHT;
    } else {
        event.type = down ? SDL_KEYDOWN : SDL_KEYUP;
        event.key.keysym.sym = code;
    }
    SDL_PushEvent(&event);
}

double Clock(clockid_t which) {
    timespec time{};
    clock_gettime(which, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

std::string FileName(const std::string& text) {
    std::string name;
    for (const char letter : text) {
        if (std::isalnum(static_cast<unsigned char>(letter)))
            name += static_cast<char>(std::tolower(letter));
        else if (!name.empty() && name.back() != '-')
            name += '-';
    }
    name.resize(std::min<std::size_t>(name.size(), 60));
    while (name.ends_with('-')) name.pop_back();
    return name;
}

}  // namespace

void Tour::Frame() {
    Program& now = program();
    const double begin = Clock(CLOCK_MONOTONIC), before = Clock(CLOCK_THREAD_CPUTIME_ID);
    now.Frame();
    const double busy = Clock(CLOCK_THREAD_CPUTIME_ID) - before;
    slowest_ = std::max(slowest_, busy);
    if (busy > kSlowFrame) WriteSlow(begin, Clock(CLOCK_MONOTONIC), busy);
    const double time = now.world.clock.realTime, passed = std::clamp(time - listened_, 0.0, kLongestFrame);
    listened_ = time;
    std::ranges::copy(now.sound.Record(passed), std::back_inserter(heard_));
    std::ranges::move(std::exchange(now.sound.startedSounds, {}), std::back_inserter(begun_));
}

// For slow_frames.py, which looks up what was done meanwhile.
void Tour::WriteSlow(double begin, double end, double busy) const {
    if (std::FILE* const file = std::fopen((folder_ / "frames.txt").c_str(), "a")) {
        std::fprintf(file, "%.6f %.6f %d %.0f %s\n", begin, end, gettid(), busy * 1000, doing_.c_str());
        std::fclose(file);
    }
}

bool Tour::Heard(const std::string& sound) const {
    constexpr int kSilence = 30;
    return std::ranges::any_of(begun_, [&](const auto& name) { return name.starts_with(sound); }) &&
           std::ranges::any_of(heard_, [](int sample) { return std::abs(sample) > kSilence; });
}

std::string Tour::WhatBegan() const {
    std::string list;
    for (const std::string& name : std::set(begun_.begin(), begun_.end())) list += " " + name;
    return list;
}

void Tour::Frames(double seconds) {
    const double end = World::current->clock.realTime + seconds;
    do Frame();
    while (World::current->clock.realTime < end);
}

bool Tour::Wait(double seconds, const std::string& what, const std::function<bool()>& until) {
    for (const double end = World::current->clock.realTime + seconds; !until();) {
        if (World::current->clock.realTime >= end) {
            missed_ = what;
            return false;
        }
        Frame();
    }
    return true;
}

// What still moves is waited for, as a person would.
bool Tour::Touch(const std::string& name, const glm::vec2& drag, double seconds) {
    std::optional<glm::vec2> place, before;
    if (!Wait(seconds, "\"" + name + "\" to be touched", [&] {
            before = std::exchange(place, FindTouchPoint(name));
            return place && before && glm::distance(*place, *before) < 0.5f;
        }))
        return false;
    Mouse(program(), SDL_MOUSEMOTION, *place);
    Frames(0);
    Mouse(program(), SDL_MOUSEBUTTONDOWN, *place);
    Frames(kTap);
    const glm::vec2 way = drag * Screen::Instance().PixelsPerUnit();
    if (const int moves = static_cast<int>(glm::length(way) / 15); moves > 0)
        for (int move = 1; move <= moves; ++move) {
            Mouse(program(), SDL_MOUSEMOTION,
                  *place + way * static_cast<float>(move) / static_cast<float>(moves));
            Frames(0);
        }
    Mouse(program(), SDL_MOUSEBUTTONUP, *place + way);
    Frames(0);
    return true;
}

bool Tour::PutThumbs(const TourStep& step) {
    for (const TourThumb& thumb : step.thumbs) {
        std::optional<glm::vec2> place;
        if (!Wait(step.within, "\"" + thumb.on + "\" to be touched",
                  [&] { return bool(place = FindTouchPoint(thumb.on)); }))
            return false;
        Finger(program(), SDL_FINGERDOWN, thumbs_.size(), *place);
        thumbs_.push_back(*place);
        Frames(0), Frames(0);  // the first one brings the buttons for the others
    }
    constexpr int kMoves = 10;
    for (int move = 0; move < kMoves; ++move, Frames(0))
        for (std::size_t i = 0; i < step.thumbs.size(); ++i)
            Finger(program(), SDL_FINGERMOTION, i,
                   thumbs_[i] +=
                   step.thumbs[i].drag * Screen::Instance().PixelsPerUnit() / static_cast<float>(kMoves));
    return true;
}

void Tour::LiftThumbs() {
    for (std::size_t i = 0; i < thumbs_.size(); ++i) Finger(program(), SDL_FINGERUP, i, thumbs_[i]);
    thumbs_.clear();
}

void Tour::Press(const TourStep& step) {
    if (!held_.erase(step.key)) {
        Key(step.key, true);
        Frames(kTap);
    }
    if (step.hold)
        held_.insert(step.key);
    else
        Key(step.key, false);
}

void Tour::TryWays(const TourStep& step) {
    const auto way =
        std::ranges::find_if(step.ways, [](const auto& name) { return bool(FindVisible(name)); });
    if (way != step.ways.end())
        Touch(*way, {0, 0}, 1);
    else
        Press(step);
    Frames(kAnswer);
}

void Tour::Write(const TourStep& step) {
    for (int letter = 0; step.clear && letter < 64; ++letter)
        Key(SDLK_BACKSPACE, true), Key(SDLK_BACKSPACE, false);
    for (std::size_t at = 0; at < step.type.size();) {
        std::string letter;
        AddLetter(letter, NextLetter(step.type, at));
        SDL_Event event{};
        event.type = SDL_TEXTINPUT;
        letter.copy(event.text.text, sizeof event.text.text - 1);
        SDL_PushEvent(&event);
    }
    if (step.clear || !step.type.empty()) Frames(0);
}

bool Tour::Act(const TourStep& step) {
    LiftThumbs();
    if (!step.sees.empty() && !conditions.contains(step.sees))
        return missed_ = "a fact that nobody knows of: " + step.sees, false;
    if (!step.deed.empty()) {
        if (!actions.contains(step.deed)) return missed_ = "a deed that nobody offers: " + step.deed, false;
        actions.at(step.deed)();
    }
    if (!step.into.empty() && !Touch(step.into, {0, 0}, step.within)) return false;
    Write(step);
    if (!step.tap.empty() && !Touch(step.tap, step.drag, step.within)) return false;
    if (step.key && step.ways.empty()) Press(step);
    if (step.rate) Application::Instance().frameRate = step.rate;
    const glm::vec2 before = View();
    if (!step.thumbs.empty() && !PutThumbs(step)) return false;
    if (step.mouse != glm::vec2(0))
        MoveMouse(step.mouse, Application::Instance().frameRate / 10, [&] { Frames(0); });
    const auto hasTurned = [&] {
        constexpr float kExact = 1;
        const glm::vec2 off = View() - before - step.turns;
        return std::abs(std::remainder(off.x, 360.0f)) < kExact &&
               std::abs(std::remainder(off.y, 360.0f)) < kExact;
    };
    return step.turns == glm::vec2(0) || Wait(1, "the view to turn", hasTurned);
}

bool Tour::Await(const TourStep& step, const std::string& read) {
    const auto shows = [&](const std::string& name) { return [&name] { return bool(FindVisible(name)); }; };
    const auto leads = [&] {
        if (!FindVisible(step.gone))  // or a cut scene hides it for a moment
            return step.until.empty() || FindVisible(step.until);
        TryWays(step);
        return false;
    };
    if (!step.ways.empty() && !Wait(step.within, "a way out of \"" + step.gone + "\"", leads)) return false;
    return (step.until.empty() || Wait(step.within, "\"" + step.until + "\" to show", shows(step.until))) &&
           (step.gone.empty() ||
            Wait(step.within, "\"" + step.gone + "\" to go", std::not_fn(shows(step.gone)))) &&
           (step.says.empty() || Wait(step.within, "the text \"" + step.says + "\"",
                                      [&] { return IsTextVisible(step.says, step.at); })) &&
           (step.changes.empty() ||
            Wait(step.within, "another text of \"" + step.changes + "\" than \"" + read + "\"",
                 [&] { return FindVisible(step.changes) && TextOf(step.changes) != read; })) &&
           (step.sees.empty() || Wait(step.within, step.sees, conditions.at(step.sees))) &&
           (step.hears.empty() ||
            Wait(step.within, "the sound \"" + step.hears + "\"", [&] { return Heard(step.hears); }));
}

// The whole line has to be one of those, so that no fault hides behind some of its words.
bool Tour::TellsOfFault(const std::string& line) {
    static const std::regex harmless(
        R"(\[Info\] .*)"
        R"(|connection to http\S+ ended: .*)"
        R"(|http\S+ didn't answer: .*)"
        R"(|error: \[Info\] not fetched: \S+ 0 .*)"  // without any answer
        R"(|error: \[Info\] Hub Name : \w+ error : connection lost)"
        R"(|host: a broken connection came back too late to go on without a gap)");
    return !std::regex_match(line, harmless);
}

void Tour::Log(const std::string& line) {
    PrintLine(line);
    const std::scoped_lock lock(logMutex_);
    if (TellsOfFault(line)) logged_.push_back(line);
}

// Who throws in a callback is heard of only there, often in every frame.
std::string Tour::TakeSurprises(const std::vector<std::string>& expected) {
    const std::scoped_lock lock(logMutex_);
    std::string all;
    for (const std::string& line : std::exchange(logged_, {}))
        if (all.find(line) == all.npos &&
            std::ranges::none_of(expected, [&](const auto& words) { return line.find(words) != line.npos; }))
            all += "\n      " + line;
    return all;
}

bool Tour::Play(const TourStep& step) {
    if (step.number) steps_ = step.number - 1;
    if (!step.player.empty()) {
        others_.insert(step.player);
        heard_.clear(), begun_.clear();
        followsOther_ = true;
        TourStep theirs = step;
        theirs.number = ++steps_;
        return elsewhere(std::exchange(theirs.player, ""), ToJson(theirs));
    }
    if (!step.when.empty() && !FindVisible(step.when)) return true;
    const std::string number = Format("{0:00}", ++steps_);
    const double start = Clock(CLOCK_MONOTONIC);  // the world begins anew with the game
    if (!std::exchange(followsOther_, false)) heard_.clear(), begun_.clear();
    missed_.clear();
    slowest_ = 0, doing_ = number + " " + step.step;
    const std::string read = TextOf(step.changes);
    bool reached = Act(step) && Await(step, read);
    if (reached) Frames(step.rest);
    if (const std::string surprises = TakeSurprises(step.logs); !surprises.empty())
        reached = false, missed_ += (missed_.empty() ? "a quiet log:" : "\n    and in the log:") + surprises;
    if (const std::string hidden = DescribeHiddenWidgets(); !hidden.empty())
        reached = false,
        missed_ += (missed_.empty() ? "" : "\n    and ") + ("what the phone hides:" + hidden);
    const std::string slowest =
        slowest_ > kSlowFrame ? Format(", a frame of {0:F0} ms", slowest_ * 1000) : "";
    if (reached && !step.picture) return print(number + "  " + step.step + slowest), true;
    const std::string name = number + "-" + FileName(step.step) + (reached ? "" : "-failed"),
                      file = name + ".png";
    WriteFile(folder_ / file, program().Screenshot()->ToPng());
    if (!step.hears.empty())
        WriteFile(folder_ / (name + ".wav"), Sound("", AudioOutput::kRate, 2, heard_).ToWav());
    if (reached) {
        print(Format("{0}  {1}  ({2:F1} s{3}, {4})", number, step.step, Clock(CLOCK_MONOTONIC) - start,
                     slowest, file));
        return true;
    }
    print(number + "  FAILED: " + step.step + "\n    waited for " + missed_ + "; see " + file +
          DescribeVisibleWidgets() + "\n    what began to sound:" + WhatBegan());
    return false;
}

bool Tour::PlayAll(const std::filesystem::path& folder) {
    std::vector<std::filesystem::path> files(std::filesystem::directory_iterator(folder), {});
    std::ranges::sort(files);
    if (!std::ranges::all_of(files, [this](const auto& file) { return Play(file); })) return false;
    const auto isQuiet = [this](const std::string& player) {
        TourStep last;
        last.step = "Nothing has gone wrong since", last.player = player, last.picture = false;
        return Play(last);
    };
    return isQuiet("") && std::ranges::all_of(others_, isQuiet);
}

bool Tour::Play(const std::filesystem::path& file) {
    const auto text = ReadFile(file);
    if (!text) throw std::runtime_error("no tour in " + file.string());
    ReferenceResolver strict;  // a step whose wish nobody reads would always be reached
    strict.unknownKey = [&](std::string_view key) {
        throw std::runtime_error(file.string() + ": no step knows \"" + std::string(key) + "\"");
    };
    const auto steps = [&] {
        const ReferenceResolver::Use use(strict);
        return FromJson<TourFile>(*text).steps;
    }();
    return std::ranges::all_of(steps, [this](const TourStep& step) { return Play(step); });
}

}  // namespace tools
