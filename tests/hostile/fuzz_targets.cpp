/*
 * Holds a table that pairs each parser with valid samples for it, and the two entry points through
 * which libFuzzer uses that table. The readers take raw bytes and report damage by an exception;
 * RunFuzzTarget swallows it, so that only worse failures stand out. Some parsers need
 * surroundings, such as a bundle header, a file on disk or a loaded controller, and their readers
 * build these first. For libFuzzer, the initialiser has to choose a target and create the world
 * before the first input arrives, because each input goes to the chosen target without a further
 * check.
 */
#include "tests/hostile/fuzz_targets.h"

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "engine/animation/animation_controller.h"
#include "engine/assets/asset_kind.h"
#include "engine/assets/bundle.h"
#include "engine/assets/font.h"
#include "engine/assets/manifest.h"
#include "engine/assets/material.h"
#include "engine/assets/mesh.h"
#include "engine/assets/settings.h"
#include "engine/assets/template.h"
#include "engine/assets/texture.h"
#include "engine/audio/sound.h"
#include "engine/core/cipher.h"
#include "engine/core/date.h"
#include "engine/core/files.h"
#include "engine/core/json_path.h"
#include "engine/core/log.h"
#include "engine/core/text.h"
#include "engine/navigation/nav_mesh.h"
#include "engine/net/hub_protocol.h"
#include "engine/net/url.h"
#include "engine/scene/world.h"

using namespace engine;

namespace {

using Samples = std::vector<std::string>;

// Has one case of many kinds: an inactive child, a component given as an object and one given as a
// list, a call with arguments, and an include with changes. The include names the page itself, so
// reading it leads back to this same text.
constexpr char kLayout[] = R"({"name": "page", "layer": "UI", "position": [0, 300, 0], "children": [
  {"name": "row", "active": false, "Sprite": {"name": "gold", "colour": "#ff8800", "right": ["..", 1, -16]},
   "Button": {"onClick": ["Open", 3, "x", ".."]}},
  {"include": "page", "name": "again", "change": {"row": {"Sprite": {"size": [1e9, -4]}}, "none": null}},
  {"BoxCollider": [{"size": [1, 2, 3]}, {"isTrigger": true}], "Label": {"text": "[b]Hi[/b]", "fit": "Wrap"}}]})";
// Also serves as the base that ReadOverride needs. Its clip Walk has a namesake in kClips, so the
// override has something to replace.
constexpr char kController[] = R"({"parameters": [{"name": "Speed", "type": "Float", "value": 0.5}],
  "layers": [{"name": "Body", "states": [{"name": "Idle", "next": [{"to": "Walk", "when": ["Speed > 1"]}]},
    {"name": "Walk", "then": "Idle", "x": "Speed", "y": "Speed", "blend": [{"clip": "Idle", "x": 1}, {"clip": "Walk"}]}]}],
  "clips": [{"name": "Idle", "seconds": 2, "loop": true}, {"name": "Walk", "seconds": 0.3}]})";
// One key refers to a pose by name and the other has its numbers in place, with three for the arm
// and six for the leg, so that both ways of writing a key are read.
constexpr char kClips[] = R"({"poses": {"hold": {"arm": [-60, 20, 0]}}, "clips": [
  {"name": "Walk", "seconds": 0.3, "events": [[0, "Step", 1, "a"]],
   "keys": [{"at": 0, "pose": "hold"}, {"at": 0.15, "leg": [1, 2, 3, 4, 5, 6]}]}]})";
// The Read functions return different types, while FuzzTarget wants a plain function that returns
// nothing. This gives them one signature and drops the result.
template <class T>
void ReadAs(std::string_view bytes) {
    T::Read(bytes);
}

// A message with fields of all types, as messages of the game have them.
struct Record {
    int integer = 0;
    std::uint8_t byte = 0;
    double real = 0;
    bool flag = false;
    std::string text;
    std::vector<std::string> list;
    HAS_FIELDS(Record)
};
// The base, the list and the single member let damage reach records in all three positions.
struct Message : Record {
    std::vector<Record> records;
    Record nested;
    HAS_FIELDS(Message)
};
// The second argument is the base whose fields come along, or void without one.
FIELDS(Record, void, integer, byte, real, flag, text, list)
FIELDS(Message, Record, records, nested)

constexpr std::size_t kBundleMarkSize = 8, kBundleHeaderSize = 40;  // the header has the mark and a hash

// Reads a bundle without its header. The right header is added here, because everybody who sends a damaged
// bundle can calculate its hash, too.
void ReadBundle(std::string_view body) {
    // Taken from an empty bundle that Bundle writes itself, so the mark here follows the format.
    // The hash has to fill the other 32 of the 40 header bytes.
    static const std::string mark = Bundle::Write({}).substr(0, kBundleMarkSize);
    const auto bundle = Bundle::Open("hostile", mark + HashHex(body) + std::string(body));
    if (!bundle) throw std::runtime_error("this is no bundle");
    // Find answers null for an asset that can't be read. The flag lets the loop go on, so that all
    // other assets are parsed too, and the exception afterwards keeps a broken sample from passing
    // as valid.
    bool hasDamagedAsset = false;
    for (const auto& name : bundle->Names())
        if (!bundle->Find(name)) hasDamagedAsset = true;
    if (hasDamagedAsset) throw std::runtime_error("the bundle has damaged assets");
}

