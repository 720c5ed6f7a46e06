// run: simhost --scenario none
#include <gtest/gtest.h>

#include "RmEncryption.h"
#include "RmHost.h"
#include "simulation/encryptionlibrary/Seal.h"
#include "simulation/testing/CtTest.h"

namespace {

// These arguments have no effect: all calls go to the library on this host.
// Statuses of the library.
constexpr int32_t NO_SUCH_OBJECT = -10001, MORE_DATA = -10017;

constexpr HBA_NAME HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}}, PORT = {{1, 2, 3}};

class Encryption : public testing::Test {
protected:
    Encryption()
    {
        state = {};
        EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
    }
    // Sets `count`, which is the capacity of a list before a call, and the number of its entries after the call.
    int32_t* capacity(int32_t entries)
    {
        count = entries;
        return &count;
    }

    seal::State& state = seal::stateOfInstalled();  // the data of the simulated library
    int32_t count = 0;
    const TestFolder folder;
    const std::string file = folder.path("out");
};

// A buffer for an RM_ELunInfo and its entries.
struct LunInfo {
    explicit LunInfo(uint32_t capacity) : bytes(sizeof(RM_ELunInfo) + capacity * sizeof(RM_ELunEntry))
    {
        get()->count = capacity;
    }
    RM_ELunInfo* get() { return reinterpret_cast<RM_ELunInfo*>(bytes.data()); }
    std::vector<uint8_t> bytes;
};

}  // namespace

TEST_F(Encryption, AdaptersHaveTheirSettings)
{
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc0", 1), RM_STATUS_OK);
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc1", 0), RM_STATUS_OK);
    RM_EAdapter adapters[3];
    ASSERT_EQ(RM_ListEAdapters(HOST, PORT, capacity(3), adapters), RM_STATUS_OK);
    ASSERT_EQ(count, 2);
    EXPECT_STREQ(adapters[1].name, "fc1");
    EXPECT_STREQ(adapters[1].text, "Adapter fc1");
    EXPECT_EQ(adapters[0].value, 1u);
    EXPECT_EQ(adapters[1].value, 0u);

    // The version of the library.
    char text[RM_RIZSEC_INFO_TEXT_SIZE];
    RM_RizSecInfo info;
    ASSERT_EQ(RM_GetRizSecInfo(HOST, PORT, text, &info), RM_STATUS_OK);
    EXPECT_STREQ(text, "Simulated encryption");
    EXPECT_EQ(info.values[2], 0x0B0A0908u);
}

