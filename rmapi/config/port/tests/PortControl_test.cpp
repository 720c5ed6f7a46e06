// run: simhost
#include "rmapi/config/port/PortControl.h"

#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "simulation/testing/AttributeBlocksTest.h"

constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class LinkSettings : public AttributeBlocksTest {};

TEST_F(LinkSettings, OnlySli4FcPortsSupportForcedLinkSpeed)
{
    // The PCI device id of each port, and whether a forced speed is supported
    constexpr std::pair<uint16_t, uint8_t> PORTS[] = {{0xF100, 0}, {0xE260, 0}, {0xE200, 1}, {0xF400, 1}};
    for (const auto& [kind, expected] : PORTS) {
        uint8_t supported = 0xFF;
        EXPECT_EQ(getForcedLinkSpeedSupport(wwpnOf(port(kind)), &supported), RM_STATUS_OK);
        EXPECT_EQ(supported, expected) << std::hex << kind;
    }
}

TEST_F(LinkSettings, AdapterHasForcedSpeedAfterSet)
{
    constexpr size_t SPEED_OFFSET = 22;
    constexpr int UNUSED_BIT = 0x10000;
    const sim::Port& adapter = port(0xF400, 1);
    uint8_t config[252] = {};
    EXPECT_EQ(CRM_SetForcedLinkSpeed(wwpnOf(adapter), UNUSED_BIT | LINK_SPEED_8G), RM_STATUS_OK);
    EXPECT_EQ(ReadForcedLinkSpeed(adapter->board, config), 0);
    EXPECT_EQ(loadLe<uint16_t>(config + SPEED_OFFSET), LINK_SPEED_8G);
    EXPECT_NE(CRM_SetForcedLinkSpeed(wwpnOf(port(0xF100)), LINK_SPEED_8G), RM_STATUS_OK);
}

TEST_F(LinkSettings, ReportsLinkThatIsKeptDown)
{
    // The link is up.
    sim::Port& adapter = port(0xE300);
    uint8_t state = 0, held = 9;
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, KDL_LINK_UP);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), RM_STATUS_OK);
    EXPECT_EQ(held, 0);

    // The driver keeps the link down.
    KDL_SetPersistLinkDown(adapter->board, 1);
    sim::setLink(adapter, sim::LinkState::Down);
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), RM_STATUS_OK);
    EXPECT_EQ(held, 1);

    // Each failure of the driver is converted to a status code.
    constexpr struct {
        int driverResult;
        RM_STATUS expectedStatus;
    } CASES[] = {{1, RM_STATUS_ERROR},
                 {2, RM_STATUS_ERROR_NOT_SUPPORTED},
                 {3, RM_STATUS_ERROR_INVALID_HANDLE},
                 {4, RM_STATUS_ERROR_STATE_VALUE},
                 {7, RM_STATUS_ERROR}};
    for (const auto& row : CASES) {
        sim::injectFault({.call = "KDL_GetPersistLinkDown", .result = row.driverResult});
        EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), row.expectedStatus) << row.driverResult;
    }
    sim::injectFault({.call = "KDL_GetLinkInfo", .result = 3});
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), RM_STATUS_ERROR);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN) << "a failure must not change the output";
}

TEST(LinkSpeedTexts, AreAcceptedInSeveralForms)
{
    const struct {
        const char* text;
        RM_STATUS status;
        uint16_t code;
    } rows[] = {
        {"auto", RM_STATUS_OK, LINK_SPEED_AUTO},        {"Auto Detect", RM_STATUS_OK, LINK_SPEED_AUTO},
        {"AUTOMATIC", RM_STATUS_OK, LINK_SPEED_AUTO},   {"1", RM_STATUS_OK, LINK_SPEED_1G},
        {"10", RM_STATUS_OK, LINK_SPEED_10G},           {"16", RM_STATUS_OK, LINK_SPEED_16G},
        {"16 gbit/sec", RM_STATUS_OK, LINK_SPEED_16G},  {"64 Gbit/sec", RM_STATUS_OK, LINK_SPEED_64G},
        {"16GBIT/SEC", RM_STATUS_ERROR_INVALID_ARG, 0}, {"3", RM_STATUS_ERROR_INVALID_ARG, 0},
        {"", RM_STATUS_ERROR_INVALID_ARG, 0},           {"LAST CODE MARKER", RM_STATUS_ERROR_INVALID_ARG, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        uint16_t code = 0;
        EXPECT_EQ(strSpeedValToInitLinkCode(&code, row.text, 256), row.status);
        EXPECT_EQ(code, row.code);
    }
    uint16_t code = 0;
    EXPECT_EQ(strSpeedValToInitLinkCode(&code, "16", 1), RM_STATUS_OK) << "only the first character counts";
    EXPECT_EQ(code, LINK_SPEED_1G);
}