void ReadLayoutText(std::string_view text) {
    // Only the page exists. An include of any other name gets nothing, as if its file were
    // missing.
    Template::Read("page", [&](const std::string& name) {
        return name == "page" ? std::optional(std::string(text)) : std::nullopt;
    });
}

void ReadSettings(std::string_view text) {
    // The random part keeps processes that run at the same time from using each other's file.
    // Within one process the name stays the same.
    static const auto file =
        std::filesystem::temp_directory_path() / ("settings." + HashHex(RandomBytes(16)) + ".json");
    // The stream is a temporary, so it is closed at the end of this statement and Load finds the
    // complete text.
    std::ofstream(file, std::ios::binary) << text;
    Settings settings;
    settings.Load(file);
    // The same entry is read as two types, so that both conversions meet damaged text.
    settings.GetInt("number");
    settings.GetFloat("number");
    settings.GetString("text");
    // Nothing may be left that the next input could find. Removing a file that doesn't exist is no
    // error.
    for (const char* suffix : {"", ".copy", ".damaged"}) std::filesystem::remove(file.string() + suffix);
}

// Lets all functions read the text that work with texts from outside.
void ReadText(std::string_view text) {
    // Each sample passes through all of these functions, so none of them may throw even for a
    // sample that was meant for another.
    ToUtf8(ToUtf16(text));
    ToUpper(text);
    ReplacePlaceholders(text, std::vector<FormatArgument>{1, 2.5f, "three"});
    Date::Parse(text, "yyyy-MM-dd HH:mm:ss");
    MaskSecrets(text);
}

// Reads an override, which replaces the clips of a controller. The controller has to exist.
void ReadOverride(std::string_view text) {
    // Made at the first call and kept until the program ends, because each later override refers
    // to "gun" and "rifle" again.
    static const auto openBundle = [] {
        auto bundle = std::make_shared<Bundle>("guns");
        bundle->Add("gun", StateMachine::Read(kController));
        bundle->Add("rifle", ClipSet::Read(kClips));
        return bundle;
    }();
    OverrideController::Read(text);
}

// The smallest mesh with a face: a flat triangle at height 0, whose indices 0 to 2 each name one
// of the three vertices.
std::shared_ptr<Mesh> Triangle() {
    auto mesh = std::make_shared<Mesh>();
    mesh->vertices = {{{0, 0, 0}}, {{0, 0, 9}}, {{9, 0, 0}}};
    mesh->indices = {0, 1, 2};
    return mesh;
}
// Turns the layout text into the bytes that Template::Read takes. The lambda ignores the name, so
// the include within the page gets the same text.
std::string LayoutBytes() {
    return Template::Write("page", [](const std::string&) { return std::optional<std::string>(kLayout); });
}

}  // namespace

