// The simulated vendor library of the SNIA HBA API. The SNIA library loads it, and calls its functions through a table.
//
// Each file of this folder contains the functions for one subject, and adds them to the table:
//
//     static HBA_STATUS getPortStatistics(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTSTATISTICS* statistics)
//     {
//         return runOnAdapter(handle, "HBA_GetPortStatistics", [&](sim::Port& port) { ... return HBA_STATUS_OK; });
//     }
//     static const Entries entries([](HBA_ENTRYPOINTSV2& table) { table.GetPortStatisticsHandler = getPortStatistics;
//     });
//
// For a function that is not in the table, the SNIA library returns HBA_STATUS_ERROR_NOT_SUPPORTED.
#pragma once

#include <cstring>
#include <functional>

#include "HbaApi.h"

#include <vendorhbaapi.h>

#include "simulation/adapters/Store.h"

// Registers a function that adds entries to the table.
struct Entries {
    explicit Entries(void (*addEntries)(HBA_ENTRYPOINTSV2& table));
};

// Runs work(port) with the port locked, and returns its result. If a test has set a fault for this call, the result of
// the fault is returned instead, and work runs only if the fault takes effect (see simulation/adapters/Faults.h).
//
// After a fault with the result HBA_STATUS_ERROR_STALE_DATA, all calls with this handle return this status until
// HBA_RefreshInformation() is called. Returns HBA_STATUS_ERROR_INVALID_HANDLE if the handle is not open.
HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& work);

// Like runOnAdapter(), for a call that also has the name of the port as an argument. Returns
// HBA_STATUS_ERROR_ILLEGAL_WWN if the adapter's port has a different name.
HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& work);

// Overwrites the bytes after the end of each text. Real vendor libraries leave them undefined; the pattern makes a test
// fail if a program relies on them.
template <typename... Texts>
void fillBehindTexts(Texts&... texts)
{
    (memset(texts + strlen(texts) + 1, 0xA5, sizeof texts - strlen(texts) - 1), ...);
}

// Returns whether this is the name of the given port.
bool isPortName(const sim::Port& port, const HBA_WWN& name);
