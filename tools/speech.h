// Turns texts into speech, with the program espeak-ng.
#pragma once

#include <string>
#include <vector>

#include "engine/core/fields.h"

namespace tools {

struct Speaker {
    std::string voice;  // a voice of espeak-ng, like "en-us+m3"
    float wordsPerMinute = 175;
    float pitch = 50;  // from 0 to 99
    HAS_FIELDS(Speaker)
};

// Returns the spoken text as samples from -1 to 1, `sampleRate` of them per second. The same text always
// sounds the same. Throws a JsonError if there is no such voice, because then the JSON that describes the
// sound is wrong.
std::vector<float> SynthesiseSpeech(const std::string& text, const Speaker& speaker, int sampleRate);

}  // namespace tools
