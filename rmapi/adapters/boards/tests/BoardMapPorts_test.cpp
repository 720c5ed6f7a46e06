// CTest runs this file on a simulated host.
#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class BoardMapPortsTest : public AdapterTest {};

TEST_F(BoardMapPortsTest, FindsBusOfEachFamily)
{
    // IsPCIExpressUsingBoardNum() returns the kind of bus, in spite of its name. Silvar adapters have the bus of
    // Draxil. Brondel is a Bandcore family.
    constexpr std::pair<uint16_t, int> BUSES[] = {
        {DRAXIL, BUS_DRAXIL},      {PELLIX, BUS_PELLIX},        {SILVAR, BUS_DRAXIL},         {CASKEL, BUS_CASKEL},
        {DIREZOV_G5, BUS_DIREZOV}, {DIREZOV_FCOE, BUS_DIREZOV}, {BRONDEL_FCOE, BUS_BANDCORE}, {ZEVUDE_PLUS, BUS_ZEVUDE},
    };
    initializeLocalAdapters();
    for (const auto& [deviceId, bus] : BUSES)
        EXPECT_EQ(IsPCIExpressUsingBoardNum(port(deviceId)->board), bus) << port(deviceId)->model;

    // The simulated host has no adapters of these three families. So the test passes the family codes, and not board
    // numbers.
    constexpr uint32_t OSKELT_CODE = 0xF980, KETTIR_CODE = 0xFA00, OMBREL_CODE = 0xFD0D;
    EXPECT_EQ(IsPCIExpressUsingDeviceID(OSKELT_CODE), BUS_OSKELT);
    EXPECT_EQ(IsPCIExpressUsingDeviceID(KETTIR_CODE), BUS_KETTIR);
    EXPECT_EQ(IsPCIExpressUsingDeviceID(OMBREL_CODE), BUS_OMBREL);

    // These ports are not in the board map. Numbers from 256 belong to functions of converged adapters. If the family
    // of such a function is unknown, it counts as Bandcore.
    constexpr int CONVERGED_FUNCTION = 300;
    EXPECT_EQ(IsPCIExpressUsingBoardNum(-1), BUS_UNKNOWN);
    EXPECT_EQ(IsPCIExpressUsingBoardNum(CONVERGED_FUNCTION), BUS_BANDCORE);
    EXPECT_EQ(IsPCIExpressUsingHbaName({}), BUS_UNKNOWN);
}

TEST_F(BoardMapPortsTest, ReportsCaskelBusForTwoKettirModels)
{
    // Two models of the family Kettir have the bus of the newer family Caskel. The library recognizes these models by
    // their names in the product data (VPD).
    constexpr std::pair<const char*, int> MODELS[] = {
        {"KZ7434Ex-E", BUS_CASKEL}, {"KZ74444ExDC-E", BUS_CASKEL}, {"KZ7434Ex", BUS_KETTIR}};
    constexpr uint32_t KETTIR_CHIP = 0x12;
    constexpr uint16_t KETTIR_DEVICES[] = {0xFA00, 0xF0A5};
    sim::Port* const boards[] = {&port(PELLIX), &port(CASKEL)};  // an adapter with one port, and one with two
    for (const uint16_t deviceId : KETTIR_DEVICES) {
        for (const auto& [model, bus] : MODELS) {
            SCOPED_TRACE(testing::Message() << model << ", device " << std::hex << deviceId);
            for (sim::Port* board : boards) {
                (*board)->chipId = KETTIR_CHIP;
                (*board)->deviceId = deviceId;
                board->changeSetting("vpd.V2", model);
            }
            initializeLocalAdapters();
            for (const sim::Port* board : boards)
                EXPECT_EQ(IsPCIExpressUsingBoardNum((*board)->board), bus) << "board " << (*board)->board;
        }
    }
}

TEST_F(BoardMapPortsTest, FindsChannelOnlyIfPortNumberInVpdIsOne)
{
    // The product data (VPD) of an adapter contain the number of a port. GetHbaChannelNumber() returns 1 if this number
    // is exactly the text "1".
    for (const char* portNumber : {"1", "0", "", "10"}) {
        port(PELLIX).changeSetting("vpd.V4", portNumber);
        const int expected = std::string(portNumber) == "1" ? 1 : 0;
        EXPECT_EQ(GetHbaChannelNumber(port(PELLIX)->board), expected) << "port number '" << portNumber << "'";
    }
}

TEST_F(BoardMapPortsTest, AcceptsNamesWithValidFormat)
{
    // The first four bits of a name are its format. The formats 1, 2, 3, 5 and those from C on are valid. In format 1,
    // the next 12 bits must be 0.
    constexpr std::pair<HBA_NAME, bool> NAMES[] = {
        {{{0x10, 0x00, 0, 0, 0, 0, 0, 1}}, true},
        {{{0x10, 0x01, 0, 0, 0, 0, 0, 1}}, false},
        {{{0x11, 0x00, 0, 0, 0, 0, 0, 1}}, false},
        {{{0x2F, 0xFF, 0, 0, 0, 0, 0, 1}}, true},
        {{{0x3A}}, true},
        {{{0x40}}, false},
        {{{0x50}}, true},
        {{{0x60}}, false},
        {{{0xB0}}, false},
        {{{0xC0}}, true},
        {{{0xFF}}, true},
        {{}, false},
    };
    for (const auto& [name, isValid] : NAMES)
        EXPECT_EQ(ValidateWwn(&name), isValid ? RM_STATUS_OK : RM_STATUS_ERROR_WWN_FORMAT)
            << "the name begins with " << std::hex << int(name.wwn[0]) << ":" << int(name.wwn[1]);
    EXPECT_EQ(ValidateWwn(nullptr), RM_STATUS_ERROR_WWN_FORMAT);
}
