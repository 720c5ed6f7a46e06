// run: simhost --scenario none
#include <gtest/gtest.h>

#include "RmEncryption.h"
#include "RmHost.h"
#include "simulation/encryptionlibrary/Seal.h"
#include "simulation/testing/CtTest.h"

namespace {

// Whatever they are, the calls run here.
constexpr HBA_NAME HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}}, PORT = {{1, 2, 3}};

class Encryption : public testing::Test {
protected:
    Encryption()
    {
        state = {};
        EXPECT_EQ(RM_LoadRizSecLibrary(), 0u);
    }
    int32_t* room(int32_t entries) { return &(count = entries); }

    seal::State& state = seal::stateOfInstalled();
    int32_t count = 0;
    const TestFolder folder;
    const std::string file = folder.path("out");
};

struct LunInfo {
    explicit LunInfo(uint32_t room) : bytes(sizeof(RM_ELunInfo) + room * sizeof(RM_ELunEntry)) { get()->count = room; }
    RM_ELunInfo* get() { return reinterpret_cast<RM_ELunInfo*>(bytes.data()); }
    std::vector<uint8_t> bytes;
};

}  // namespace

TEST_F(Encryption, Adapters)
{
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc0", 1), 0u);
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc1", 0), 0u);
    RM_EAdapter adapters[3];
    ASSERT_EQ(RM_ListEAdapters(HOST, PORT, room(3), adapters), 0u);
    ASSERT_EQ(count, 2);
    EXPECT_STREQ(adapters[1].name, "fc1");
    EXPECT_STREQ(adapters[1].text, "Adapter fc1");
    EXPECT_EQ(adapters[0].value, 1u);
    EXPECT_EQ(adapters[1].value, 0u);

    char text[RM_RIZSEC_INFO_TEXT_SIZE];
    RM_RizSecInfo info;
    ASSERT_EQ(RM_GetRizSecInfo(HOST, PORT, text, &info), 0u);
    EXPECT_STREQ(text, "Simulated encryption");
    EXPECT_EQ(info.values[2], 0x0B0A0908u);
}

TEST_F(Encryption, Luns)
{
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "data"), 0u);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "data", "vault"), 0u);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "", "logs"), 0u);
    EXPECT_EQ(RM_ExportELunAssociation(HOST, PORT, "data", file.c_str()), 0u);
    EXPECT_EQ(contentOf(file), "vault");
    RM_ELunName names[2];
    ASSERT_EQ(RM_ListELuns(HOST, PORT, room(2), names), 0u);
    EXPECT_STREQ(names[1], "logs");

    LunInfo small(1), info(3);
    EXPECT_EQ(RM_GetELunInformation(HOST, PORT, "data", small.get()), 7u);
    EXPECT_EQ(small.get()->count, 2u);
    ASSERT_EQ(RM_GetELunInformation(HOST, PORT, "data", info.get()), 0u);
    EXPECT_EQ(info.get()->count, 2u);
    EXPECT_EQ(info.get()->value, 0x03020100u);
    EXPECT_STREQ(info.get()->text, "vault");
    EXPECT_EQ(info.get()->values[7], 0x23222120u);
    EXPECT_EQ(info.get()->entries[1].values[1], 0x0F0E0D0C0B0A0908u);
    EXPECT_STREQ(info.get()->entries[1].name, "datab");

    EXPECT_EQ(RM_ShredELun(HOST, PORT, "data"), 0u);
    EXPECT_TRUE(state.luns["data"].isShredded);
    EXPECT_EQ(RM_UnprovisionELun(HOST, PORT, "data"), 0u);
    EXPECT_FALSE(state.luns.contains("data"));
}

