// HBA API functions that send SCSI commands to the LUNs of remote ports.
#include "simulation/adapters/Scsi.h"

#include <algorithm>

#include "simulation/hbaapi/VendorLibrary.h"

namespace {

struct Buffers {
    void* data;
    HBA_UINT32 dataSize;
    void* sense;
    HBA_UINT32 senseSize;
};

template <typename Bytes>
void copyToBuffer(void* to, size_t bufferSize, const Bytes& from)
{
    std::copy_n(from.begin(), std::min(bufferSize, from.size()), static_cast<uint8_t*>(to));
}

HBA_STATUS sendScsiCommandToTarget(HBA_HANDLE handle, const char* call, const HBA_WWN& name, HBA_UINT64 fcpLun,
                                   const sim::ScsiCommand& command, const Buffers& buffers)
{
    // The reply of the target replaces these sense data. If an injected fault makes the call return
    // HBA_STATUS_SCSI_CHECK_CONDITION, there is no reply, but the caller still expects sense data.
    sim::ScsiSense sense = sim::createUnitAttentionSense();
    const HBA_STATUS status = runOnAdapter(handle, call, [&](sim::Port& port) -> HBA_STATUS {
        const sim::Target* target = sim::findTarget(port, name.wwn);
        if (!target)
            return HBA_STATUS_ERROR_ILLEGAL_WWN;
        const bool hasScsiNumber = target->scsiId >= 0;
        if (!hasScsiNumber)
            return HBA_STATUS_ERROR_NOT_A_TARGET;
        const sim::ScsiReply scsiReply = sim::sendScsiCommand(port, *target, sim::decodeLun(&fcpLun), command);
        copyToBuffer(buffers.data, buffers.dataSize, scsiReply.data);
        sense = scsiReply.sense;
        return scsiReply.status == sim::ScsiStatus::Good ? HBA_STATUS_OK : HBA_STATUS_SCSI_CHECK_CONDITION;
    });
    if (status == HBA_STATUS_SCSI_CHECK_CONDITION)
        copyToBuffer(buffers.sense, buffers.senseSize, sense);
    return status;
}

HBA_STATUS sendScsiInquiry(HBA_HANDLE handle, HBA_WWN target, HBA_UINT64 lun, HBA_UINT8 evpd, HBA_UINT32 page,
                           void* data, HBA_UINT32 dataSize, void* sense, HBA_UINT32 senseSize)
{
    return sendScsiCommandToTarget(handle, "HBA_SendScsiInquiry", target, lun,
                                   sim::createInquiryCommand(evpd, static_cast<uint8_t>(page), dataSize),
                                   {data, dataSize, sense, senseSize});
}

HBA_STATUS sendReadCapacity(HBA_HANDLE handle, HBA_WWN target, HBA_UINT64 lun, void* data, HBA_UINT32 dataSize,
                            void* sense, HBA_UINT32 senseSize)
{
    return sendScsiCommandToTarget(handle, "HBA_SendReadCapacity", target, lun, sim::createReadCapacityCommand(),
                                   {data, dataSize, sense, senseSize});
}

HBA_STATUS sendReportLuns(HBA_HANDLE handle, HBA_WWN target, void* data, HBA_UINT32 dataSize, void* sense,
                          HBA_UINT32 senseSize)
{
    constexpr HBA_UINT64 FIRST_LUN = 0;  // this LUN reports the list of all LUNs
    return sendScsiCommandToTarget(handle, "HBA_SendReportLUNs", target, FIRST_LUN,
                                   sim::createReportLunsCommand(dataSize), {data, dataSize, sense, senseSize});
}

const ApiFunctions scsiFunctions([](HBA_ENTRYPOINTSV2& table) {
    table.ScsiInquiryHandler = sendScsiInquiry;
    table.ReadCapacityHandler = sendReadCapacity;
    table.ReportLUNsHandler = sendReportLuns;
});

}  // namespace
