// run: simhost
#include "rmapi/config/port/PortControl.h"

#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "simulation/testing/AttributeBlocksTest.h"

constexpr HBA_NAME UNKNOWN = {{0x10, 0, 0, 1, 2, 3, 4, 5}};

class LinkSettings : public AttributeBlocksTest {};

TEST_F(LinkSettings, ForcedLinkSpeedIsForNewerFcPorts)
{
    constexpr std::pair<uint16_t, uint8_t> PORTS[] = {{0xF100, 0}, {0xE260, 0}, {0xE200, 1}, {0xF400, 1}};
    for (const auto& [kind, expected] : PORTS) {
        uint8_t supported = 0xFF;
        EXPECT_EQ(getForcedLinkSpeedSupport(wwpnOf(port(kind)), &supported), 0U);
        EXPECT_EQ(supported, expected) << std::hex << kind;
    }
}

TEST_F(LinkSettings, TheForcedSpeedIsTheAdapters)
{
    constexpr size_t SPEED = 22;
    const sim::Port& adapter = port(0xF400, 1);
    uint8_t config[252] = {};
    EXPECT_EQ(CRM_SetForcedLinkSpeed(wwpnOf(adapter), 0x10000 | LINK_SPEED_8G), 0u);
    EXPECT_EQ(ReadForcedLinkSpeed(adapter->board, config), 0);
    EXPECT_EQ(loadLe<uint16_t>(config + SPEED), LINK_SPEED_8G);
    EXPECT_NE(CRM_SetForcedLinkSpeed(wwpnOf(port(0xF100)), LINK_SPEED_8G), 0u);
}

TEST_F(LinkSettings, LinksThatAreHeldDown)
{
    sim::Port& adapter = port(0xE300);
    uint8_t state = 0, held = 9;
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), 0u);
    EXPECT_EQ(state, KDL_LINK_UP);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), 0u);
    EXPECT_EQ(held, 0);

    KDL_SetPersistLinkDown(adapter->board, 1);
    sim::setLink(adapter, sim::LinkState::Down);
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), 0u);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), 0u);
    EXPECT_EQ(held, 1);

    constexpr struct {
        int driver;
        RM_STATUS status;
    } CASES[] = {{1, 1}, {2, 2}, {3, 3}, {4, 109}, {7, 1}};
    for (const auto& row : CASES) {
        sim::injectFault({.call = "KDL_GetPersistLinkDown", .result = row.driver});
        EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &held), row.status) << row.driver;
    }
    sim::injectFault({.call = "KDL_GetLinkInfo", .result = 3});
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), 1u);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN);
}

TEST(LinkSpeedTexts, AreReadLeniently)
{
    const struct {
        const char* text;
        RM_STATUS status;
        uint16_t code;
    } rows[] = {
        {"auto", 0, LINK_SPEED_AUTO},
        {"Auto Detect", 0, LINK_SPEED_AUTO},
        {"AUTOMATIC", 0, LINK_SPEED_AUTO},
        {"1", 0, LINK_SPEED_1G},
        {"10", 0, LINK_SPEED_10G},
        {"16", 0, LINK_SPEED_16G},
        {"16 gbit/sec", 0, LINK_SPEED_16G},
        {"64 Gbit/sec", 0, LINK_SPEED_64G},
        {"16GBIT/SEC", 4, 0},
        {"3", 4, 0},
        {"", 4, 0},
        {"LAST CODE MARKER", 4, 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.text);
        uint16_t code = 0;
        EXPECT_EQ(strSpeedValToInitLinkCode(&code, row.text, 256), row.status);
        EXPECT_EQ(code, row.code);
    }
    uint16_t code = 0;
    EXPECT_EQ(strSpeedValToInitLinkCode(&code, "16", 1), 0u);  // no end within the size
    EXPECT_EQ(code, LINK_SPEED_1G);
}
