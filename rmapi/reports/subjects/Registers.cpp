#include "rmapi/reports/subjects/Registers.h"

#include "rmapi/reports/records/HostCalls.h"

namespace report {

// Adds a record with the PCI registers to the port.
void HBAINFO_GetPciData(Port& port, _HOSTINFO& host)
{
    auto& data = port.add<PCI_DATA>(List::pciData);
    reportTrace("HBAINFO_GetPciData(): for host " SHORTER_HOST_NAME " ", host.hostName.c_str());
    const auto registers = readRecord<RM_PCI_REGISTERS_V2>(host, RM_DiagReadPCIRegistersV2, port.name);
    if (!registers)
        return;
    data.layoutType = registers->expressKind;
    // PciRegisters contains the registers of all layouts. The conditions select those of this layout.
    for (const Fields& fields : PciRegisters)
        if (!fields.condition || fields.condition(data))
            data.fillFrom(fields, *registers);
}

}  // namespace report
