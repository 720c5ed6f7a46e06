// NIC functions, and the PCI side of all functions.

#include "common/Bytes.h"
#include "common/HexText.h"
#include "platform/service/calls/Handlers.h"

namespace service {
namespace {

constexpr char NIC[] = "NICPhysicalHBA", BOOT[] = "NetworkBootConfiguration";

// ---- NIC

Answer setMac(Node& owner, const char* property, const std::string& text)
{
    const std::vector<std::string> bytes = splitList(text, '-');
    if (bytes.size() != 6 || text.size() != strlen("00-00-00-00-00-00"))
        return INVALID_VALUE;
    owner.set(property, text);
    return DONE;
}

const Setting sriov(NIC, "SRIOVState", "Enabled|Disabled");
const Setting vepa(NIC, "VEPAState", "Enabled|Disabled");
const Setting ceiling(NIC, "MaxBitsPerSecond", "1..1000");
const Setting current(NIC, "MACAddress", "",
                      [](Node& nic, const std::string& text) { return setMac(nic, "MACAddress", text); });
const Setting permanent(NIC, "PermanentMACAddress", "",
                        [](Node& nic, const std::string& text) { return setMac(nic, "PermanentMACAddress", text); });
const Setting forBooting(BOOT, "VolatileMACAddress", "",
                         [](Node& boot, const std::string& text) { return setMac(boot, "VolatileMACAddress", text); });

const Action networkBoot(BOOT, "SetNetworkBoot", {"State=Enabled|Disabled", "[Method]"},
                         [](Node& boot, const Slots& slots) -> Answer {
                             return setNetworkBoot(boot, slots[0] == "Enabled", slots[1]);
                         });

const Action bootVlan(BOOT, "ConfigureVLAN", {"VLANId=0..4094", "Priority=0..7"},
                      [](Node& boot, const Slots& slots) -> Answer {
                          boot.set("VLANId", *slots[0]);
                          boot.set("VLANPriority", *slots[1]);
                          return DONE;
                      });

// ---- Configuration space: the ids where they belong, and in every other byte its offset

Answer dumpConfiguration(Node& pci, const char* function, const Slots& slots)
{
    uint8_t space[256];
    const size_t offset = numberIn(slots[0]), length = numberIn(slots[1]);
    if (pci.parent()->type() != function || offset + length > sizeof space)
        return INVALID_VALUE;
    for (size_t i = 0; i < sizeof space; ++i)
        space[i] = uint8_t(i);
    storeLe(space + 0x00, uint16_t(pci.number("VendorID")));
    storeLe(space + 0x02, uint16_t(pci.number("DeviceID")));
    space[0x08] = uint8_t(pci.number(".RevisionID"));
    storeLe(space + 0x2C, uint16_t(pci.number("SubsysVendorID")));
    storeLe(space + 0x2E, uint16_t(pci.number("SubsysDeviceID")));
    return {DONE, hexText(space + offset, length, " ")};
}

const Action ofNic("PCI", "DumpNICPCIConfigRegion", {"Offset", "Length=1..64"},
                   [](Node& pci, const Slots& slots) { return dumpConfiguration(pci, NIC, slots); });
const Action ofIscsi("PCI", "DumpiSCSIPCIConfigRegion", {"Offset", "Length=1..64"},
                     [](Node& pci, const Slots& slots) { return dumpConfiguration(pci, "iSCSIPhysicalHBA", slots); });

}  // namespace
}  // namespace service
