// Records that are written as JSON, read from it, and copied.
#include "engine/core/fields.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/core/ref_field.h"

using namespace engine;

namespace {

struct Point {
    float x = 0, y = 0;
    HAS_FIELDS(Point)
};
struct Request {
    std::string UKey;
    HAS_FIELDS(Request)
};
struct MoveRequest : Request {
    int state = -1;
    std::vector<Point> path;
    bool run = false;
    HAS_FIELDS(MoveRequest)
};
FIELDS(Point, void, x, y)
FIELDS(Request, void, UKey)
FIELDS(MoveRequest, Request, state, path, run)

struct Response {
    int RS = 0;
    HAS_FIELDS(Response)
};
// Because of the virtual destructor, its base class doesn't begin at the start of the object.
struct BuyResponse : Response {
    virtual ~BuyResponse() = default;
    float price = 7;
    unsigned char count = 0;
    HAS_FIELDS(BuyResponse)
};
FIELDS(Response, void, RS)
FIELDS(BuyResponse, Response, price, count)

struct Size {
    int width, height;  // aren't initialised here, but FromJson sets them to 0
    HAS_FIELDS(Size)
};
FIELDS(Size, void, width, height)

struct WithoutOwnFields : Response {
    int extra = 1;
};
static_assert(!HasFields<WithoutOwnFields>);

TEST(Fields, AreWrittenAsJson) {
    MoveRequest move;
    move.UKey = "a\"\n\x01";
    move.path = {{0.1f, -2}, {}};
    const std::string json = ToJson(move);
    EXPECT_EQ(json,
              R"({"UKey":"a\"\n\u0001","state":-1,"path":[{"x":0.1,"y":-2},{"x":0,"y":0}],"run":false})");
    EXPECT_EQ(ToJson(FromJson<MoveRequest>(json)), json);
}

// Tries valid and invalid numbers and strings in several places of a message.
TEST(Fields, ASpaceAfterTheJsonMakesNoDifference) {
    const auto readAndWrite = [](const std::string& json) {
        try {
            return ToJson(FromJson<MoveRequest>(json));
        } catch (const JsonError&) {
            return std::string("invalid");
        }
    };
    const char* const numbers[] = {"0",
                                   "-0",
                                   "7",
                                   "-2.5",
                                   "0.1",
                                   "-0.05",
                                   "16777217",
                                   "123456789.125",
                                   "1e-7",
                                   "2e3",
                                   "1.5e2",
                                   "01",
                                   "-",
                                   "1.",
                                   ".5",
                                   "+1",
                                   "--1",
                                   "0x1",
                                   "9007199254740993",
                                   "99999999999999999999",
                                   "nan"};
    const char* const beginnings[] = {"{\"UKey\":\"a\\n\\\\ \\u0041 \xED\x95\x9C\",", "{\"UKey\":\"\xFF\",",
                                      "{\"UKey\":null,", "{\"UKey\":\"\n\",", "{"};
    const char* const ends[] = {"\"state\":-12,\"path\":[{\"x\":%,\"y\":0}],\"run\":true}",
                                "\"state\":%,\"path\":[],\"run\":false}"};  // % is replaced by the number
    for (const char* number : numbers)
        for (const char* end : ends)
            for (const char* beginning : beginnings) {
                std::string json = std::string(beginning) + end;
                json.replace(json.find('%'), 1, number);
                EXPECT_EQ(readAndWrite(json), readAndWrite(json + " ")) << json;
            }
}

TEST(Fields, MissingKeysKeepTheirValuesAndInvalidJsonIsRejected) {
    const auto move = FromJson<MoveRequest>(R"({"run":true,"unknown":[{}],"UKey":"k","path":null})");
    EXPECT_EQ(move.state, -1);
    EXPECT_TRUE(move.run);
    EXPECT_EQ(move.UKey, "k");
    for (const char* invalid :
         {"", "{", "[]", "7", R"({"state":"x"})", R"({"path":{}})", R"({"path":[{"x":-1e39}]})"})
        EXPECT_THROW(FromJson<MoveRequest>(invalid), JsonError) << invalid;
    std::string longList = R"({"path":[{})";
    for (int i = 0; i < 200'000; ++i) longList += ",{}";
    EXPECT_THROW(FromJson<MoveRequest>(longList + "]}"), JsonError);
}

TEST(Fields, AreAlsoFoundInBaseClasses) {
    EXPECT_EQ(FromJson<BuyResponse>(R"({"RS":3})").RS, 3);
    EXPECT_EQ(ToJson(BuyResponse()), R"({"RS":0,"price":7,"count":0})");
}

TEST(Fields, NumbersOutOfRangeAreRejected) {
    BuyResponse response;
    response.price = std::nanf("");
    EXPECT_EQ(ToJson(response), R"({"RS":0,"price":0,"count":0})");
    for (const char* invalid : {R"({"count":300})", R"({"RS":5000000000})", R"({"RS":1e30})"})
        EXPECT_THROW(FromJson<BuyResponse>(invalid), JsonError) << invalid;
    EXPECT_EQ(FromJson<Size>("{}").height, 0);
}

enum class Fit : int { Free, Wrap, Cut = 7 };
struct Label {
    Fit fit = Fit::Free;
    HAS_FIELDS(Label)
};
FIELDS(Label, void, fit)

TEST(Fields, EnumeratorsAreReadByNameAndNumber) {
    EXPECT_EQ(FromJson<Label>(R"({"fit": "Wrap"})").fit, Fit::Wrap);
    EXPECT_EQ(FromJson<Label>(R"({"fit": "Cut"})").fit, Fit::Cut);
    EXPECT_EQ(FromJson<Label>(R"({"fit": 7})").fit, Fit::Cut);
    EXPECT_EQ(ToJson(Label{Fit::Cut}), R"({"fit":7})") << "an enumerator wasn't written as a number";
    for (const char* invalid : {"wrap", "", "6", "Fit"})
        EXPECT_THROW(FromJson<Label>(R"({"fit": ")" + std::string(invalid) + "\"}"), JsonError) << invalid;
}

struct Item : Object {};
struct Lid;
struct Chest : Object {
    Ref<Lid> lid;
    std::vector<Ref<Item>> items;
    HAS_FIELDS(Chest)
};
struct Lid : Object {};
FIELDS(Chest, void, lid, items)

TEST(Fields, CopiedReferencesReferToCopies) {
    Lid lid, lidCopy;
    Item notCopied;
    Chest chest, chestCopy;
    chest.lid = &lid;
    chest.items = {&notCopied, nullptr};
    FieldContext resolver{{{&lid, &lidCopy}, {&chest, &chestCopy}}, {}, {}};
    const FieldContext::Scope use(resolver);
    CopyRecord(Chest::Fields(), &chestCopy, &chest);
    EXPECT_EQ(chestCopy.lid, &lidCopy);
    ASSERT_EQ(chestCopy.items.size(), 2u);
    EXPECT_EQ(chestCopy.items[0], &notCopied);
    EXPECT_FALSE(chestCopy.items[1]);

    resolver.find = [&](const std::string& path, auto) -> Object* {
        return path == "body/lid" ? &lid : nullptr;
    };
    ReadRecord(Chest::Fields(), &chestCopy, R"({"lid":"body/lid","items":["none"]})");
    EXPECT_EQ(chestCopy.lid, &lid);
    EXPECT_FALSE(chestCopy.items[0]);
}

}  // namespace
