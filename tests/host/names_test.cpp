// Which names the game's own tables let somebody have.
#include "engine/core/files.h"
#include "host/game_tables.h"
#include "tests/packed_content.h"

namespace {

TEST(Names, RudeOnesAreRefusedAndPeoplesOwnAreNot) {
    const host::GameTables facts(engine::ReadFile(PackedContentFolder() / "host.json").value());
    for (const char* honest :
         {"Kike",       "Yoshito",   "Yamashita", "Harshit", "Shital",    "Pornchai", "Siriporn",
          "Scunthorpe", "Slutsky",   "Porras",    "Merdan",  "Badminton", "Padmini",  "Dildora",
          "Fodera",     "Bostan",    "Pirocanac", "Swanker", "ThomasHit", "WolfDPS",  "Cassandra",
          "Mérida",     "Conceição", "Vlado",     "Vladinho"})
        EXPECT_FALSE(facts.IsForbiddenName(honest)) << honest;
    for (const char* rude :
         {"Shit",     "BigShit99", "xX5h1tXx", "shit2",     "bullsh1t",    "FUCKyou", "motherfvcker",
          "PornKing", "C4r4lho",   "Merda",    "BostaSeca", "FilhoDaPuta", "putaria", "TheAdmin",
          "4dm1n",    "System01",  "Cuzão",    "Fúck",      "VaiSeFuder",  "shlt",    "s1ut",
          "hitIer",   "VIado",     "v14d1nho", "boioIa"})
        EXPECT_TRUE(facts.IsForbiddenName(rude)) << rude;
}

}  // namespace
