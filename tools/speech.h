// Turns texts into speech, with the program espeak-ng.
#pragma once

#include <string>
#include <vector>

#include "engine/core/fields.h"

namespace tools {

struct Speaker {
    std::string name;  // a voice of espeak-ng, like "en-us+m3"
    float pace = 175;  // words per minute
    float tone = 50;   // pitch, from 0 to 99
    HAS_FIELDS(Speaker)
};

// Returns samples from -1 to 1, so many per second. The same text always sounds the same. Throws a JsonError
// if there is no such voice.
std::vector<float> SynthesiseSpeech(const std::string& text, const Speaker& speaker, int sampleRate);

}  // namespace tools
