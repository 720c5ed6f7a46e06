// run: simhost
#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

class BoardMapPortsTest : public AdapterTest {};

TEST_F(BoardMapPortsTest, EachKindHasItsBus)
{
    constexpr std::pair<uint16_t, int> BUSES[] = {
        {0xF900, BUS_DRAXIL},  {0xF100, BUS_PELLIX},  {0xE100, BUS_DRAXIL},   {0xFE00, BUS_CASKEL},
        {0xE200, BUS_DIREZOV}, {0xE260, BUS_DIREZOV}, {0x0714, BUS_BANDCORE}, {0xF500, BUS_ZEVUDE},
    };
    startLocalAdapters();
    for (const auto& [device, bus] : BUSES)
        EXPECT_EQ(IsPCIExpressUsingBoardNum(port(device)->board), bus) << std::hex << device;
    for (const auto& [family, bus] : {std::pair(0xF980u, BUS_OSKELT), {0xFA00u, BUS_KETTIR}, {0xFD0Du, BUS_OMBREL}})
        EXPECT_EQ(IsPCIExpressUsingDeviceID(family), bus);
    EXPECT_EQ(IsPCIExpressUsingBoardNum(-1), BUS_UNKNOWN);
    EXPECT_EQ(IsPCIExpressUsingBoardNum(300), BUS_BANDCORE);
    EXPECT_EQ(IsPCIExpressUsingHbaName({}), BUS_UNKNOWN);
}

TEST_F(BoardMapPortsTest, LateModelsOfAnOldFamilySitOnANewerBus)
{
    constexpr uint16_t DEVICES[] = {0xFA00, 0xF0A5};  // each makes a family of its own with one port and with two
    sim::Port* const boards[] = {&port(0xF100), &port(0xFE00)};
    for (const uint16_t device : DEVICES)
        for (const auto& [model, bus] :
             {std::pair("KZ7434Ex-E", BUS_CASKEL), {"KZ74444ExDC-E", BUS_CASKEL}, {"KZ7434Ex", BUS_KETTIR}}) {
            for (sim::Port* board : boards) {
                (*board)->chipId = 0x12;
                (*board)->deviceId = device;
                board->changeSetting("vpd.V2", model);
            }
            startLocalAdapters();
            for (const sim::Port* board : boards)
                EXPECT_EQ(IsPCIExpressUsingBoardNum((*board)->board), bus) << model << std::hex << " " << device;
        }
}

TEST_F(BoardMapPortsTest, OnlyTheTextOneIsAChannel)
{
    sim::Port& board = port(0xF100);
    for (const auto& [text, channel] : {std::pair("1", 1), {"0", 0}, {"", 0}, {"10", 0}}) {
        board.changeSetting("vpd.V4", text);
        EXPECT_EQ(GetHbaChannelNumber(board->board), channel) << text;
    }
}

TEST_F(BoardMapPortsTest, NamesOfKnownForms)
{
    constexpr std::pair<HBA_NAME, int> NAMES[] = {
        {{{0x10, 0x00, 0, 0, 0, 0, 0, 1}}, 0},
        {{{0x10, 0x01, 0, 0, 0, 0, 0, 1}}, 5},
        {{{0x11, 0x00, 0, 0, 0, 0, 0, 1}}, 5},
        {{{0x2F, 0xFF, 0, 0, 0, 0, 0, 1}}, 0},
        {{{0x3A}}, 0},
        {{{0x40}}, 5},
        {{{0x50}}, 0},
        {{{0x60}}, 5},
        {{{0xB0}}, 5},
        {{{0xC0}}, 0},
        {{{0xFF}}, 0},
        {{}, 5},
    };
    for (const auto& [name, status] : NAMES)
        EXPECT_EQ(ValidateWwn(&name), status) << std::hex << int(name.wwn[0]) << ":" << int(name.wwn[1]);
    EXPECT_EQ(ValidateWwn(nullptr), 5);
}
