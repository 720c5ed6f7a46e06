// The fixture for tests that create dumps of simulated adapters.
#pragma once

#include "RmDiag.h"
#include "rmapi/diag/dumps/DumpDirectory.h"
#include "rmapi/diag/dumps/DumpObject.h"
#include "rmapi/diag/dumps/Dumps.h"
#include "rmapi/diag/dumps/tests/DumpFiles.h"
#include "simulation/adapters/FcoeChip.h"
#include "simulation/adapters/Restart.h"
#include "simulation/testing/DriverParamsTest.h"

// The adapters that these tests use. A dump of an older adapter contains its memory, and takes the port out of service.
// The firmware of newer adapters creates the dump.
constexpr uint16_t OLDER_ADAPTER = CASKEL;
constexpr uint16_t PELLIX_ADAPTER = PELLIX;              // an older adapter, which goes offline after a fault
constexpr uint16_t ADAPTER_WITH_FCOE_CHIP = TAMREL;      // an older adapter
constexpr uint16_t ADAPTER_WITHOUT_DUMP_TABLE = DRAXIL;  // an older adapter, whose memory cannot be dumped
constexpr uint16_t NEWER_ADAPTER = ZEVUDE;

class DumpTest : public DriverParamsTest, public DumpFiles {
protected:
    // Creates a dump as a user does.
    static RM_STATUS generateDump(const sim::Port& port) { return RM_GenerateDump(LOCAL_HOST, wwpnOf(port)); }
    // Creates a dump as the driver requests it after a fault. The last two arguments only appear in the trace.
    static RM_STATUS generateDriverDump(const sim::Port& port) { return Dump_DriverDumpEpt(port->board, nullptr, 0); }

    // Makes the firmware of a newer adapter create and store a dump of this size, as after a fault.
    static void crashFirmware(const sim::Port& port, size_t size)
    {
        port.changeSetting("dump-size", std::to_string(size));
        ASSERT_EQ(KDL_SetDumpEnv(port->board, KDL_ENV_FIRMWARE_DUMP), KDL_ENV_FIRMWARE_DUMP);
    }
    // Returns whether the flash of the adapter contains a dump that the firmware has created.
    static bool hasWaitingDump(const sim::Port& port)
    {
        uint32_t isAvailable = 0;
        EXPECT_EQ(Dump_IsFFSDumpAvailable(port->board, &isAvailable), RM_STATUS_OK);
        return isAvailable;
    }
    static bool isOnline(const sim::Port& port)
    {
        return sim::getAdapterStateAfterRestart(port) == sim::AdapterState::Online;
    }
};
