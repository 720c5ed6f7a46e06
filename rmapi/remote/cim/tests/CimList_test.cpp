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

CIMCredentials host(const std::string& address, const char* user = "manager")
{
    CIMCredentials credentials{};
    credentials.port = DEFAULT_CIM_PORT;
    copyText(credentials.address, address);
    copyText(credentials.userName, user);
    return credentials;
}

RM_STATUS change(const CIMCredentials& credentials, RM_CimOperation operation)
{
    return RM_HandleCimHostEntry(&credentials, operation);
}

std::string userAt(const char* address)
{
    CIMCredentials found;
    return RM_GetCimHostEntry(address, &found) == 0 ? found.userName : "none";
}

class CimHosts : public testing::Test {
protected:
    CimHosts() { RM_InitCimLookupTable(); }
    ~CimHosts() override { RM_DeleteCimLookupTable(); }
};

}  // namespace

TEST_F(CimHosts, AreKnownByTheirAddress)
{
    EXPECT_EQ(change(host("10.0.0.1"), CIM_HOST_ADD), 0u);
    EXPECT_EQ(change(host("10.0.0.1", "other"), CIM_HOST_ADD), 1u);
    EXPECT_EQ(userAt("10.0.0.1"), "manager");
    EXPECT_EQ(change(host("10.0.0.1", "other"), CIM_HOST_REPLACE), 0u);
    EXPECT_EQ(userAt("10.0.0.1"), "other");
    EXPECT_EQ(change(host("10.0.0.1"), CIM_HOST_REMOVE), 0u);
    EXPECT_EQ(change(host("10.0.0.1"), CIM_HOST_REMOVE), 1u);
    EXPECT_EQ(userAt("10.0.0.1"), "none");
    EXPECT_EQ(change(host("10.0.0.1"), RM_CimOperation(3)), 1u);

    CIMCredentials full = host("");
    memset(full.address, 'a', sizeof full.address);  // no end: 63 characters count
    EXPECT_EQ(change(full, CIM_HOST_REPLACE), 0u);
    full.address[63] = 'b';
    EXPECT_EQ(change(full, CIM_HOST_ADD), 1u);
    EXPECT_EQ(userAt(std::string(80, 'a').c_str()), "manager");
}

TEST_F(CimHosts, AreListedInOrder)
{
    for (const char* address : {"c", "a", "b"})
        EXPECT_EQ(change(host(address), CIM_HOST_ADD), 0u);
    uint32_t count = 0;
    EXPECT_EQ(RM_GetCimCount(&count), 0u);
    EXPECT_EQ(count, 3u);

    std::vector<CIMCredentials> entries(5, host("old"));
    CIMCredentials* places[] = {&entries[0], &entries[1], &entries[2], &entries[3], &entries[4]};
    const auto addresses = [&] {
        std::string all;
        for (const CIMCredentials& entry : entries)
            all += entry.address + std::string(",");
        return all;
    };
    EXPECT_EQ(RM_GetCimEntries(2, places), 0u);
    EXPECT_EQ(addresses(), "a,b,old,old,old,");
    EXPECT_EQ(RM_GetCimEntries(5, places), 0u);
    EXPECT_EQ(addresses(), "a,b,c,,,");
    places[1] = nullptr;
    EXPECT_EQ(RM_GetCimEntries(5, places), 1u);
    EXPECT_EQ(addresses(), "a,b,c,,,");
}

TEST_F(CimHosts, AreFoundByEitherFormOfHostAddress)
{
    ASSERT_EQ(change(host("10.0.0.1", "ipv4"), CIM_HOST_ADD), 0u);
    ASSERT_EQ(change(host("fd00::7", "ipv6"), CIM_HOST_ADD), 0u);

    const HBA_NAME direct = {{HOST_CIM, 0, 0, 0, 10, 0, 0, 1}};
    const RM_IP_INFO address = {{0xFD, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7}, 0, RM_IP_V6 | RM_IP_CIM};
    HBA_NAME inTable;
    ASSERT_EQ(RM_AddOOBAddressToLookupTable(&inTable, address), 0u);
    CIMCredentials found{};
    EXPECT_EQ(GetHostCredentials(direct, &found), 0u);
    EXPECT_STREQ(found.userName, "ipv4");
    EXPECT_EQ(GetHostCredentials(inTable, &found), 0u);
    EXPECT_STREQ(found.userName, "ipv6");
    EXPECT_EQ(GetHostCredentials({{HOST_OUT_OF_BAND, 0, 0, 0, 10, 0, 0, 1}}, &found), 1u);
}

TEST_F(CimHosts, NeedTheirTable)
{
    RM_DeleteCimLookupTable();
    CIMCredentials entry = host("a");
    CIMCredentials* entries = &entry;
    uint32_t count;
    EXPECT_EQ(change(entry, CIM_HOST_ADD), 1u);
    EXPECT_EQ(RM_GetCimHostEntry("a", &entry), 1u);
    EXPECT_EQ(RM_GetCimCount(&count), 1u);
    EXPECT_EQ(RM_GetCimEntries(1, &entries), 1u);
    EXPECT_EQ(RM_ClearCimLookupTable(), 1u);
}

TEST_F(CimHosts, AreKnownToAForkedChild)
{
    ASSERT_EQ(change(host("10.0.0.1"), CIM_HOST_ADD), 0u);
    std::atomic<bool> ends = false;
    std::jthread other([&] {
        while (!ends)
            userAt("10.0.0.1");
    });
    for (int i = 0; i < 20 && !HasFailure(); ++i)
        EXPECT_TRUE(runInOtherProcess([] {
            alarm(60);
            return userAt("10.0.0.1") == "manager";
        }));
    ends = true;
}
