// A room with two users on mocked servers, for the tests of the room and of its page.
#pragma once

#include "client/data/tables/game_data.h"
#include "client/lobby/rooms/game_room.h"
#include "client/login/my_info.h"
#include "client/net/game_hub.h"
#include "client/net/manager.h"
#include "client/net/protocol/room_info.h"
#include "tests/mock_hub_server.h"
#include "tests/test_app.h"

// The local player "me" is the master of room 5. The user "other" belongs to the blue team.
struct RoomTest : testing::Test, engine::Object {
    using Strings = std::vector<std::string>;

    engine::MockHubServer servers;
    engine::TestApp stage;
    Strings calledHandlers;  // short names of the GameRoom callbacks that were called

    RoomTest() {
        QivData::GameData::SetModeInfoTable(R"([
            {"ID":0,"ModeType":0,"UseMode":true,"MapList":"63,64","DefaultOptionGoal":"40","DefaultOptionTime":"300"},
            {"ID":2,"ModeType":2,"UseMode":true,"MapList":"64","DefaultOptionGoal":"20","DefaultOptionTime":"180"},
            {"ID":6,"ModeType":6,"UseMode":true,"MapList":"63","DefaultOptionGoal":"20","DefaultOptionTime":"300","OptionTime":"300,600"},
            {"ID":8,"ModeType":8,"UseMode":true,"MapList":"65","DefaultOptionGoal":"3,4","DefaultOptionTime":"120"}])");
        ConnectGameServer();
        MyInfo::Instance().UKey = "me";
        auto& room = GameRoom::currentRoomInfo();
        room.RN = 5;   // room number
        room.MI = 63;  // map
        AddUser("me", 0, true);
        AddUser("other", 1, false);
        RecordCallbacks();
    }

    void AddUser(const std::string& key, int team, bool isMaster) {
        GameRoom::User user;
        user.UKey = user.NN = key;
        user.TI = static_cast<std::uint8_t>(team);
        user.RM = isMaster;
        GameRoom::sData().Set(key, user);
    }

    // The server sends a message. Returns the callbacks that it has caused.
    Strings Push(const std::string& message, const std::string& json) {
        servers.Push("GameHub", message, json);
        stage.RunFrames(1);
        return TakeCalledHandlers();
    }
    Strings TakeCalledHandlers() { return std::exchange(calledHandlers, {}); }

    // The methods that the client has called on the servers since the last time.
    Strings TakeSentMethods() {
        Strings methods;
        for (const auto& request : std::exchange(servers.requests, {})) methods.push_back(request.method);
        return methods;
    }

private:
    void ConnectGameServer() {
        using namespace QivSignalR;
        Manager::Init();
        Manager::AddConnectAddress(eConnectAddressType::game, "game_server", "http://game_server");
        GameHub::Connecting({}, {});
        stage.RunFrames(1);
        GameHub::SetSyncLobby();
    }
    void RecordCallbacks() {
        for (const auto& [callback, name] : {std::pair(&GameRoom::onRefreshUserList, "users"),
                                             {&GameRoom::onChangeRoomMaster, "master"},
                                             {&GameRoom::onGameStartCount, "countdown"},
                                             {&GameRoom::onGameStartCancel, "cancel"},
                                             {&GameRoom::onChangeTeam, "team"},
                                             {&GameRoom::onChangeRoomInfo, "room"},
                                             {&GameRoom::onChangeMode, "mode"},
                                             {&GameRoom::onExitRoom, "exit"}})
            callback() = {this, [this, name] { calledHandlers.push_back(name); }};
        GameRoom::onChangeAllowObserver() = {
            this, [this](bool isAllowed) {
                calledHandlers.push_back(isAllowed ? "observers allowed" : "observers forbidden");
            }};
        GameRoom::onChangeAllowIntrusion() = {
            this, [this](bool isAllowed) {
                calledHandlers.push_back(isAllowed ? "joining allowed" : "joining forbidden");
            }};
    }
};
