#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "RmCim.h"
#include "RmHost.h"
#include "common/Bytes.h"
#include "rmapi/remote/cim/CimApi.h"
#include "simulation/testing/Processes.h"

namespace {

CIMCredentials makeCredentials(const std::string& address, const char* user = "manager")
{
    CIMCredentials credentials{};
    credentials.port = DEFAULT_CIM_PORT;
    copyText(credentials.address, address);
    copyText(credentials.userName, user);
    return credentials;
}

// Adds, replaces or removes a host in the table of CIM hosts.
RM_STATUS changeHostTable(const CIMCredentials& credentials, RM_CimOperation operation)
{
    return RM_HandleCimHostEntry(&credentials, operation);
}

// Returns the user name that the table contains for a host, or "none" if it does not contain the host.
std::string findUser(const char* address)
{
    CIMCredentials found;
    return RM_GetCimHostEntry(address, &found) == RM_STATUS_OK ? found.userName : "none";
}

class CimHosts : public testing::Test {
protected:
    CimHosts() { RM_InitCimLookupTable(); }
    ~CimHosts() override { RM_DeleteCimLookupTable(); }
};

}  // namespace

TEST_F(CimHosts, AreIdentifiedByTheirAddress)
{
    // A host can be added only once. makeCredentials() uses the user name "manager", unless the test passes another
    // name. findUser() returns "none" for a host that is not in the table.
    EXPECT_EQ(changeHostTable(makeCredentials("10.0.0.1"), CIM_HOST_ADD), RM_STATUS_OK);
    EXPECT_EQ(changeHostTable(makeCredentials("10.0.0.1", "other"), CIM_HOST_ADD), RM_STATUS_ERROR);
    EXPECT_EQ(findUser("10.0.0.1"), "manager");

    EXPECT_EQ(changeHostTable(makeCredentials("10.0.0.1", "other"), CIM_HOST_REPLACE), RM_STATUS_OK);
    EXPECT_EQ(findUser("10.0.0.1"), "other");

    // Remove the host. It cannot be removed twice.
    EXPECT_EQ(changeHostTable(makeCredentials("10.0.0.1"), CIM_HOST_REMOVE), RM_STATUS_OK);
    EXPECT_EQ(changeHostTable(makeCredentials("10.0.0.1"), CIM_HOST_REMOVE), RM_STATUS_ERROR);
    EXPECT_EQ(findUser("10.0.0.1"), "none");

    constexpr auto UNKNOWN_OPERATION = RM_CimOperation(3);
    EXPECT_EQ(changeHostTable(makeCredentials("10.0.0.1"), UNKNOWN_OPERATION), RM_STATUS_ERROR);

    // Add a host whose address fills the whole field. CIM_HOST_REPLACE also adds hosts that are not in the table yet.
    CIMCredentials full = makeCredentials("");
    memset(full.address, 'a', sizeof full.address);
    EXPECT_EQ(changeHostTable(full, CIM_HOST_REPLACE), RM_STATUS_OK);
    // The last character of such an address is ignored. So an address that differs only in this character, or that is
    // longer, belongs to the same host.
    full.address[sizeof full.address - 1] = 'b';
    EXPECT_EQ(changeHostTable(full, CIM_HOST_ADD), RM_STATUS_ERROR);
    constexpr size_t LONGER_THAN_FIELD = 80;
    EXPECT_EQ(findUser(std::string(LONGER_THAN_FIELD, 'a').c_str()), "manager");
}