TEST_F(Encryption, LunsCanBeProvisionedAndRemoved)
{
    // One LUN is provisioned by its name, and another one by an association without a name.
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "data"), RM_STATUS_OK);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "data", "vault"), RM_STATUS_OK);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "", "logs"), RM_STATUS_OK);
    EXPECT_EQ(RM_ExportELunAssociation(HOST, PORT, "data", file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(contentOf(file), "vault");
    RM_ELunName names[2];
    ASSERT_EQ(RM_ListELuns(HOST, PORT, capacity(2), names), RM_STATUS_OK);
    EXPECT_STREQ(names[1], "logs");

    // The information about a LUN does not fit into the first buffer.
    LunInfo small(1), info(3);
    EXPECT_EQ(RM_GetELunInformation(HOST, PORT, "data", small.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(small.get()->count, 2u);
    ASSERT_EQ(RM_GetELunInformation(HOST, PORT, "data", info.get()), RM_STATUS_OK);
    EXPECT_EQ(info.get()->count, 2u);
    EXPECT_EQ(info.get()->value, 0x03020100u);
    EXPECT_STREQ(info.get()->text, "vault");
    EXPECT_EQ(info.get()->values[7], 0x23222120u);
    EXPECT_EQ(info.get()->entries[1].values[1], 0x0F0E0D0C0B0A0908u);
    EXPECT_STREQ(info.get()->entries[1].name, "datab");

    // Erase the data of a LUN, and then remove the LUN.
    EXPECT_EQ(RM_ShredELun(HOST, PORT, "data"), RM_STATUS_OK);
    EXPECT_TRUE(state.luns["data"].isShredded);
    EXPECT_EQ(RM_UnprovisionELun(HOST, PORT, "data"), RM_STATUS_OK);
    EXPECT_FALSE(state.luns.contains("data"));
}

TEST_F(Encryption, MigrationsCanBeControlled)
{
    state.luns = {{"a", {.migration = seal::PAUSED}}, {"b", {}}};
    for (const auto& [call, expected] : {std::pair{&RM_StartELunMigration, seal::RUNNING},
                                         {&RM_PauseELunMigration, seal::PAUSED},
                                         {&RM_ResumeELunMigration, seal::RUNNING},
                                         {&RM_StopELunMigration, seal::STOPPED}}) {
        EXPECT_EQ(call(HOST, PORT, "b"), RM_STATUS_OK);
        EXPECT_EQ(state.luns["b"].migration, expected);
    }

    // Without the name of a LUN, all migrations are listed.
    RM_ELunMigration migrations[2];
    ASSERT_EQ(RM_GetELunMigrationStatus(HOST, PORT, nullptr, capacity(2), migrations), RM_STATUS_OK);
    EXPECT_EQ(count, 2);
    ASSERT_EQ(RM_GetELunMigrationStatus(HOST, PORT, "b", capacity(2), migrations), RM_STATUS_OK);
    EXPECT_EQ(count, 1);
    EXPECT_STREQ(migrations[0].name, "b");
    // The values after the name. The simulated library fills them with different bytes.
    EXPECT_EQ(std::string(reinterpret_cast<char*>(migrations) + sizeof(RM_ELunName), 48),
              parseHex("03000000 88898a8b 9091929394959697 98999a9b9c9d9e9f a0a1a2a3 a4a5a6a7 a8a9aaabacadaeaf "
                       "b0b1b2b3b4b5b6b7"));
}

TEST_F(Encryption, CryptoModesAreConverted)
{
    // The second mode of the library is unknown, so its entry does not change.
    int32_t modes[3] = {-1, -1, -1}, mode = -1;
    ASSERT_EQ(RM_ListCryptoParams(HOST, PORT, capacity(3), modes), RM_STATUS_OK);
    EXPECT_EQ(std::vector(modes, modes + 3), (std::vector{1, -1, 8}));

    // Modes 1 and 3 differ only in a bit that is not read back.
    EXPECT_EQ(RM_SetCryptoParams(HOST, PORT, 3), RM_STATUS_OK);
    EXPECT_EQ(state.mode, 0x1010210u);
    EXPECT_EQ(RM_GetCryptoParams(HOST, PORT, &mode), RM_STATUS_OK);
    EXPECT_EQ(mode, 1);

    constexpr uint32_t UNKNOWN_MODE = 0x77777;
    state.mode = UNKNOWN_MODE;
    EXPECT_EQ(RM_GetCryptoParams(HOST, PORT, &mode), RM_STATUS_ERROR_INTERNAL_CALL);
}

TEST_F(Encryption, KeyManagersPoliciesAndKeysCanBeChanged)
{
    // Key managers.
    RM_KeyManagerName clients[2], text;
    ASSERT_EQ(RM_ListKeyManagerClients(HOST, PORT, capacity(2), clients), RM_STATUS_OK);
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, ""), RM_STATUS_OK);
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, clients[1]), RM_STATUS_OK);
    EXPECT_EQ(RM_GetSelectedKeyManagerClient(HOST, PORT, text), RM_STATUS_OK);
    EXPECT_STREQ(text, "kmip");
    EXPECT_EQ(RM_GetKeyManagerVersion(HOST, PORT, text), RM_STATUS_OK);
    EXPECT_STREQ(text, "kmip 2.1");
    EXPECT_EQ(RM_ConfigureKeyManagerClient(HOST, PORT, "server=1"), RM_STATUS_OK);
    EXPECT_EQ(RM_GetKeyManagerClientParamsFile(HOST, PORT, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(contentOf(file), "server=1");
    EXPECT_EQ(RM_InitializeKeyManagerClient(HOST, PORT), RM_STATUS_OK);
    EXPECT_TRUE(state.isClientStarted);

    // Policies.
    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, "all"), RM_STATUS_OK);
    EXPECT_EQ(RM_GetPolicyFile(HOST, PORT, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(contentOf(file), "all");

    // Keys. The field `unused` keeps its value.
    char name[RM_SERVER_KEY_NAME_SIZE];
    ASSERT_EQ(RM_CreateServerKey(HOST, PORT, 512, name), RM_STATUS_OK);
    EXPECT_EQ(RM_InstallServerKeys(HOST, PORT, "old"), RM_STATUS_OK);
    RM_ServerKey keys[2] = {{}, {.unused = 77}};
    ASSERT_EQ(RM_ListServerKeys(HOST, PORT, capacity(2), keys), RM_STATUS_OK);
    EXPECT_STREQ(keys[0].name, name);
    EXPECT_STREQ(keys[1].name, "old");
    EXPECT_EQ(keys[1].unused, 77u);
    RM_ServerKeyAttribute attributes[2];
    ASSERT_EQ(RM_ListServerKeyAttributes(HOST, PORT, name, capacity(2), attributes), RM_STATUS_OK);
    EXPECT_STREQ(attributes[0].name, "bits");
    EXPECT_STREQ(attributes[0].value, "512");

    EXPECT_EQ(RM_CloseRizSecLibrary(), RM_STATUS_OK);
    EXPECT_FALSE(state.isClientStarted);
}

TEST_F(Encryption, OnlyListsCanBeReadAfterAListWasTooLong)
{
    RM_EAdapter adapters[2];
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, capacity(1), adapters), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(int32_t(RM_ProvisionELun(HOST, PORT, "data")), MORE_DATA);
    EXPECT_TRUE(state.luns.empty());

    // `count` is now the capacity that the list needs.
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, &count, adapters), RM_STATUS_OK);
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "data"), RM_STATUS_OK);
}