// The table is built at the first call and doesn't change afterwards, so pointers to its entries,
// such as currentTarget, stay valid.
const std::vector<FuzzTarget>& FuzzTargets() {
    static const std::vector<FuzzTarget> targets{
        {"message", [](auto bytes) { FromJson<Message>(bytes); },
         [] {
             Message message;
             // The quotes have to be escaped in JSON, and the accented letter takes more than one
             // byte in UTF-8.
             message.text = "\u00e9 \"x\"";
             message.list = {"a", ""};
             message.records.resize(2);
             return Samples{ToJson(message)};
         }},
        {"json", [](auto bytes) { FindJsonValue(bytes, {"AOS", "US", "Host"}); },
         [] { return Samples{R"({"AOS": {"US": {"Host": "http://a", "n": [1, 2.5e3, null]}}})"}; }},
        {"settings", &ReadSettings,
         [] { return Samples{R"({"number": "12", "text": "a\nb", "none": null})"}; }},
        {"text", &ReadText,
         [] {
             // The second text contains zero bytes, so its length of 8 has to be given. Its
             // literal is split because the letter a is a hexadecimal digit and would otherwise
             // belong to the escape before it.
             return Samples{"{0:N0} of {1,5:00} {{x}} \xef\xbb\xbf\xed\x95\x9c",
                            std::string("\xff\xfe"
                                        "a\0\x3d\xd8\x00\xde",
                                        8),
                            "2026-12-23 06:00:00"};
         }},
        {"address", [](auto text) { Url::Parse(text); },
         [] { return Samples{"https://a.example:80/b?d=%20e#f", "http://127.0.0.1/"}; }},
        {"hub frame", [](auto bytes) { HubPacket::Parse(bytes); },
         [] {
             return Samples{R"({"C":"d-1,2","M":[{"H":"AuthHub","M":"Joined","A":["{}",3]}],"G":"x","T":1})",
                            R"({"I":"3","R":"{\"RS\":0}"})", R"({"I":"3","E":"refused"})",
                            R"({"C":"a","S":1,"M":[]})", "{}"};
         }},
        {"hub call", [](auto bytes) { HubCall::Parse(bytes); },
         [] { return Samples{HubCall::ToJson(7, "LobbyHub", {"Call", {"{}", "x"}})}; }},
        {"hub offer", [](auto bytes) { FromJson<NegotiateResponse>(bytes); },
         [] { return Samples{ToJson(NegotiateResponse{})}; }},
        {"layout", &ReadLayoutText, [] { return Samples{kLayout}; }},
        {"bundle", &ReadBundle,
         [] {
             // Three kinds of assets, so that a damaged bundle reaches more than one parser.
             const auto bytes = Bundle::Write({{"page", "template", LayoutBytes()},
                                               {"body", "mesh", Triangle()->Write()},
                                               {"rules", "text", "Be kind"}});
             // ReadBundle puts a new header in front, so the old one has to go.
             return Samples{bytes.substr(kBundleHeaderSize)};
         }},
        {"manifest", &ReadAs<Manifest>,
         [] {
             Manifest manifest;
             manifest.directDependencies = {{"lobby", {"core", "fonts"}}, {"core", {}}};
             return Samples{manifest.Write()};
         }},
        {"template", [](auto bytes) { Template::Read(bytes); }, [] { return Samples{LayoutBytes()}; }},
        {"texture", [](auto bytes) { Texture::Read(bytes)->Pixels(); },
         [] { return Samples{Texture({5, 3}).ToPng()}; }},
        {"mesh", &ReadAs<Mesh>, [] { return Samples{Triangle()->Write()}; }},
        {"material", &ReadAs<Material>,
         [] {
             return Samples{R"({"shader": "add", "colour": "#ff0000", "numbers": {"a": 1}, "queue": 3})"};
         }},
        {"font", &ReadAs<Font>, [] { return Samples{Font::Write("letters", "", "")}; }},
        {"sound", [](auto bytes) { Sound::Read(bytes)->Samples(); },
         [] {
             // Both large values fit into 16 bits, but the step of -60000 between them doesn't.
             const std::int16_t loud[] = {1, 2, 30000, -30000, 5, 6};
             return Samples{Sound("a", 8000, 1, loud).Write(), Sound("b", 8000, 2, loud).Write()};
         }},
        {"clips", &ReadAs<ClipSet>, [] { return Samples{kClips}; }},
        {"controller", &ReadAs<StateMachine>, [] { return Samples{kController}; }},
        {"override", &ReadOverride, [] { return Samples{R"({"base": "gun", "clips": "rifle"})"}; }},
        {"ground", &ReadAs<NavMesh>,
         [] { return Samples{NavMesh::Build({{0, 0, 0}, {0, 0, 9}, {9, 0, 0}}, {0, 1, 2}, {})->Write()}; }}};
    return targets;
}

// Catches nothing but std::exception, so a crash or anything else that is thrown still reaches the
// caller.
void RunFuzzTarget(const FuzzTarget& target, std::string_view bytes) {
    try {
        target.read(bytes);
    } catch (const std::exception&) {
    }
}

// ---- for libFuzzer, which searches for input that crashes a parser: see tools/fuzz.sh ----

namespace {
// Null until LLVMFuzzerInitialize has found the target.
const FuzzTarget* currentTarget = nullptr;
}

// Prepares the parser that the environment variable FUZZ names, and writes valid input for it into the folder
// FUZZ_SAMPLES. Without such a name, prints the names of all parsers and ends.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
    const char* const name = std::getenv("FUZZ");
    for (const FuzzTarget& target : FuzzTargets())
        if (name && std::strcmp(name, target.name) == 0) currentTarget = &target;
    // An unknown name ends here as well, so LLVMFuzzerTestOneInput can rely on the pointer.
    if (!currentTarget) {
        for (const FuzzTarget& target : FuzzTargets()) std::puts(target.name);
        std::exit(0);
    }
    new World(
        [](const std::string&) {});  // is never deleted, because the parsers need it until the program ends
    int number = 0;
    for (const auto& sample : currentTarget->samples()) {
        // Called directly and not by RunFuzzTarget, which would hide the exception.
        currentTarget->read(sample);  // throws for a broken sample, from which the fuzzer would learn nothing
        // The files are called 1, 2, 3 and so on. Without a folder the samples are only checked.
        if (const char* const folder = std::getenv("FUZZ_SAMPLES"))
            WriteFile(std::filesystem::path(folder) / std::to_string(++number), sample);
    }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    // The view refers to libFuzzer's own memory, which has no zero at its end, so a parser must
    // keep to the size.
    RunFuzzTarget(*currentTarget, {reinterpret_cast<const char*>(bytes), size});
    return 0;
}
