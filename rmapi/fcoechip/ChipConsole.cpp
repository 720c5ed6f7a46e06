#include "rmapi/fcoechip/ChipConsole.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

#include "RmChip.h"
#include "common/Log.h"
#include "rmapi/fcoechip/ChipCommands.h"

// ---- Tests that change the chip

// Restarts the chip with its operational image, which is its usual firmware.
RM_STATUS CRM_ZozoviTest_ResetOp(int board)
{
    rm_printf("\nIssuing ZozoviReset(Operational), Board=%d", board);
    return CRM_ZozoviCmd_Reset(board, CHIP_OPERATIONAL_IMAGE);
}

// Restarts the chip with its golden image, which serves to repair the firmware.
RM_STATUS CRM_ZozoviTestResetGold(int board)
{
    rm_printf("\nIssuing ZozoviReset(Golden), Board=%d", board);
    return CRM_ZozoviCmd_Reset(board, CHIP_GOLDEN_IMAGE);
}

RM_STATUS CRM_ZozoviTest_SetMaintMode(int board)
{
    rm_printf("\nIssuing SetMode(Maintenance), Board=%d", board);
    return CRM_ZozoviCmd_SetMode(board, CHIP_MAINTENANCE);
}

RM_STATUS CRM_ZozoviTest_SetNormMode(int board)
{
    rm_printf("\nIssuing SetMode(Normal), Board=%d", board);
    return CRM_ZozoviCmd_SetMode(board, CHIP_NORMAL);
}

// Writes up to four words to the chip's memory. `count` says how many words are written.
RM_STATUS CRM_ZozoviTest_WriteMem(int board, uint32_t address, uint32_t count, uint32_t word0, uint32_t word1,
                                  uint32_t word2, uint32_t word3)
{
    if (count > CHIP_MAX_WRITE_WORDS)
        return RM_STATUS_ERROR_INVALID_ARG;
    rm_printf("\nIssuing WriteMem, Board=%d, Address=%08x, WordCount=%08x", board, address, count);
    rm_printf("\n  w0=%08x, w1=%08x, w2=%08x, w3=%08x\n", word0, word1, word2, word3);
    return CRM_ZozoviCmd_WriteMem(board, address, count, word0, word1, word2, word3);
}

// Changes the FRU data: the two MAC addresses that the chip stores, and their flags.
RM_STATUS CRM_ZozoviTest_SetFruData(int board, uint32_t mac0High, uint32_t mac0Low, uint32_t mac1High, uint32_t mac1Low,
                                    uint32_t flags)
{
    rm_printf("\nIssuing SetFruData: Board=%d, Mac0=%08x:%08x, Mac1=%08x:%08x, Flags=%08x\n", board, mac0High, mac0Low,
              mac1High, mac1Low, flags);
    return CRM_ZozoviCmd_SetFruData(board, mac0High, mac0Low, mac1High, mac1Low, flags);
}

// Switches the loopback of a port off (0) or on (1).
RM_STATUS CRM_ZozoviTest_Loopback(int board, uint32_t portId, uint32_t mode)
{
    rm_printf("\nIssuing Loopback: Board=%d, PortId=%d, LbMode=%d\n", board, portId, mode);
    return CRM_ZozoviCmd_Loopback(board, portId, mode);
}

// Runs the diagnostics of the chip `loops` times.
RM_STATUS CRM_ZozoviTest_Diag(int board, uint32_t loops)
{
    rm_printf("\nIssuing Diagnostic, Board=%d, LoopCount=%d\n", board, loops);
    return CRM_ZozoviCmd_Diagnostic(board, loops);
}

// Makes the firmware of the chip crash, for a test.
RM_STATUS CRM_ZozoviTest_Panic(int board)
{
    rm_printf("\nIssuing Panic, Board=%d\n", board);
    return CRM_ZozoviCmd_Panic(board);
}

// ---- Tests that read data

// Returns the text for a value. `texts` contains the texts for the values `first`, `first` + 1 and so on. Returns an
// empty text for other values.
static const char* findText(uint32_t value, uint32_t first, std::initializer_list<const char*> texts)
{
    return value - first < texts.size() ? texts.begin()[value - first] : "";
}

