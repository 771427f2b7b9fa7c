// A match whose local player has a body, hands, and the weapons that ship.
#pragma once

#include "client/core/define.h"
#include "client/world/models/ak47_controller.h"
#include "engine/input/controls.h"
#include "tests/client/match_fixtures.h"
#include "tools/weapons.h"

struct ArmedPlayerTest : HudTest {
    std::map<std::string, int> items;  // by the names of their files

    void StartMatch(eModeIndex kind) {
        Define::CreateQivDataLoader(eDataLoaderType::Predownload);
        HudTest::StartMatch(kind);
        std::map<std::string, std::string> tables;
        for (const auto& part : tools::ReadWeapons("content"))
            for (const char* table : {"ItemInfoTable", "WeaponProperties"})
                if (const auto* rows = part.root.Find(table)) {
                    const auto& row = rows->items.at(0);
                    tables[table] += (tables[table].empty() ? "" : ",") + row.ToJson();
                    if (!row.Find("LinkID")) continue;
                    items[std::filesystem::path(part.file).stem().string()] =
                        static_cast<int>(row.Number("ID"));
                    tables[table] +=
                        engine::Format(R"(,{"ID":{0},"LinkID":{0}})", static_cast<int>(row.Number("LinkID")));
                }
        QivData::GameData::SetItemInfoTable("[" + tables["ItemInfoTable"] + "]");
        QivData::GameData::SetWeaponInfo("[" + tables["WeaponProperties"] + "]");
        WeaponButeManager::Initialize();
        QivData::GameData::SetMapInfoTable(R"([{"ID":0}])");
        const auto game = tools::ReadSourceLayout("content", "builtin/scenes/firstScene");
        Define::QivClient()->_playableObject = Copy(game->FindDescendant("player"));
        mode->Initialize();
        mode->OnRecevieSetEnterMyInfo(Me, 0, "Heron_7");
        LocalPlayer().SetMy3rdPlayer(PlayerAt(Me));
        LocalPlayer().SetDeadState(false);
        PlayerAt(Me)->characterPassive = std::make_shared<ActionManager::Passive>(0);
        mode->SetShowGameHudRoot(true);
        Define::QivClient()->SetEnabled(false);  // the test moves him
        engine::Controls::Instance().isCursorLocked = true;
        PvSMB::_curAnimState() = PV_ANIM_STATE::Idle;
        stage.TakeLog();
    }
    GamePlayer& LocalPlayer() { return *mode->GetGamePlayer(); }
};
