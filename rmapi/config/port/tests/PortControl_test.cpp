// CTest runs this file on a simulated host.
#include "rmapi/config/port/PortControl.h"

#include <gmock/gmock.h>

#include "RmAttributes.h"
#include "common/Bytes.h"
#include "simulation/testing/AttributeBlocksTest.h"

using LinkSettings = AttributeBlocksTest;

TEST_F(LinkSettings, OnlySli4FcPortsSupportForcedLinkSpeed)
{
    constexpr struct {
        uint16_t adapter;
        uint8_t isSupported;
    } ROWS[] = {
        {PELLIX, 0},        // an SLI-3 port
        {DIREZOV_FCOE, 0},  // an FCoE port
        {DIREZOV_G5, 1},
        {ZEVUDE, 1},
    };
    for (const auto& row : ROWS) {
        const sim::Port& port = this->port(row.adapter);
        uint8_t isSupported = 0xFF;
        EXPECT_EQ(getForcedLinkSpeedSupport(wwpnOf(port), &isSupported), RM_STATUS_OK);
        EXPECT_EQ(isSupported, row.isSupported) << port->modelDescription;
    }
}

TEST_F(LinkSettings, AdapterHasForcedSpeedAfterSet)
{
    constexpr int UNUSED_BIT = 0x10000;  // must be ignored
    const sim::Port& adapter = port(ZEVUDE, 1);
    EXPECT_EQ(CRM_SetForcedLinkSpeed(wwpnOf(adapter), UNUSED_BIT | LINK_SPEED_8G), RM_STATUS_OK);

    // The adapter reports the speed in its configuration record.
    constexpr size_t CONFIG_SIZE = 252, SPEED_OFFSET = 22;
    uint8_t config[CONFIG_SIZE] = {};
    EXPECT_EQ(ReadForcedLinkSpeed(adapter->board, config), 0);
    EXPECT_EQ(loadLe<uint16_t>(config + SPEED_OFFSET), LINK_SPEED_8G);

    // This adapter does not support a forced speed.
    EXPECT_NE(CRM_SetForcedLinkSpeed(wwpnOf(port(PELLIX)), LINK_SPEED_8G), RM_STATUS_OK);
}

TEST_F(LinkSettings, ReportsLinkThatIsKeptDown)
{
    sim::Port& adapter = port(DIREZOV_G6);
    uint8_t state = 0, isKeptDown = 9;
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, KDL_LINK_UP);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &isKeptDown), RM_STATUS_OK);
    EXPECT_EQ(isKeptDown, 0);

    // The driver keeps the link down from the next reset on.
    constexpr int KEEP_DOWN = 1;
    KDL_SetPersistLinkDown(adapter->board, KEEP_DOWN);
    ASSERT_EQ(KDL_ResetAdapter(adapter->board, KDL_RESET_PORT), KDL_OK);
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), RM_STATUS_OK);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN);
    EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &isKeptDown), RM_STATUS_OK);
    EXPECT_EQ(isKeptDown, 1);

    // Each failure of the driver is converted to a status code.
    constexpr struct {
        int driverResult;
        RM_STATUS expectedStatus;
    } CASES[] = {
        {1, RM_STATUS_ERROR},
        {2, RM_STATUS_ERROR_NOT_SUPPORTED},
        {3, RM_STATUS_ERROR_INVALID_HANDLE},
        {4, RM_STATUS_ERROR_STATE_VALUE},
        {7, RM_STATUS_ERROR},  // an unknown result
    };
    for (const auto& row : CASES) {
        sim::injectFault({.call = "KDL_GetPersistLinkDown", .result = row.driverResult});
        EXPECT_EQ(CRM_GetPersistLinkDownCfg(adapter->board, &isKeptDown), row.expectedStatus)
            << "result of the driver: " << row.driverResult;
    }

    // CRM_GetLinkInfo() returns RM_STATUS_ERROR for each failure of KDL_GetLinkInfo().
    sim::injectFault({.call = "KDL_GetLinkInfo", .result = 3});
    EXPECT_EQ(CRM_GetLinkInfo(adapter->board, &state), RM_STATUS_ERROR);
    EXPECT_EQ(state, KDL_LINK_HELD_DOWN) << "a failure must not change the output";
}

TEST(LinkSpeedTexts, AreAcceptedInSeveralForms)
{
    constexpr uint32_t BUFFER_SIZE = 256;
    const struct {
        const char* text;
        uint16_t expectedCode;
    } validTexts[] = {
        {"auto", LINK_SPEED_AUTO},       {"Auto Detect", LINK_SPEED_AUTO},
        {"AUTOMATIC", LINK_SPEED_AUTO},  {"1", LINK_SPEED_1G},
        {"10", LINK_SPEED_10G},          {"16", LINK_SPEED_16G},
        {"16 gbit/sec", LINK_SPEED_16G}, {"64 Gbit/sec", LINK_SPEED_64G},
    };
    for (const auto& row : validTexts) {
        uint16_t code = 0;
        EXPECT_EQ(strSpeedValToInitLinkCode(&code, row.text, BUFFER_SIZE), RM_STATUS_OK) << row.text;
        EXPECT_EQ(code, row.expectedCode) << row.text;
    }

    // In the first text, there is no blank after the number. The last text describes LINK_SPEED_CODES_END, which is
    // only the end of the list of codes, and not a speed.
    for (const char* invalidText : {"16GBIT/SEC", "3", "", "LAST CODE MARKER"}) {
        uint16_t code = 0;
        EXPECT_EQ(strSpeedValToInitLinkCode(&code, invalidText, BUFFER_SIZE), RM_STATUS_ERROR_INVALID_ARG)
            << invalidText;
        EXPECT_EQ(code, 0) << invalidText;
    }

    // The buffer ends after the first character of the text.
    uint16_t code = 0;
    EXPECT_EQ(strSpeedValToInitLinkCode(&code, "16", 1), RM_STATUS_OK);
    EXPECT_EQ(code, LINK_SPEED_1G);
}
