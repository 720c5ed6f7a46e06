// The simulated vendor library for the HBA API. The HBA API library of the SNIA loads this library, and calls its
// functions through a table. Each file of this folder adds functions to the table:
//
//     static HBA_STATUS getPortStatistics(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTSTATISTICS* statistics)
//     {
//         return runOnAdapter(handle, "HBA_GetPortStatistics", [&](sim::Port& port) { ... return HBA_STATUS_OK; });
//     }
//     static const ApiFunctions statisticsFunctions(
//         [](HBA_ENTRYPOINTSV2& table) { table.GetPortStatisticsHandler = getPortStatistics; });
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

// Carries out a call of the HBA API: runs work(port) with the port locked, and returns its result. Returns
// HBA_STATUS_ERROR_INVALID_HANDLE if the handle is not open.
//
// If a test has injected a fault for the function `call`, returns the result of the fault.
HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& work);

// Like runOnAdapter(), for API functions whose arguments contain both the handle and the name of the port. Returns
// HBA_STATUS_ERROR_ILLEGAL_WWN if the port has a different name.
HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& work);

// Fills the space after the terminating zero of each text with invented bytes. So a test fails if a program expects
// zeros there.
template <typename... Texts>
void simulateUndefinedBytesAfterTexts(Texts&... texts)
{
    constexpr int PATTERN = 0xA5;
    (memset(texts + strlen(texts) + 1, PATTERN, sizeof texts - strlen(texts) - 1), ...);
}

bool hasPortName(const sim::Port& port, const HBA_WWN& name);
