// A match whose local player can act: he has a body, hands, and the weapons of the game.
//
//     StartMatch(ModeIndex_TeamDeath);
//     LocalPlayer().OnCommandOn_Shoot();
#pragma once

#include "client/core/define.h"
#include "client/world/models/ak47_controller.h"
#include "engine/input/controls.h"
#include "tests/client/match_fixtures.h"
#include "tools/weapons.h"

struct ArmedPlayerTest : HudTest {
    std::map<std::string, int> items;  // item ids of the weapons, by the names of their files, like "rifle"

    void StartMatch(eModeIndex modeIndex) {
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        HudTest::StartMatch(modeIndex);
        LoadWeaponTables();
        QivData::GameData::SetMapInfoTable(R"([{"ID":0}])");
        const auto game = tools::ReadSourceLayout("content", "builtin/scenes/firstScene");
        Define::QivClient()->_playableObject = Copy(game->FindDescendant("player"));
        mode->Initialize();
        mode->OnRecevieSetEnterMyInfo(Me, 0, "Heron_7");
        LocalPlayer().SetMy3rdPlayer(PlayerAt(Me));
        LocalPlayer().SetDeadState(false);
        PlayerAt(Me)->characterPassive = std::make_shared<ActionManager::Passive>(0);
        mode->SetShowGameHudRoot(true);
        Define::QivClient()->SetEnabled(false);  // tests update the player themselves
        engine::Controls::Instance().isCursorLocked = true;
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        stage.TakeLog();
    }
    GamePlayer& LocalPlayer() { return *mode->GetGamePlayer(); }

private:
    // Fills the tables of items and weapons from the files in content/weapons.
    void LoadWeaponTables() {
        std::map<std::string, std::string> tables;  // rows as JSON, by the name of the table
        for (const auto& part : tools::GenerateWeaponFiles("content"))
            for (const char* table : {"ItemInfoTable", "WeaponProperties"})
                if (const auto* rows = part.json.Find(table)) {
                    const auto& row = rows->items.at(0);
                    tables[table] += (tables[table].empty() ? "" : ",") + row.ToJson();
                    const bool isItem = row.Find("LinkID") != nullptr;
                    if (!isItem) continue;
                    items[std::filesystem::path(part.weaponFile).stem().string()] =
                        static_cast<int>(row.Number("ID"));
                    tables[table] +=
                        engine::Format(R"(,{"ID":{0},"LinkID":{0}})", static_cast<int>(row.Number("LinkID")));
                }
        QivData::GameData::SetItemInfoTable("[" + tables["ItemInfoTable"] + "]");
        QivData::GameData::SetWeaponInfo("[" + tables["WeaponProperties"] + "]");
        WeaponButeManager::Initialize();
    }
};
