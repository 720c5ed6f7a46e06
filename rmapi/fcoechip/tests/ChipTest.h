// The fixture of tests that begin with "// run: simhost --scenario fcoe_chip.scn".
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

    sim::FcoeChip& chip() const { return sim::fcoeChipOf(first); }
    void changeChipSetting(const std::string& key, const std::string& value) const
    {
        first.changeSetting(("fcoe-chip." + key).c_str(), value);
    }

    // Makes the chip refuse the command the given number of times, or always if times is 0.
    static void refuseCommand(uint32_t code, uint32_t times = 1)
    {
        sim::injectFault({.call = sim::CHIP_CALL, .command = sim::chipCommand(code), .times = times, .status = 9});
    }
    static uint32_t countSentCommands(uint32_t code)
    {
        return sim::callCount(-1, sim::CHIP_CALL, sim::chipCommand(code));
    }

    // Returns the name of the same port on a remote host that uses the scenario second_fcoe_chip.scn.
    static HBA_NAME remoteWwpnOf(const sim::Port& port)
    {
        constexpr size_t HOST_NUMBER = 5;
        HBA_NAME name = wwpnOf(port);
        name.wwn[HOST_NUMBER] = 0x20;
        return name;
    }

    // Codes of commands
    static constexpr uint32_t RESET = 0x80000001, SET_MODE = 0x80000002;
    static constexpr uint32_t GET_INIT_COMMAND = 7, GET_CONFIG_COMMAND = 8, PANIC_COMMAND = 33;

    sim::Port& first = port(0xFE05);
    sim::Port& second = port(0xFE05, 1);
    sim::Port& withoutChip = port(0xF100);
    const int board = first->board;
};
