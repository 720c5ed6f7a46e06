// CTest runs this file on a simulated host: --scenario none
#include <gtest/gtest.h>

#include "RmEncryption.h"
#include "RmHost.h"
#include "simulation/encryptionlibrary/Seal.h"
#include "simulation/testing/CtTest.h"

namespace {

// Status codes of the encryption library. If a call is refused after a failure, it returns the negative code of this
// failure as the unsigned type RM_STATUS.
constexpr int32_t LIBRARY_NO_SUCH_OBJECT = -10001, LIBRARY_MORE_DATA = -10017;

// These arguments have no effect: all calls go to the encryption library on this host.
constexpr HBA_NAME HOST = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}}, PORT = {{1, 2, 3}};

// The tests use a simulated encryption library. It has the adapters "fc0" and "fc1", and no LUNs.
class Encryption : public testing::Test {
protected:
    Encryption()
    {
        state = {};
        EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
    }
    // Sets `count` to the capacity of a list, and returns its address. The call that fills the list then changes
    // `count` to the number of entries.
    int32_t* setCapacity(int32_t entries)
    {
        count = entries;
        return &count;
    }

    seal::State& state = seal::getEncryptionSimulationState();  // the data of the simulated encryption library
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

TEST_F(Encryption, ListsAdaptersWithSettingsAndDescribesTheLibrary)
{
    // setCapacity() stores the capacity of the list in `count`. The call replaces it by the number of adapters.
    constexpr int DISABLE = 0, ENABLE = 1;
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc0", ENABLE), RM_STATUS_OK);
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc1", DISABLE), RM_STATUS_OK);
    RM_EAdapter adapters[3];
    ASSERT_EQ(RM_ListEAdapters(HOST, PORT, setCapacity(3), adapters), RM_STATUS_OK);
    ASSERT_EQ(count, 2);
    EXPECT_STREQ(adapters[1].name, "fc1");
    EXPECT_STREQ(adapters[1].text, "Adapter fc1");
    EXPECT_EQ(adapters[0].value, 1u) << "software encryption must be enabled";
    EXPECT_EQ(adapters[1].value, 0u) << "software encryption must be disabled";

    // The library describes itself by a text and three numbers. The simulated library fills the numbers with the bytes
    // 0, 1, 2 and so on.
    char text[RM_RIZSEC_INFO_TEXT_SIZE];
    RM_RizSecInfo info;
    ASSERT_EQ(RM_GetRizSecInfo(HOST, PORT, text, &info), RM_STATUS_OK);
    EXPECT_STREQ(text, "Simulated encryption");
    EXPECT_EQ(info.values[2], 0x0B0A0908u);
}

TEST_F(Encryption, LunsCanBeProvisionedAndRemoved)
{
    // RM_AssociateELun() associates a LUN with a text, here "vault". The second call has no name of a LUN. So the
    // simulated library provisions a new LUN, and uses the text as its name.
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "data"), RM_STATUS_OK);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "data", "vault"), RM_STATUS_OK);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "", "logs"), RM_STATUS_OK);
    EXPECT_EQ(RM_ExportELunAssociation(HOST, PORT, "data", file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(file), "vault");
    RM_ELunName names[2];
    ASSERT_EQ(RM_ListELuns(HOST, PORT, setCapacity(2), names), RM_STATUS_OK);
    EXPECT_STREQ(names[1], "logs");

    // The information about a LUN has two entries, which do not fit into the first buffer.
    LunInfo tooSmall(1);
    EXPECT_EQ(RM_GetELunInformation(HOST, PORT, "data", tooSmall.get()), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(tooSmall.get()->count, 2u);

    // The simulated library reports two parts of the LUN "data", "dataa" and "datab". It fills each byte of a number
    // with its offset in the record.
    LunInfo info(3);
    ASSERT_EQ(RM_GetELunInformation(HOST, PORT, "data", info.get()), RM_STATUS_OK);
    EXPECT_EQ(info.get()->count, 2u);
    EXPECT_EQ(info.get()->value, 0x03020100u);
    EXPECT_STREQ(info.get()->text, "vault");
    EXPECT_EQ(info.get()->values[7], 0x23222120u);  // at the offset 0x120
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
    // A migration converts the data of a LUN. The migration of the LUN "a" is paused during the whole test. The calls
    // control only the migration of the LUN "b".
    state.luns = {{"a", {.migration = seal::PAUSED}}, {"b", {}}};
    const seal::Migration& migration = state.luns["b"].migration;
    EXPECT_EQ(RM_StartELunMigration(HOST, PORT, "b"), RM_STATUS_OK);
    EXPECT_EQ(migration, seal::RUNNING);
    EXPECT_EQ(RM_PauseELunMigration(HOST, PORT, "b"), RM_STATUS_OK);
    EXPECT_EQ(migration, seal::PAUSED);
    EXPECT_EQ(RM_ResumeELunMigration(HOST, PORT, "b"), RM_STATUS_OK);
    EXPECT_EQ(migration, seal::RUNNING);
    EXPECT_EQ(RM_StopELunMigration(HOST, PORT, "b"), RM_STATUS_OK);
    EXPECT_EQ(migration, seal::STOPPED);

    // Without the name of a LUN, all migrations are listed.
    RM_ELunMigration migrations[2];
    ASSERT_EQ(RM_GetELunMigrationStatus(HOST, PORT, nullptr, setCapacity(2), migrations), RM_STATUS_OK);
    EXPECT_EQ(count, 2);

    // With a name, only this migration is listed. The simulated library fills the values with different bytes.
    // RM_ELunMigration does not contain the field with the bytes 8c to 8f.
    ASSERT_EQ(RM_GetELunMigrationStatus(HOST, PORT, "b", setCapacity(2), migrations), RM_STATUS_OK);
    EXPECT_EQ(count, 1);
    EXPECT_STREQ(migrations[0].name, "b");
    constexpr size_t VALUES_SIZE = sizeof(RM_ELunMigration) - offsetof(RM_ELunMigration, firstValues);
    EXPECT_EQ(hexText(migrations[0].firstValues, VALUES_SIZE),
              "03000000"            // firstValues[0]: the state seal::STOPPED
              "88898a8b"            // firstValues[1]
              "9091929394959697"    // wideValues[0]
              "98999a9b9c9d9e9f"    // wideValues[1]
              "a0a1a2a3"            // lastValues[0]
              "a4a5a6a7"            // lastValues[1]
              "a8a9aaabacadaeaf"    // packed[0]
              "b0b1b2b3b4b5b6b7");  // packed[1]
}

TEST_F(Encryption, CryptoModesAreConverted)
{
    // Callers use the numbers 0 to 12 for the codes of the encryption library. When a mode is read, the highest 8 bits
    // of its code are ignored.
    //
    // The simulated library supports mode 1, a mode without a number, and mode 12. The second mode leaves modes[1]
    // unchanged. Mode 12 (0x2010140) is read as mode 8 (0x10140).
    constexpr int32_t UNCHANGED = -1;
    int32_t modes[3] = {UNCHANGED, UNCHANGED, UNCHANGED};
    ASSERT_EQ(RM_ListCryptoParams(HOST, PORT, setCapacity(3), modes), RM_STATUS_OK);
    EXPECT_EQ(std::vector(modes, modes + 3), (std::vector{1, UNCHANGED, 8}));

    // The codes of mode 1 (0x10210) and mode 3 (0x1010210) also differ only in the highest bits. So mode 3 is read as
    // mode 1.
    constexpr uint32_t CODE_OF_MODE_3 = 0x1010210;
    int32_t mode = UNCHANGED;
    EXPECT_EQ(RM_SetCryptoParams(HOST, PORT, 3), RM_STATUS_OK);
    EXPECT_EQ(state.mode, CODE_OF_MODE_3);
    EXPECT_EQ(RM_GetCryptoParams(HOST, PORT, &mode), RM_STATUS_OK);
    EXPECT_EQ(mode, 1);

    constexpr uint32_t UNKNOWN_MODE = 0x77777;
    state.mode = UNKNOWN_MODE;
    EXPECT_EQ(RM_GetCryptoParams(HOST, PORT, &mode), RM_STATUS_ERROR_INTERNAL_CALL);
}

TEST_F(Encryption, KeyManagersPoliciesAndKeysCanBeChanged)
{
    // A client connects to a key manager. The second of the two clients is selected.
    RM_KeyManagerName clients[2], text;
    ASSERT_EQ(RM_ListKeyManagerClients(HOST, PORT, setCapacity(2), clients), RM_STATUS_OK);
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, ""), RM_STATUS_OK) << "an empty name is also valid";
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, clients[1]), RM_STATUS_OK);
    EXPECT_EQ(RM_GetSelectedKeyManagerClient(HOST, PORT, text), RM_STATUS_OK);
    EXPECT_STREQ(text, "kmip");
    EXPECT_EQ(RM_GetKeyManagerVersion(HOST, PORT, text), RM_STATUS_OK);
    EXPECT_STREQ(text, "kmip 2.1");

    EXPECT_EQ(RM_ConfigureKeyManagerClient(HOST, PORT, "server=1"), RM_STATUS_OK);
    EXPECT_EQ(RM_GetKeyManagerClientParamsFile(HOST, PORT, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(file), "server=1");
    EXPECT_EQ(RM_InitializeKeyManagerClient(HOST, PORT), RM_STATUS_OK);
    EXPECT_TRUE(state.isClientStarted);

    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, "all"), RM_STATUS_OK);
    EXPECT_EQ(RM_GetPolicyFile(HOST, PORT, file.c_str()), RM_STATUS_OK);
    EXPECT_EQ(readFileContent(file), "all");

    // One key is created, and another key is installed. The list contains both keys. The library does not change the
    // field `unused` of an entry.
    char name[RM_SERVER_KEY_NAME_SIZE];
    ASSERT_EQ(RM_CreateServerKey(HOST, PORT, 512, name), RM_STATUS_OK);
    EXPECT_EQ(RM_InstallServerKeys(HOST, PORT, "old"), RM_STATUS_OK);
    RM_ServerKey keys[2] = {{}, {.unused = 77}};
    ASSERT_EQ(RM_ListServerKeys(HOST, PORT, setCapacity(2), keys), RM_STATUS_OK);
    EXPECT_STREQ(keys[0].name, name);
    EXPECT_STREQ(keys[1].name, "old");
    EXPECT_EQ(keys[1].unused, 77u);

    // The length of the created key is one of its attributes.
    RM_ServerKeyAttribute attributes[2];
    ASSERT_EQ(RM_ListServerKeyAttributes(HOST, PORT, name, setCapacity(2), attributes), RM_STATUS_OK);
    EXPECT_STREQ(attributes[0].name, "bits");
    EXPECT_STREQ(attributes[0].value, "512");

    // RM_CloseRizSecLibrary() also stops the client of the key manager.
    EXPECT_EQ(RM_CloseRizSecLibrary(), RM_STATUS_OK);
    EXPECT_FALSE(state.isClientStarted);
}

