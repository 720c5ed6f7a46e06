// The fixture of tests for the FCoE chip. Their files begin with this line:
//
//     // CTest runs this file on a simulated host: --scenario fcoe_chip.scn
//
// Both ports of one adapter share an FCoE chip. Another adapter has no such chip.
#pragma once

#include "common/Log.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/testing/LocalAdapters.h"

class ChipTest : public StartedAdapterTest {
protected:
    ~ChipTest() override
    {
        Options.debugMode = 0;
        Options.traceFlags = 0;
    }

    sim::FcoeChip& chip() const { return sim::getFcoeChip(first); }
    // Changes a setting of the simulated chip. simulation/adapters/FcoeChip.h lists the settings.
    void changeChipSetting(const std::string& key, const std::string& value) const
    {
        first.changeSetting(("fcoe-chip." + key).c_str(), value);
    }

    // Makes the chip refuse the next `times` commands that have the code `code`.
    static void refuseCommand(uint32_t code, uint32_t times = 1)
    {
        sim::injectFault(
            {.call = sim::CHIP_CALL, .command = sim::chipCommand(code), .times = times, .status = CHIP_FAILURE});
    }
    static constexpr uint32_t ALWAYS = 0;        // a value for `times`
    static constexpr uint32_t CHIP_FAILURE = 9;  // any status except 0

    static uint32_t countSentCommands(uint32_t code)
    {
        constexpr int ANY_BOARD = -1;
        return sim::callCount(ANY_BOARD, sim::CHIP_CALL, sim::chipCommand(code));
    }

    // The scenario second_fcoe_chip.scn simulates a second host with the same adapters. Returns the name that the
    // corresponding port has on this second host.
    static HBA_NAME remoteWwpnOf(const sim::Port& port)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port);
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }

    // Codes of commands to the chip
    static constexpr uint32_t RESET = 0x80000001, SET_MODE = 0x80000002;
    static constexpr uint32_t GET_INIT_COMMAND = 7, GET_CONFIG_COMMAND = 8, PANIC_COMMAND = 33;

    sim::Port& first = port(TAMREL);  // both ports of the adapter with the chip
    sim::Port& second = port(TAMREL, 1);
    sim::Port& withoutChip = port(PELLIX);
    const int board = first->board;
};
