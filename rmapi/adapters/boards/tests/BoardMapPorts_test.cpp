// run: simhost
#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class BoardMapPortsTest : public AdapterTest {};

TEST_F(BoardMapPortsTest, FindsBusOfEachFamily)
{
    constexpr std::pair<uint16_t, int> BUSES[] = {
        {0xF900, BUS_DRAXIL},  {0xF100, BUS_PELLIX},  {0xE100, BUS_DRAXIL},   {0xFE00, BUS_CASKEL},
        {0xE200, BUS_DIREZOV}, {0xE260, BUS_DIREZOV}, {0x0714, BUS_BANDCORE}, {0xF500, BUS_ZEVUDE},
    };
    startLocalAdapters();
    for (const auto& [device, bus] : BUSES)
        EXPECT_EQ(IsPCIExpressUsingBoardNum(port(device)->board), bus) << std::hex << device;

    // Families that no simulated adapter of this host has
    for (const auto& [family, bus] : {std::pair(0xF980u, BUS_OSKELT), {0xFA00u, BUS_KETTIR}, {0xFD0Du, BUS_OMBREL}})
        EXPECT_EQ(IsPCIExpressUsingDeviceID(family), bus);

    // Ports that are not in the board map. Numbers from 256 are functions of converged adapters.
    EXPECT_EQ(IsPCIExpressUsingBoardNum(-1), BUS_UNKNOWN);
    EXPECT_EQ(IsPCIExpressUsingBoardNum(300), BUS_BANDCORE);
    EXPECT_EQ(IsPCIExpressUsingHbaName({}), BUS_UNKNOWN);
}

TEST_F(BoardMapPortsTest, FindsNewerBusOfTwoKettirModels)
{
    constexpr uint32_t KETTIR_CHIP = 0x12;
    constexpr uint16_t KETTIR_DEVICES[] = {0xFA00, 0xF0A5};
    sim::Port* const boards[] = {&port(0xF100), &port(0xFE00)};  // an adapter with one port, and one with two
    for (const uint16_t device : KETTIR_DEVICES)
        for (const auto& [model, bus] :
             {std::pair("KZ7434Ex-E", BUS_CASKEL), {"KZ74444ExDC-E", BUS_CASKEL}, {"KZ7434Ex", BUS_KETTIR}}) {
            for (sim::Port* board : boards) {
                (*board)->chipId = KETTIR_CHIP;
                (*board)->deviceId = device;
                board->changeSetting("vpd.V2", model);
            }
            startLocalAdapters();
            for (const sim::Port* board : boards)
                EXPECT_EQ(IsPCIExpressUsingBoardNum((*board)->board), bus) << model << std::hex << " " << device;
        }
}

TEST_F(BoardMapPortsTest, FindsChannelOnlyIfPortNumberInVpdIsOne)
{
    sim::Port& board = port(0xF100);
    for (const auto& [text, channel] : {std::pair("1", 1), {"0", 0}, {"", 0}, {"10", 0}}) {
        board.changeSetting("vpd.V4", text);
        EXPECT_EQ(GetHbaChannelNumber(board->board), channel) << text;
    }
}

TEST_F(BoardMapPortsTest, AcceptsNamesWithValidFormat)
{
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
            << std::hex << int(name.wwn[0]) << ":" << int(name.wwn[1]);
    EXPECT_EQ(ValidateWwn(nullptr), RM_STATUS_ERROR_WWN_FORMAT);
}
