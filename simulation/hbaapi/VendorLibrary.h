// The vendor library behind the SNIA HBA API: how its calls reach the simulated adapters.
//
// Each subject has a file of its own, which enters its functions into the table that the SNIA library gets:
//
//     static HBA_STATUS getPortStatistics(HBA_HANDLE handle, HBA_UINT32 port, HBA_PORTSTATISTICS* statistics)
//     {
//         return onAdapter(handle, "HBA_GetPortStatistics", [&](sim::Port& port) { ... return HBA_STATUS_OK; });
//     }
//     static const Entries entries([](HBA_ENTRYPOINTSV2& table) { table.GetPortStatisticsHandler = getPortStatistics;
//     });
//
// What no file enters is answered "not supported" by the SNIA library.
#pragma once

#include <cstring>
#include <functional>

#include "HbaApi.h"

#include <vendorhbaapi.h>

#include "simulation/adapters/Store.h"

struct Entries {
    explicit Entries(void (*enter)(HBA_ENTRYPOINTSV2& table));
};

// Carries out one call on the adapter behind a handle, with its port locked. A fault that was injected into the call
// answers in its place. When that is HBA_STATUS_ERROR_STALE_DATA, the handle stays stale until its information is
// refreshed.
HBA_STATUS runOnAdapter(HBA_HANDLE handle, const char* call, const std::function<HBA_STATUS(sim::Port& port)>& answer);

// The same for a call that names the adapter's port, too.
HBA_STATUS runOnPort(HBA_HANDLE handle, const HBA_WWN& name, const char* call,
                     const std::function<HBA_STATUS(sim::Port& port)>& answer);

// Nothing is promised of what stands behind the end of a text, and makers' libraries leave anything there.
template <typename... Texts>
void leaveRubbishBehind(Texts&... texts)
{
    (memset(texts + strlen(texts) + 1, 0xA5, sizeof texts - strlen(texts) - 1), ...);
}

// Whether the name is that of the adapter's own port.
bool isPortName(const sim::Port& port, const HBA_WWN& name);
