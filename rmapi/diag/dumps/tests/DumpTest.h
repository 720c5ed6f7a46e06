// The fixture of tests that dump simulated adapters.
#pragma once

#include "RmDiag.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/Dumps.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/DriverParamsTest.h"

class DumpTest : public DriverParamsTest, public DumpFiles {
protected:
    static RM_STATUS generateDump(const sim::Port& port) { return RM_GenerateDump(LOCAL_HOST, wwpnOf(port)); }
    static RM_STATUS generateDriverDump(const sim::Port& port) { return Dump_DriverDumpEpt(port->board, nullptr, 0); }

    // The firmware takes one by itself.
    static void crashFirmware(const sim::Port& port, size_t size)
    {
        port.changeSetting("dump-size", std::to_string(size));
        ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_FIRMWARE_DUMP), 4);
    }
    static bool hasWaitingDump(const sim::Port& port)
    {
        uint32_t available = 0;
        EXPECT_EQ(Dump_IsFFSDumpAvailable(port->board, &available), 0u);
        return available;
    }
    static bool isOnline(const sim::Port& port) { return sim::environmentOf(port) == sim::AdapterState::Online; }
};
