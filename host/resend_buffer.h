// What a line has carried, so that a broken one can be taken up again: its client has missed nothing then,
// and nothing that it asked for is done twice.
//
// - All that goes out has a number, and each frame says up to which one its client has heard everything.
//   Whoever takes the line up names the last one he knows, and all that follows goes out again. It is kept
//   for that, the newest of it; if something older is missing, the line can't go on.
// - Unreliable pushes aren't kept once they are out.
// - Clients number their calls, and after a break they call again for what wasn't answered. What had come
//   before isn't done again: its answer is among all that goes out again, or follows as soon as there is one.
//   If it is no longer kept, the line can't go on either.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <string>

namespace host {

class ResendBuffer {
public:
    struct Entry {
        std::string text;
        bool isUnreliable = false;
        bool isAnswer = false;
        std::uint64_t call = 0;    // that it answers
        std::uint64_t number = 0;  // given by Add()

        std::size_t Size() const { return text.size() + sizeof(Entry); }
    };

    // ---- what goes out ----

    void Add(Entry entry);
    std::size_t Waiting() const { return waitingBytes_; }
    // The next frame: an answer, or all the pushes up to the next one. Empty if nothing waits.
    std::string Next();
    void Sent();  // that frame
    // After a break. Answers false if something that the client lacks is no longer kept.
    bool TakeUp(std::uint64_t lastHeard);

    // ---- what comes in ----

    enum class Call { New, Known, AnswerLost };
    Call Take(std::uint64_t call);
    void Forget(std::uint64_t call);  // it wasn't worked on: the client asks again when it comes back

private:
    std::string Placed(const std::string& contents) const;

    std::deque<Entry> waiting_, flying_, sent_;  // flying: in the frame that is on its way
    std::size_t waitingBytes_ = 0, sentBytes_ = 0;
    std::uint64_t last_ = 0;             // entry
    std::uint64_t forgotten_ = 0;        // the last push that is no longer in sent_ …
    std::uint64_t forgottenAnswer_ = 0;  // … and the last call whose answer isn't
    std::uint64_t had_ = 0;              // the last call that came
    std::uint64_t hadBeforeBreak_ = 0, answersLostInBreak_ = 0;  // had_ and forgottenAnswer_, then
};

}  // namespace host
