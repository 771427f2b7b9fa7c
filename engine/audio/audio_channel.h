// A group of audio sources, such as music or effects, with a common volume and pitch.
#pragma once

namespace engine {

struct AudioChannel {
    float volume = 1;  // multiplied with the volume of each source
    float pitch = 1;   // multiplied with the pitch of each source

    static AudioChannel& Get(int number);  // see AudioSource::channel
};

}  // namespace engine