TEST_F(Encryption, OnlyListsCanBeReadAfterAListWasTooLong)
{
    // The library has two adapters, but the list has space for only one. Until the whole list has been read, all
    // functions that return no list fail.
    RM_EAdapter adapters[2];
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, setCapacity(1), adapters), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(int32_t(RM_ProvisionELun(HOST, PORT, "data")), LIBRARY_MORE_DATA);
    EXPECT_TRUE(state.luns.empty());

    // The capacity that the list needs is now in `count`. When the list has been read, all functions work again.
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, &count, adapters), RM_STATUS_OK);
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, "data"), RM_STATUS_OK);
}

TEST_F(Encryption, AllCallsFailAfterAFailureUntilTheLibraryIsLoadedAgain)
{
    // A call fails, because there is no such key. The log contains the status of the encryption library.
    RM_ServerKeyAttribute attribute;
    const std::string log = captureLog(TRACE_ENCRYPTION_MGMT, [&] {
        EXPECT_EQ(RM_ListServerKeyAttributes(HOST, PORT, "none", setCapacity(1), &attribute), RM_STATUS_ERROR_RIZSEC);
    });
    EXPECT_NE(log.find("Calling RizSec_ListKeyAttributes: eStatus=-10001"), log.npos) << log;
    EXPECT_EQ(count, 0);
    EXPECT_STREQ(RM_GetRizSecErrorString(HOST, PORT), "No such object");

    // Now all other calls return the status of this failure.
    EXPECT_EQ(int32_t(RM_ListServerKeys(HOST, PORT, nullptr, nullptr)), LIBRARY_NO_SUCH_OBJECT);
    EXPECT_EQ(int32_t(RM_ApplyPolicy(HOST, PORT, "all")), LIBRARY_NO_SUCH_OBJECT);

    // After the library has been loaded again, calls succeed.
    EXPECT_EQ(RM_LoadRizSecLibrary(), RM_STATUS_OK);
    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, "all"), RM_STATUS_OK);
}