TEST_F(Encryption, AllCallsFailAfterAFailureUntilTheLibraryIsLoadedAgain)
{
    RM_ServerKeyAttribute attribute;
    const std::string log = captureLog(TRACE_ENCRYPTION_MGMT, [&] {
        EXPECT_EQ(RM_ListServerKeyAttributes(HOST, PORT, "none", capacity(1), &attribute), RM_STATUS_ERROR_RIZSEC);
    });
    EXPECT_NE(log.find("Calling RizSec_ListKeyAttributes: eStatus=-10001"), log.npos) << log;
    EXPECT_EQ(count, 0);
    EXPECT_STREQ(RM_GetRizSecErrorString(HOST, PORT), "No such object");

    // Now all other calls return the status of this failure.
    EXPECT_EQ(int32_t(RM_ListServerKeys(HOST, PORT, nullptr, nullptr)), NO_SUCH_OBJECT);
    EXPECT_EQ(int32_t(RM_ApplyPolicy(HOST, PORT, "all")), NO_SUCH_OBJECT);

    EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, "all"), RM_STATUS_OK);
}

TEST_F(Encryption, InvalidArgumentsAreNotPassedToTheLibrary)
{
    // These names are one character too long.
    const std::string lun(128, 'l'), adapter(1024, 'a'), client(80, 'c');
    RM_ELunName names[1];
    RM_ELunMigration migration;
    RM_ServerKeyAttribute attribute;
    char text[RM_SERVER_KEY_NAME_SIZE];
    state.calls = 0;

    for (const RM_STATUS status : {
             RM_ListELuns(HOST, PORT, capacity(0), names),
             RM_ListELuns(HOST, PORT, capacity(-1), names),
             RM_ListELuns(HOST, PORT, capacity(1), nullptr),
             RM_GetELunInformation(HOST, PORT, "lun", LunInfo(0).get()),
             RM_GetELunInformation(HOST, PORT, "lun", nullptr),
             RM_ShredELun(HOST, PORT, ""),
             RM_ShredELun(HOST, PORT, lun.c_str()),
             RM_AssociateELun(HOST, PORT, lun.c_str(), "vault"),
             RM_AssociateELun(HOST, PORT, "lun", ""),
             RM_GetELunMigrationStatus(HOST, PORT, lun.c_str(), capacity(1), &migration),
             RM_SetSoftwareEncryption(HOST, PORT, "fc0", 2),
             RM_SetSoftwareEncryption(HOST, PORT, adapter.c_str(), 1),
             RM_SetCryptoParams(HOST, PORT, 13),
             RM_SelectKeyManagerClient(HOST, PORT, client.c_str()),
             RM_ApplyPolicy(HOST, PORT, nullptr),
             RM_CreateServerKey(HOST, PORT, 192, text),
             RM_ListServerKeyAttributes(HOST, PORT, adapter.c_str(), capacity(1), &attribute),
         })
        EXPECT_EQ(status, RM_STATUS_ERROR_PARAM_VALUE);
    EXPECT_EQ(state.calls, 0);

    // A name of the maximum length is valid.
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, lun.c_str() + 1), RM_STATUS_OK);
}

TEST_F(Encryption, WrongCountsAndLengthsOfTheLibraryAreLimited)
{
    // The library reports more entries than the buffer can contain, and fills its texts completely.
    state.luns["data"] = {};
    state.extraCount = 1000;
    state.fillsFields = true;
    RM_EAdapter adapters[2];
    ASSERT_EQ(RM_ListEAdapters(HOST, PORT, capacity(2), adapters), RM_STATUS_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(strlen(adapters[1].name) + strlen(adapters[1].text), 1023u + 255);
    LunInfo info(2);
    ASSERT_EQ(RM_GetELunInformation(HOST, PORT, "data", info.get()), RM_STATUS_OK);
    EXPECT_EQ(info.get()->count, 2u);
    EXPECT_EQ(strlen(info.get()->text) + strlen(info.get()->entries[1].name), 255u + 127);
    char key[RM_SERVER_KEY_NAME_SIZE], version[RM_KEY_MANAGER_TEXT_SIZE];
    ASSERT_EQ(RM_CreateServerKey(HOST, PORT, 128, key), RM_STATUS_OK);
    ASSERT_EQ(RM_GetKeyManagerVersion(HOST, PORT, version), RM_STATUS_OK);
    EXPECT_EQ(strlen(key) + strlen(version), 1024u + 79);

    // The library reports a negative number of entries.
    state.extraCount = -1000;
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, capacity(2), adapters), RM_STATUS_OK);
    EXPECT_EQ(count, 0);
}
