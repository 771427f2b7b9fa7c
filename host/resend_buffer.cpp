#include "host/resend_buffer.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace host {

namespace {
constexpr std::size_t kHistory =
    256 * 1024;  // of what was sent: more than can be on the way in a broken line
constexpr std::size_t kLargestFrame = 64 * 1024;
}  // namespace

// ---- what goes out ----

void ResendBuffer::Add(Entry entry) {
    entry.number = ++last_;
    waitingBytes_ += entry.text.size();
    waiting_.push_back(std::move(entry));
}

std::string ResendBuffer::Next() {
    if (waiting_.empty()) return "";
    std::string pushes;
    while (!waiting_.empty() && pushes.size() < kLargestFrame) {
        Entry& entry = waiting_.front();
        if (entry.isAnswer && !flying_.empty()) break;
        waitingBytes_ -= entry.text.size();
        flying_.push_back(std::move(entry));
        waiting_.pop_front();
        if (flying_.back().isAnswer) return Placed(flying_.back().text);
        pushes += pushes.empty() ? "" : ",";
        pushes += flying_.back().text;
    }
    return Placed("\"M\":[" + pushes + "]");
}

std::string ResendBuffer::Placed(const std::string& contents) const {
    return "{\"C\":\"" + std::to_string(flying_.back().number) + "\"," + contents + "}";
}

void ResendBuffer::Sent() {
    for (auto& entry : flying_) {
        if (entry.isUnreliable) continue;
        sentBytes_ += entry.Size();
        sent_.push_back(std::move(entry));
    }
    flying_.clear();
    for (; sentBytes_ > kHistory; sent_.pop_front()) {
        sentBytes_ -= sent_.front().Size();
        if (sent_.front().isAnswer)
            forgottenAnswer_ = sent_.front().call;
        else
            forgotten_ = sent_.front().number;
    }
}

bool ResendBuffer::TakeUp(std::uint64_t lastHeard) {
    if (lastHeard < forgotten_) return false;
    hadBeforeBreak_ = had_;
    answersLostInBreak_ = forgottenAnswer_;
    std::deque<Entry> again = std::exchange(sent_, {});
    sentBytes_ = 0;
    for (auto* more : {&flying_, &waiting_}) std::move(more->begin(), more->end(), std::back_inserter(again));
    flying_.clear();
    std::erase_if(again, [lastHeard](const Entry& entry) { return entry.number <= lastHeard; });
    waiting_ = std::move(again);
    waitingBytes_ = 0;
    for (const auto& entry : waiting_) waitingBytes_ += entry.text.size();
    return true;
}

// ---- what comes in ----

ResendBuffer::Call ResendBuffer::Take(std::uint64_t call) {
    had_ = std::max(had_, call);
    if (call == 0 || call > hadBeforeBreak_) return Call::New;
    return call <= answersLostInBreak_ ? Call::AnswerLost : Call::Known;
}

void ResendBuffer::Forget(std::uint64_t call) {
    had_ = std::min(had_, call - 1);
    hadBeforeBreak_ = std::min(hadBeforeBreak_, had_);
}

}  // namespace host
