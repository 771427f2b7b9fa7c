// Volume and pitch for all sources that name the same channel.
#pragma once

namespace engine {

struct AudioChannel {
    float volume = 1;
    float pitch = 1;

    static AudioChannel& Of(int number);
};

}  // namespace engine