TEST_F(CimHosts, AreListedInTheOrderOfTheirAddresses)
{
    // The table sorts its hosts by address. So add them in a different order.
    for (const char* address : {"c", "a", "b"})
        EXPECT_EQ(changeHostTable(makeCredentials(address), CIM_HOST_ADD), RM_STATUS_OK);
    uint32_t count = 0;
    EXPECT_EQ(RM_GetCimCount(&count), RM_STATUS_OK);
    EXPECT_EQ(count, 3u);

    // The caller passes pointers to five records, which first contain the address "old".
    std::vector<CIMCredentials> entries(5, makeCredentials("old"));
    CIMCredentials* pointers[] = {&entries[0], &entries[1], &entries[2], &entries[3], &entries[4]};
    const auto joinAddresses = [&] {
        std::string all;
        for (const CIMCredentials& entry : entries)
            all += entry.address + std::string(",");
        return all;
    };

    // Read only two hosts, and then more hosts than there are. Records without a host are cleared.
    EXPECT_EQ(RM_GetCimEntries(2, pointers), RM_STATUS_OK);
    EXPECT_EQ(joinAddresses(), "a,b,old,old,old,");
    EXPECT_EQ(RM_GetCimEntries(5, pointers), RM_STATUS_OK);
    EXPECT_EQ(joinAddresses(), "a,b,c,,,");

    // The pointer for the second host is null. The records do not change.
    pointers[1] = nullptr;
    EXPECT_EQ(RM_GetCimEntries(5, pointers), RM_STATUS_ERROR);
    EXPECT_EQ(joinAddresses(), "a,b,c,,,");
}

TEST_F(CimHosts, AreFoundByBothFormsOfHostAddresses)
{
    // The user names show which of the two hosts was found.
    ASSERT_EQ(changeHostTable(makeCredentials("10.0.0.1", "ipv4"), CIM_HOST_ADD), RM_STATUS_OK);
    ASSERT_EQ(changeHostTable(makeCredentials("fd00::7", "ipv6"), CIM_HOST_ADD), RM_STATUS_OK);

    // `direct` contains an IPv4 address. `inTable` contains the id of an IPv6 address in the table of IP addresses.
    const HBA_NAME direct = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}};
    const RM_IP_INFO address = {{0xFD, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7}, 0, RM_IP_V6 | RM_IP_CIM};
    HBA_NAME inTable;
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&inTable, address), RM_STATUS_OK);
    CIMCredentials found{};
    EXPECT_EQ(GetHostCredentials(direct, &found), RM_STATUS_OK);
    EXPECT_STREQ(found.userName, "ipv4");
    EXPECT_EQ(GetHostCredentials(inTable, &found), RM_STATUS_OK);
    EXPECT_STREQ(found.userName, "ipv6");

    // This host address contains the same IPv4 address, but its first byte says that the host has an agent. So the
    // table of CIM hosts is not searched.
    EXPECT_EQ(GetHostCredentials({{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}}, &found), RM_STATUS_ERROR);
}

TEST_F(CimHosts, CannotBeUsedWithoutATable)
{
    // Delete the table that the fixture has created. Then all functions that need the table must fail.
    RM_DeleteCimLookupTable();
    CIMCredentials entry = makeCredentials("a");
    CIMCredentials* entries = &entry;
    uint32_t count;
    EXPECT_EQ(changeHostTable(entry, CIM_HOST_ADD), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetCimHostEntry("a", &entry), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetCimCount(&count), RM_STATUS_ERROR);
    EXPECT_EQ(RM_GetCimEntries(1, &entries), RM_STATUS_ERROR);
    EXPECT_EQ(RM_ClearCimLookupTable(), RM_STATUS_ERROR);
}

TEST_F(CimHosts, AreFoundInAForkedChild)
{
    // Another thread uses the table all the time, also during the forks. Each forked child must still be able to use
    // the table.
    ASSERT_EQ(changeHostTable(makeCredentials("10.0.0.1"), CIM_HOST_ADD), RM_STATUS_OK);
    std::atomic<bool> mustStop = false;
    std::jthread other([&] {
        while (!mustStop)
            findUser("10.0.0.1");
    });
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([] {
            alarm(60);  // ends the child if it waits for a lock
            return findUser("10.0.0.1") == "manager";
        })) << "the child did not find the host";
    mustStop = true;
}