// Prints `count` words of the chip's memory.
RM_STATUS CRM_ZozoviTest_ReadMem(int board, uint32_t address, uint32_t count)
{
    constexpr uint32_t MAX_WORDS = 1024;
    if (count > MAX_WORDS)
        return RM_STATUS_ERROR_PARAM_VALUE;
    rm_printf("\nIssuing ReadMem, Board=%d, Address=%08x, WordCount=%08x\n", board, address, count);
    // The first word of the response is the status of the chip.
    uint32_t response[1 + MAX_WORDS] = {};
    if (const RM_STATUS failed = CRM_ZozoviCmd_ReadMem(board, address, count, response, (1 + count) * sizeof *response))
        return failed;
    rm_printf("\nMemory Buffer (excluding Response Code): \n");
    DumpWords(response + 1, count);
    rm_printf("\n");
    return RM_STATUS_OK;
}

static void printPorts(const char* caption, const ZozoviPortSettings& settings)
{
    rm_printf("\n%s", caption);
    for (const int port : {0, 1}) {
        rm_printf("\n Port: %d", port);
        rm_printf("\n  FcoeCos     = %08x", settings.FCoEPriority[port]);
        rm_printf("\n  PauseType   = %08x", settings.PauseType[port]);
        rm_printf("\n  Priority    = %08x", settings.PPPPriority[port]);
        rm_printf("\n  UifPortType = %08x", settings.UifPortType[port]);
    }
}

RM_STATUS CRM_ZozoviTest_GetConfig(int board)
{
    rm_printf("\nIssuing GetConfig, Board=%d\n", board);
    ZozoviConfig config;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetConfig(board, &config))
        return failed;
    printPorts("Default", config.Config);
    printPorts("Current", config.Current);
    for (const int port : {0, 1})
        rm_printf("\nDcxPresent[%d] = %08x", port, config.DcxPresent[port]);
    rm_printf("\nLogConfigSize = %08x", config.LogConfigSize);
    rm_printf("\nPanicLogSize  = %08x", config.PanicLogSize);
    rm_printf("\nFcoeFormat          = %08x", config.FcoeFormat);
    rm_printf("\nFcoeFormatCurrent   = %08x", config.FcoeFormatCurrent);
    rm_printf("\nFcoeFormatSupported = %08x", config.FcoeFormatSupported);
    return RM_STATUS_OK;
}

// Prints the FRU data: the two MAC addresses that the chip stores, and their flags.
RM_STATUS CRM_ZozoviTest_GetFruData(int board)
{
    rm_printf("\nIssuing GetFruData, Board=%d\n", board);
    ZozoviFruData data;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetFruData(board, &data))
        return failed;
    for (const int port : {0, 1}) {
        const uint8_t* mac = data.mac[port];  // the chip stores the bytes of an address in reverse order
        rm_printf("\nMac Address %d = %02x:%02x:%02x:%02x:%02x:%02x", port, mac[5], mac[4], mac[3], mac[2], mac[1],
                  mac[0]);
    }
    rm_printf("\nFlags = %08x\n", data.flags);
    return RM_STATUS_OK;
}

static void printVersion(uint32_t version)
{
    // Each byte is one part of the version. `b3`, the highest byte, is the first part.
    const auto [b0, b1, b2, b3] = std::bit_cast<std::array<uint8_t, 4>>(version);
    rm_printf("\nFwVersion    = %08x", version);
    const bool beginsWithLetter = b3 == 'n';  // for example "n1.2.3"; other versions have a form such as "1.2a3"
    if (beginsWithLetter)
        rm_printf(" (%c%d.%d.%d) ", b3, b2, b1, b0);
    else
        rm_printf(" (%d.%d%c%d) ", b3, b2, b1, b0);
}

// Prints two Fibre Channel parameters of the chip (BBCredit and FrameSize), and the version and the state of its
// firmware.
RM_STATUS CRM_ZozoviTest_GetInit(int board)
{
    rm_printf("\nIssuing GetInit, Board=%d\n", board);
    ZozoviInit init;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetInit(board, &init))
        return failed;
    rm_printf("\nBBCredit     = %08x", init.BBCredit);
    rm_printf("\nFrameSize    = %08x", init.FrameSize);
    rm_printf("\nFruDataValid = %08x", init.FruDataValid);
    rm_printf("\nFwType       = %08x%s", init.FwType,
              findText(init.FwType, ZOZOVI_FW_OPERATIONAL, {" (Operational)", " (Golden)", " (Diagnostic)"}));
    printVersion(init.FwVersion);
    rm_printf("\nMaintStatus  = %08x%s", init.MaintStatus,
              findText(init.MaintStatus, CHIP_NORMAL, {" (Normal)", " (Maintenance)"}));
    rm_printf("\nResetStatus  = %08x\n", init.ResetStatus);
    return RM_STATUS_OK;
}

