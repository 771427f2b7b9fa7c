// Makes sounds from short descriptions, so that content/ holds no recordings.
//
//     { "instruments": [
//         { "name": "beep", "layers": [ { "wave": "Sine", "attack": 0.005, "fade": 0.2 } ] } ],
//       "sounds": [
//         { "names": ["door_open"], "layers": [ { "wave": "Noise", "high": 2000, "highTo": 300, "fade": 0.4 }
//         ] }, { "names": ["lobby_music"], "stereo": true, "loop": true, "tempo": 80, "room": 0.3,
//           "play": [ { "instrument": "beep", "notes": ["C4+E4/2 - G4/1 A4"], "times": 8 } ] } ] }
//
// A sound is made of layers, each one wave with its own course of loudness, pitch and brightness, or of
// instruments (layers too) that play notes: a name with its octave, "+" for chords, "-" for a pause, "x" for
// drums; "/2" lasts two beats, as do the notes after it; "C3:ae" sings these vowels. A sound with several
// names is drawn once for each, a little different every time where a layer says "vary".
//
// "say" in place of notes is read aloud by the instrument's speaker, and a "shot" is what a few numbers make of
// it. In a file of content/sounds, "lines" give a speaker many texts at once:
//
//     "lines": [ { "by": "soldier", "level": -15, "say": { "voice_a_00": "Enemy down!" } } ]
//
// A name with "_ptbr" at its end is heard in that language, one with "_2" or "_3" is another take: the game
// picks any.
//
// However it is made, the loudest moment of a sound has the level it asks for, and nothing clips.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "engine/audio/sound.h"

namespace tools {

std::vector<std::shared_ptr<engine::Sound>> MakeSounds(std::string_view description);  // throws JsonError

}  // namespace tools