TEST_F(Encryption, InvalidArgumentsAreNotPassedToTheLibrary)
{
    constexpr RM_STATUS REFUSED = RM_STATUS_ERROR_PARAM_VALUE;
    const std::string longLun(128, 'l'), longAdapter(1024, 'a'), longClient(80, 'c');  // one character too long
    RM_ELunName names[1];
    RM_ELunMigration migration;
    RM_ServerKeyAttribute attribute;
    char keyName[RM_SERVER_KEY_NAME_SIZE];
    state.calls = 0;

    // Lists without a buffer, or without capacity. The argument of setCapacity() and of LunInfo is the capacity of a
    // list.
    EXPECT_EQ(RM_ListELuns(HOST, PORT, setCapacity(0), names), REFUSED);
    EXPECT_EQ(RM_ListELuns(HOST, PORT, setCapacity(-1), names), REFUSED);
    EXPECT_EQ(RM_ListELuns(HOST, PORT, setCapacity(1), nullptr), REFUSED);
    EXPECT_EQ(RM_GetELunInformation(HOST, PORT, "lun", LunInfo(0).get()), REFUSED);
    EXPECT_EQ(RM_GetELunInformation(HOST, PORT, "lun", nullptr), REFUSED);

    // Names that are missing or too long
    EXPECT_EQ(RM_ShredELun(HOST, PORT, ""), REFUSED);
    EXPECT_EQ(RM_ShredELun(HOST, PORT, longLun.c_str()), REFUSED);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, longLun.c_str(), "vault"), REFUSED);
    EXPECT_EQ(RM_AssociateELun(HOST, PORT, "lun", ""), REFUSED);
    EXPECT_EQ(RM_GetELunMigrationStatus(HOST, PORT, longLun.c_str(), setCapacity(1), &migration), REFUSED);
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, longAdapter.c_str(), 1), REFUSED);
    EXPECT_EQ(RM_SelectKeyManagerClient(HOST, PORT, longClient.c_str()), REFUSED);
    EXPECT_EQ(RM_ApplyPolicy(HOST, PORT, nullptr), REFUSED);
    EXPECT_EQ(RM_ListServerKeyAttributes(HOST, PORT, longAdapter.c_str(), setCapacity(1), &attribute), REFUSED);

    // Numbers that are not valid
    EXPECT_EQ(RM_SetSoftwareEncryption(HOST, PORT, "fc0", 2), REFUSED) << "only 0 and 1 are valid";
    EXPECT_EQ(RM_SetCryptoParams(HOST, PORT, 13), REFUSED) << "the last mode is 12";
    EXPECT_EQ(RM_CreateServerKey(HOST, PORT, 192, keyName), REFUSED) << "there are no keys with 192 bits";

    EXPECT_EQ(state.calls, 0) << "the encryption library must not have been called";

    // A name of the maximum length is valid.
    EXPECT_EQ(RM_ProvisionELun(HOST, PORT, longLun.substr(1).c_str()), RM_STATUS_OK);
}