TEST_F(Encryption, Migrations)
{
    state.luns = {{"a", {.migration = seal::PAUSED}}, {"b", {}}};
    for (const auto& [call, reached] : {std::pair{&RM_StartELunMigration, seal::RUNNING},
                                        {&RM_PauseELunMigration, seal::PAUSED},
                                        {&RM_ResumeELunMigration, seal::RUNNING},
                                        {&RM_StopELunMigration, seal::STOPPED}}) {
        EXPECT_EQ(call(HOST, PORT, "b"), 0u);
        EXPECT_EQ(state.luns["b"].migration, reached);
    }
    RM_ELunMigration migrations[2];
    ASSERT_EQ(RM_GetELunMigrationStatus(HOST, PORT, nullptr, room(2), migrations), 0u);
    EXPECT_EQ(count, 2);
    ASSERT_EQ(RM_GetELunMigrationStatus(HOST, PORT, "b", room(2), migrations), 0u);
    EXPECT_EQ(count, 1);
    EXPECT_STREQ(migrations[0].name, "b");
    EXPECT_EQ(std::string(reinterpret_cast<char*>(migrations) + 128, 48),
              parseHex("03000000 88898a8b 9091929394959697 98999a9b9c9d9e9f a0a1a2a3 a4a5a6a7 a8a9aaabacadaeaf "
                       "b0b1b2b3b4b5b6b7"));
}

TEST_F(Encryption, CryptoModes)
{
    int32_t modes[3] = {-1, -1, -1}, mode = -1;
    ASSERT_EQ(RM_ListCryptoParams(HOST, PORT, room(3), modes), 0u);
    EXPECT_EQ(std::vector(modes, modes + 3), (std::vector{1, -1, 8}));
    EXPECT_EQ(RM_SetCryptoParams(HOST, PORT, 3), 0u);
    EXPECT_EQ(state.mode, 0x1010210u);
    EXPECT_EQ(RM_GetCryptoParams(HOST, PORT, &mode), 0u);
    EXPECT_EQ(mode, 1);
    state.mode = 0x77777;
    EXPECT_EQ(RM_GetCryptoParams(HOST, PORT, &mode), 28u);
}

TEST_F(Encryption, KeyManagersPoliciesAndKeys)
{
    RM_KeyManagerName clients[2], text;
    ASSERT_EQ(RM_ListKeyManagerClients(HOST, PORT, room(2), clients), 0u);
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, ""), 0u);
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, clients[1]), 0u);
    EXPECT_EQ(RM_GetSelectedKeyManagerClient(HOST, PORT, text), 0u);
    EXPECT_STREQ(text, "kmip");
    EXPECT_EQ(RM_GetKeyManagerVersion(HOST, PORT, text), 0u);
    EXPECT_STREQ(text, "kmip 2.1");
    EXPECT_EQ(RM_ConfigureKeyManagerClient(HOST, PORT, "server=1"), 0u);
    EXPECT_EQ(RM_GetKeyManagerClientParamsFile(HOST, PORT, file.c_str()), 0u);
    EXPECT_EQ(contentOf(file), "server=1");
    EXPECT_EQ(RM_InitializeKeyManagerClient(HOST, PORT), 0u);
    EXPECT_TRUE(state.isClientStarted);

    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, "all"), 0u);
    EXPECT_EQ(RM_GetPolicyFile(HOST, PORT, file.c_str()), 0u);
    EXPECT_EQ(contentOf(file), "all");

    char name[RM_SERVER_KEY_NAME_SIZE];
    ASSERT_EQ(RM_CreateServerKey(HOST, PORT, 512, name), 0u);
    EXPECT_EQ(RM_InstallServerKeys(HOST, PORT, "old"), 0u);
    RM_ServerKey keys[2] = {{}, {.unused = 77}};
    ASSERT_EQ(RM_ListServerKeys(HOST, PORT, room(2), keys), 0u);
    EXPECT_STREQ(keys[0].name, name);
    EXPECT_STREQ(keys[1].name, "old");
    EXPECT_EQ(keys[1].unused, 77u);
    RM_ServerKeyAttribute attributes[2];
    ASSERT_EQ(RM_ListServerKeyAttributes(HOST, PORT, name, room(2), attributes), 0u);
    EXPECT_STREQ(attributes[0].name, "bits");
    EXPECT_STREQ(attributes[0].value, "512");

    EXPECT_EQ(RM_CloseRizSecLibrary(), 0u);
    EXPECT_FALSE(state.isClientStarted);
}

TEST_F(Encryption, AfterTooLittleRoomOnlyListsWork)
{
    RM_EAdapter adapters[2];
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, room(1), adapters), 7u);
    EXPECT_EQ(int32_t(RM_ProvisionELun(HOST, PORT, "data")), -10017);
    EXPECT_TRUE(state.luns.empty());
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, &count, adapters), 0u);
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "data"), 0u);
}

