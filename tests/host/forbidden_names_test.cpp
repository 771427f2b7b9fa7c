// Which nicknames the game's own table of forbidden words allows.
#include "engine/core/files.h"
#include "host/game_tables.h"
#include "tests/packed_content.h"

namespace {

// Reads the packed host.json, so a change to that table can break this test. If the file can't be
// read, value() throws.
TEST(ForbiddenNames, ContainOffensiveOnesButNoRealOnes) {
    const host::GameTables tables(engine::ReadFile(PackedContentFolder() / "host.json").value());
    // Many of these contain a forbidden word by chance: "Shital" at its start, "ThomasHit" across
    // the border of two words.
    for (const char* realName :
         {"Kike",       "Yoshito",   "Yamashita", "Harshit", "Shital",    "Pornchai", "Siriporn",
          "Scunthorpe", "Slutsky",   "Porras",    "Merdan",  "Badminton", "Padmini",  "Dildora",
          "Fodera",     "Bostan",    "Pirocanac", "Swanker", "ThomasHit", "WolfDPS",  "Cassandra",
          "Mérida",     "Conceição", "Vlado",     "Vladinho"})
        EXPECT_FALSE(tables.IsForbiddenName(realName)) << realName;
    // These hide the word behind digits ("4dm1n"), accents ("Fúck"), capitals or similar letters
    // ("shlt"), so the check can't compare plain text.
    for (const char* offensiveName :
         {"Shit",     "BigShit99", "xX5h1tXx", "shit2",     "bullsh1t",    "FUCKyou", "motherfvcker",
          "PornKing", "C4r4lho",   "Merda",    "BostaSeca", "FilhoDaPuta", "putaria", "TheAdmin",
          "4dm1n",    "System01",  "Cuzão",    "Fúck",      "VaiSeFuder",  "shlt",    "s1ut",
          "hitIer",   "VIado",     "v14d1nho", "boioIa"})
        EXPECT_TRUE(tables.IsForbiddenName(offensiveName)) << offensiveName;
}

}  // namespace
