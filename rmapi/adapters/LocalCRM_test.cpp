// run: simhost
#include "rmapi/adapters/LocalCRM.h"

#include <gmock/gmock.h>
#include <sys/utsname.h>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "rmapi/adapters/LocalAdapters.h"

namespace {

// Checks the local calls on simulated ports and on the host that runs the test. Settings are made
// through one call and read back through another, and driver failures are injected to see which
// status a caller gets. Where a call fails, some tests also check that the caller's variable keeps
// its former value.
class LocalCRM : public StartedAdapterTest {};

// No simulated port has this name. Calls that take the semaphore answer it with 3,
// getDriverParamVal with 5.
constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

}  // namespace

TEST_F(LocalCRM, AWindowOfTheConfigurationSpace)
{
    const sim::Port& adapter = port(0xE200);
    uint8_t ids[6] = {};
    // Offset 2 holds the PCI device ID, in little-endian order. The count of 2 limits the read,
    // not the buffer size of 6, so the bytes behind it stay 0.
    EXPECT_EQ(CRM_GetPCIConfigInfo(nameOf(adapter), ids, sizeof ids, 2, 2), 0u);
    EXPECT_EQ(loadLe<uint16_t>(ids), 0xE200);
    EXPECT_EQ(loadLe<uint16_t>(ids + 2), 0);
    // Lies beyond the 4096 bytes that a PCI Express configuration space has.
    EXPECT_EQ(CRM_GetPCIConfigInfo(nameOf(adapter), ids, sizeof ids, 5000, 2), 1u);
    EXPECT_EQ(CRM_GetPCIConfigInfo(UNKNOWN, ids, sizeof ids, 0, 2), 3u);
}

TEST_F(LocalCRM, TheForcedSpeedIsTheAdapters)
{
    constexpr size_t SPEED = 22;
    const sim::Port& adapter = port(0xF400, 1);
    uint8_t config[252] = {};
    // The bit above the low 16 must be dropped, so the port receives plain LINK_SPEED_8G.
    EXPECT_EQ(CRM_SetForcedLinkSpeed(nameOf(adapter), 0x10000 | LINK_SPEED_8G), 0u);
    EXPECT_EQ(ReadForcedLinkSpeed(adapter->board, config), 0);
    EXPECT_EQ(loadLe<uint16_t>(config + SPEED), LINK_SPEED_8G);
    EXPECT_NE(CRM_SetForcedLinkSpeed(nameOf(port(0xF100)), LINK_SPEED_8G), 0u);
}

TEST_F(LocalCRM, LinksThatAreHeldDown)
{
    sim::Port& adapter = port(0xE300);
    uint8_t state = 0, held = 9;
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), 0u);
    EXPECT_EQ(state, KDL_LINK_UP);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), 0u);
    EXPECT_EQ(held, 0);

    // Both steps are needed for KDL_LINK_HELD_DOWN: the setting that holds the link, and the link
    // actually going down.
    KDL_SetPersistLinkDown(adapter->board, 1);
    sim::setLink(adapter, sim::LinkState::Down);
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), 0u);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), 0u);
    EXPECT_EQ(held, 1);

    // What the driver returns and what the caller gets: 1, 2 and 3 pass unchanged, 4 becomes 109,
    // and 7 becomes the general 1.
    constexpr struct {
        int driver;
        RM_STATUS status;
    } CASES[] = {{1, 1}, {2, 2}, {3, 3}, {4, 109}, {7, 1}};
    for (const auto& row : CASES) {
        sim::inject({.call = "KDL_GetPersistLinkDown", .result = row.driver});
        EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), row.status) << row.driver;
    }
    sim::inject({.call = "KDL_GetLinkInfo", .result = 3});
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), 1u);
    // Left from the successful call above, as the failed one does not touch it.
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN);
}

TEST_F(LocalCRM, NewFirmwareWaitsForAReset)
{
    uint8_t record[4] = {};
    EXPECT_EQ(CRM_GetResetNeededStatus_V1(nameOf(port(0xE300)), record), 0u);
    EXPECT_EQ(record[0], 0);
    EXPECT_EQ(CRM_GetResetNeededStatus_V1(UNKNOWN, record), 3u);
}

TEST_F(LocalCRM, TheOperatingSystem)
{
    utsname kernel;
    ASSERT_EQ(uname(&kernel), 0);
    char text[64];
    EXPECT_EQ(CRM_GetOsVersionStr(text, sizeof text), 0x40000u);
    EXPECT_THAT(text, testing::StartsWith("Linux "));
    EXPECT_THAT(text, testing::HasSubstr(std::string(" ") + kernel.machine));

    // The question marks show that the text and its terminator are really written; six bytes are
    // just enough for "Linux".
    char shortText[6] = "?????";
    CRM_GetOsVersionStr(shortText, sizeof shortText);
    EXPECT_STREQ(shortText, "Linux");
    CRM_GetOsVersionStr(shortText, 3);
    EXPECT_STREQ(shortText, "Li");
}

TEST_F(LocalCRM, DriverParametersOfAPortThatIsNotHere)
{
    uint32_t* value = nullptr;
    // The port is looked for before any list is read, so the pointer stays null.
    EXPECT_EQ(getDriverParamVal(UNKNOWN, "lun-queue-depth", &value), 5u);
    EXPECT_EQ(value, nullptr);
}