TEST_F(Encryption, AFailureSticksUntilTheNextLoad)
{
    RM_ServerKeyAttribute attribute;
    const std::string log = captureLog(TRACE_ENCRYPTION_MGMT, [&] {
        EXPECT_EQ(RM_ListServerKeyAttributes(HOST, PORT, "none", room(1), &attribute), 500u);
    });
    EXPECT_NE(log.find("Calling RizSec_ListKeyAttributes: eStatus=-10001"), log.npos) << log;
    EXPECT_EQ(count, 0);
    EXPECT_STREQ(RM_GetRizSecErrorString(HOST, PORT), "No such object");
    EXPECT_EQ(int32_t(RM_ListServerKeys(HOST, PORT, nullptr, nullptr)), -10001);
    EXPECT_EQ(int32_t(RM_ApplyPolicy(HOST, PORT, "all")), -10001);
    EXPECT_EQ(RM_LoadRizSecLibrary(), 0u);
    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, "all"), 0u);
}

TEST_F(Encryption, BadInputDoesNotReachTheLibrary)
{
    const std::string lun(128, 'l'), adapter(1024, 'a'), client(80, 'c');
    RM_ELunName names[1];
    RM_ELunMigration migration;
    RM_ServerKeyAttribute attribute;
    char text[RM_SERVER_KEY_NAME_SIZE];
    state.calls = 0;
    for (const RM_STATUS status : {
             RM_ListELuns(HOST, PORT, room(0), names),
             RM_ListELuns(HOST, PORT, room(-1), names),
             RM_ListELuns(HOST, PORT, room(1), nullptr),
             RM_GetELunInformation(HOST, PORT, "lun", LunInfo(0).get()),
             RM_GetELunInformation(HOST, PORT, "lun", nullptr),
             RM_ShredELun(HOST, PORT, ""),
             RM_ShredELun(HOST, PORT, lun.c_str()),
             RM_AssociateELun(HOST, PORT, lun.c_str(), "vault"),
             RM_AssociateELun(HOST, PORT, "lun", ""),
             RM_GetELunMigrationStatus(HOST, PORT, lun.c_str(), room(1), &migration),
             RM_SetSoftwareEncryption(HOST, PORT, "fc0", 2),
             RM_SetSoftwareEncryption(HOST, PORT, adapter.c_str(), 1),
             RM_SetCryptoParams(HOST, PORT, 13),
             RM_SelectKeyManagerClient(HOST, PORT, client.c_str()),
             RM_ApplyPolicy(HOST, PORT, nullptr),
             RM_CreateServerKey(HOST, PORT, 192, text),
             RM_ListServerKeyAttributes(HOST, PORT, adapter.c_str(), room(1), &attribute),
         })
        EXPECT_EQ(status, 21u);
    EXPECT_EQ(state.calls, 0);
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, lun.c_str() + 1), 0u);
}

TEST_F(Encryption, CountsAndLengthsOfTheLibraryAreBounded)
{
    state.luns["data"] = {};
    state.extraCount = 1000;
    state.fillsFields = true;
    RM_EAdapter adapters[2];
    ASSERT_EQ(RM_ListEAdapters(HOST, PORT, room(2), adapters), 0u);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(strlen(adapters[1].name) + strlen(adapters[1].text), 1023u + 255);
    LunInfo info(2);
    ASSERT_EQ(RM_GetELunInformation(HOST, PORT, "data", info.get()), 0u);
    EXPECT_EQ(info.get()->count, 2u);
    EXPECT_EQ(strlen(info.get()->text) + strlen(info.get()->entries[1].name), 255u + 127);
    char key[RM_SERVER_KEY_NAME_SIZE], version[RM_KEY_MANAGER_TEXT_SIZE];
    ASSERT_EQ(RM_CreateServerKey(HOST, PORT, 128, key), 0u);
    ASSERT_EQ(RM_GetKeyManagerVersion(HOST, PORT, version), 0u);
    EXPECT_EQ(strlen(key) + strlen(version), 1024u + 79);

    state.extraCount = -1000;
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, room(2), adapters), 0u);
    EXPECT_EQ(count, 0);
}