TEST_F(Encryption, WrongCountsAndLengthsOfTheLibraryAreLimited)
{
    // The encryption library reports more entries than the buffer can contain. Its texts have no terminating zero.
    state.luns["data"] = {};
    state.extraCount = 1000;
    state.returnsDamagedTexts = true;

    // The count is limited to the capacity. The last character of each text is replaced by the terminating zero.
    RM_EAdapter adapters[2];
    ASSERT_EQ(RM_ListEAdapters(HOST, PORT, setCapacity(2), adapters), RM_STATUS_OK);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(strlen(adapters[1].name), sizeof adapters[1].name - 1);
    EXPECT_EQ(strlen(adapters[1].text), sizeof adapters[1].text - 1);

    LunInfo info(2);
    ASSERT_EQ(RM_GetELunInformation(HOST, PORT, "data", info.get()), RM_STATUS_OK);
    EXPECT_EQ(info.get()->count, 2u);
    EXPECT_EQ(strlen(info.get()->text), sizeof info.get()->text - 1);
    EXPECT_EQ(strlen(info.get()->entries[1].name), sizeof(RM_ELunName) - 1);

    char keyName[RM_SERVER_KEY_NAME_SIZE], version[RM_KEY_MANAGER_TEXT_SIZE];
    ASSERT_EQ(RM_CreateServerKey(HOST, PORT, 128, keyName), RM_STATUS_OK);
    EXPECT_EQ(strlen(keyName), sizeof keyName - 1);
    ASSERT_EQ(RM_GetKeyManagerVersion(HOST, PORT, version), RM_STATUS_OK);
    EXPECT_EQ(strlen(version), sizeof version - 1);

    // The encryption library reports a negative number of entries.
    state.extraCount = -1000;
    EXPECT_EQ(RM_ListEAdapters(HOST, PORT, setCapacity(2), adapters), RM_STATUS_OK);
    EXPECT_EQ(count, 0);
}
