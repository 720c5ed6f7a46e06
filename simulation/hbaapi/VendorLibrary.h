// The simulated vendor library for the HBA API. Programs call the HBA API library of the SNIA. The SNIA library loads
// this vendor library, and calls its functions through a table.
//
// Each file of this folder contains functions for one subject, and adds them to the table:
//
//     static HBA_STATUS getPortStatistics(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTSTATISTICS* statistics)
//     {
//         return runOnAdapter(handle, "HBA_GetPortStatistics", [&](sim::Port& port) { ... return HBA_STATUS_OK; });
//     }
//     static const ApiFunctions statisticsFunctions(
//         [](HBA_ENTRYPOINTSV2& table) { table.GetPortStatisticsHandler = getPortStatistics; });
//
// For a function that is not in the table, the SNIA library returns HBA_STATUS_ERROR_NOT_SUPPORTED.
#pragma once

#include <cstring>
#include <functional>

#include "HbaApi.h"

#include <vendorhbaapi.h>

#include "simulation/adapters/Store.h"

// Registers a function that adds entries to the table of API functions. The SNIA library requests this table, and then
// calls the functions of this library through it.
struct ApiFunctions {
    explicit ApiFunctions(void (*addEntries)(HBA_ENTRYPOINTSV2& table));
};

// Carries out a call of the HBA API: runs work(port) with the port locked, and returns its result. `call` is the name
// of the API function. Returns HBA_STATUS_ERROR_INVALID_HANDLE if the handle is not open.
//
// If a test has injected a fault for this call (see simulation/adapters/Faults.h), the function returns the result of
// the fault. After the result HBA_STATUS_ERROR_STALE_DATA, all calls with this handle also return this status, until
// the program calls HBA_RefreshInformation().
HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& work);

// Like runOnAdapter(), for API functions whose arguments contain both the handle and the name of the port. Returns
// HBA_STATUS_ERROR_ILLEGAL_WWN if the port has a different name.
HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& work);

// Fills the space after the terminating zero of each text with invented bytes. In a real vendor library, these bytes
// can have any value. So a test fails if a program relies on zeros there.
template <typename... Texts>
void simulateUndefinedBytesAfterTexts(Texts&... texts)
{
    constexpr int PATTERN = 0xA5;
    (memset(texts + strlen(texts) + 1, PATTERN, sizeof texts - strlen(texts) - 1), ...);
}

bool hasPortName(const sim::Port& port, const HBA_WWN& name);
