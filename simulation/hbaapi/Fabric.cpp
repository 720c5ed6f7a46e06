// The HBA API function that sends CT requests to the services of the fabric.
#include "simulation/adapters/Fabric.h"

#include "simulation/hbaapi/VendorLibrary.h"

namespace {

HBA_STATUS sendCtPassThru(HBA_HANDLE handle, void* request, HBA_UINT32 requestSize, void* reply, HBA_UINT32 replySize)
{
    return runOnAdapter(handle, "HBA_SendCTPassThru", [&](sim::Port& port) -> HBA_STATUS {
        return sim::sendCtRequest(port, request, requestSize, reply, replySize) ? HBA_STATUS_OK : HBA_STATUS_ERROR;
    });
}

const ApiFunctions fabricFunctions([](HBA_ENTRYPOINTSV2& table) { table.SendCTPassThruHandler = sendCtPassThru; });

}  // namespace
