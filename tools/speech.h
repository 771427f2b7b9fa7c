// Reads a text aloud. The same words always sound the same.
#pragma once

#include <string>
#include <vector>

#include "engine/core/fields.h"

namespace tools {

struct Speaker {
    std::string name;  // of espeak-ng's voices: "en-us+m3"
    float pace = 175;  // words a minute
    float tone = 50;   // how high, 0 to 99
    HAS_FIELDS(Speaker)
};

// `rate` samples a second, from -1 to 1. Throws JsonError if there is no such voice.
std::vector<float> Speak(const std::string& text, const Speaker& speaker, int rate);

}  // namespace tools
