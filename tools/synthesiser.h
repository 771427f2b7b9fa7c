// Makes sounds from short descriptions, so that content/ needs no recordings.
//
//     { "instruments": [
//         { "name": "beep", "layers": [ { "wave": "Sine", "attack": 0.005, "decay": 0.2 } ] } ],
//       "sounds": [
//         { "names": ["door_open"],
//           "layers": [ { "wave": "Noise", "lowPassHertz": 2000, "lowPassEndHertz": 300, "decay": 0.4 } ] },
//         { "names": ["lobby_music"], "stereo": true, "loop": true, "tempo": 80, "reverbVolume": 0.3,
//           "play": [ { "instrument": "beep", "notes": ["C4+E4/2 - G4/1 A4"], "repetitions": 8 } ] } ] }
//
// A sound consists of layers or of music. A layer is one wave, whose volume, pitch and brightness change over
// time: tools/synthesiser.cpp explains the keys. Music is played by instruments, which consist of layers too.
// A note is a letter with its octave; "+" joins notes to a chord, "-" is a rest, and "x" is for drums. "/2"
// gives this note and the following ones a length of two beats, and "C3:ae" sings these vowels. A sound with
// several names is made once for each of them, a little different every time if a layer has a "variation".
//
// "say" instead of notes is a text that the instrument's speaker reads aloud. "shot" describes a gunshot by a
// few numbers. In a file of content/sounds, "lines" give a speaker many texts at once:
//
//     "lines": [ { "by": "soldier", "level": -15, "say": { "voice_a_00": "Enemy down!" } } ]
//
// The game uses a sound whose name ends in "_ptbr" for that language, and picks one at random if there are
// others that end in "_2" or "_3".
//
// The loudest moment of each sound gets the volume that its "level" asks for, and nothing clips.
#pragma once

#include <memory>
#include <string_view>
#include <vector>

#include "engine/audio/sound.h"

namespace tools {

std::vector<std::shared_ptr<engine::Sound>> SynthesiseSounds(std::string_view json);  // throws a JsonError

}  // namespace tools