// Prints the loopback mode of a port, 0 or 1.
RM_STATUS CRM_ZozoviTest_GetLbMode(int board, uint32_t portId)
{
    if (portId > 1)
        return RM_STATUS_ERROR_INVALID_ARG;
    rm_printf("\nIssuing GetLbMode: Board=%d, PortId=%d\n", board, portId);
    uint32_t mode;
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetLbMode(board, portId, &mode))
        return failed;
    constexpr uint32_t LOOPBACK_OFF = 0;
    rm_printf("\nMode = %d%s\n", mode, findText(mode, LOOPBACK_OFF, {" (Disabled)", " (Enabled)"}));
    return RM_STATUS_OK;
}

// Prints the data of the transceiver (SFP). Page A0 describes the transceiver, and page A2 contains its measured
// values.
RM_STATUS CRM_ZozoviTest_GetSfpData(int board)
{
    rm_printf("\nIssuing GetSfpData, Board=%d\n", board);
    uint8_t pageA0[CHIP_SFP_PAGE_SIZE], pageA2[CHIP_SFP_PAGE_SIZE];
    if (const RM_STATUS failed = CRM_ZozoviCmd_GetSfpData(board, pageA0, pageA2))
        return failed;
    DumpBytesAscii(pageA0, sizeof pageA0);
    DumpBytesAscii(pageA2, sizeof pageA2);
    return RM_STATUS_OK;
}

// ---- Tests by their numbers

namespace {

using Parameters = std::array<uint32_t, 6>;

struct Test {
    uint32_t number;
    RM_STATUS (*run)(int board, const Parameters& parameters);
};

// Calls one of the functions CRM_ZozoviTest…(). Passes the board, and as many of the six parameters as the function
// has.
template <typename... Arguments>
RM_STATUS callWithParameters(RM_STATUS (*function)(int, Arguments...), int board, const Parameters& parameters)
{
    return [&]<size_t... INDEXES>(std::index_sequence<INDEXES...>)
    {
        return function(board, parameters[INDEXES]...);
    }
    (std::index_sequence_for<Arguments...>{});
}

// Calls FUNCTION, which is one of the functions CRM_ZozoviTest…(). These functions have different numbers of
// parameters, but the table TESTS needs functions of the same type. So it contains runChipTest<FUNCTION>.
template <auto FUNCTION>
RM_STATUS runChipTest(int board, const Parameters& parameters)
{
    return callWithParameters(FUNCTION, board, parameters);
}

// clang-format off
constexpr Test TESTS[] = {
    {1,  runChipTest<CRM_ZozoviTest_ResetOp>},
    {2,  runChipTest<CRM_ZozoviTestResetGold>},
    {3,  runChipTest<CRM_ZozoviTest_SetMaintMode>},
    {4,  runChipTest<CRM_ZozoviTest_SetNormMode>},
    {5,  runChipTest<CRM_ZozoviTest_ReadMem>},
    {6,  runChipTest<CRM_ZozoviTest_WriteMem>},
    {7,  runChipTest<CRM_ZozoviTest_SetFruData>},
    {8,  runChipTest<CRM_ZozoviTest_Loopback>},
    {9,  runChipTest<CRM_ZozoviTest_Diag>},
    {10, runChipTest<CRM_ZozoviTest_Panic>},
    {21, runChipTest<CRM_ZozoviTest_GetAsicStats>},
    {22, runChipTest<CRM_ZozoviTest_GetConfig>},
    {23, runChipTest<CRM_ZozoviTest_GetDiagLog>},
    {24, runChipTest<CRM_ZozoviTest_GetFruData>},
    {25, runChipTest<CRM_ZozoviTest_GetInit>},
    {26, runChipTest<CRM_ZozoviTest_GetLbMode>},
    {27, runChipTest<CRM_ZozoviTest_GetLifStats>},
    {28, runChipTest<CRM_ZozoviTest_GetLogConfig>},
    {29, runChipTest<CRM_ZozoviTest_GetLogData>},
    {30, runChipTest<CRM_ZozoviTest_GetPanicLog>},
    {31, runChipTest<CRM_ZozoviTest_GetPortStats>},
    {32, runChipTest<CRM_ZozoviTest_GetSfpData>},
};
// clang-format on

}  // namespace

// Runs one of the tests of the maintenance console. Each test sends a command to the chip, and has up to six
// parameters.
RM_STATUS CRM_ZozoviTest(int board, uint32_t test, uint32_t p1, uint32_t p2, uint32_t p3, uint32_t p4, uint32_t p5,
                         uint32_t p6)
{
    const Test* found = std::ranges::find(TESTS, test, &Test::number);
    if (found == std::end(TESTS))
        return RM_STATUS_ERROR_INVALID_ARG;
    return found->run(board, {p1, p2, p3, p4, p5, p6});
}
