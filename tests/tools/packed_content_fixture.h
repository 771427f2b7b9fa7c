// For tests of the game's real content, as the packer writes it for clients and servers.
#pragma once

#include "client/data/bundle_patcher.h"
#include "client/login/service_manager.h"
#include "engine/core/files.h"
#include "engine/core/global_objects.h"
#include "tests/packed_content.h"

struct PackedContentTest : testing::Test {
    // Packs the content before a test creates a world, because the packer needs one of its own for photos,
    // and there can be only one at a time.
    static void SetUpTestSuite() { PackedContentFolder(); }
    ~PackedContentTest() override { engine::GlobalObjects::ResetAll(); }

    // Loads all tables and texts, as the client does when it starts.
    static void LoadTables(eLocalizing language = eLocalizing::en) {
        constexpr std::size_t kTables = 31;
        const std::size_t agreements = language == eLocalizing::en ? 2 : 4;  // others come in English, too
        ServiceManager::Instance().localizing.SetLocalizingType(language);
        const auto files = BundlePatcher::StartupFiles();
        EXPECT_EQ(files.size(), 2 + kTables + agreements);  // 2: the texts, and the list of assets
        for (const auto& file : files) {
            const auto text = engine::ReadFile(PackedContentFolder() / "files" / file.FileName);
            ASSERT_TRUE(text) << file.FileName;
            EXPECT_TRUE(file.DecryptAndApply(*text)) << file.FileName;
        }
    }

    // Returns the bytes of a file that clients download. Throws if it is missing.
    static std::string ReadDownload(const std::string& name) {
        return engine::ReadFile(PackedContentFolder() / "files" / name).value();
    }
};
