// Calls for NIC functions, and for the PCI configuration space of all functions.
#include <cstring>

#include "common/HexText.h"
#include "simulation/cnaservice/PciSpace.h"
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char NIC[] = "NICPhysicalHBA", BOOT[] = "NetworkBootConfiguration";

// ---- NIC

CallResult setMac(Node& owner, const char* property, const std::string& text)
{
    const std::vector<std::string> bytes = splitList(text, '-');
    if (bytes.size() != 6 || text.size() != strlen("00-00-00-00-00-00"))
        return INVALID_VALUE;
    owner.set(property, text);
    return DONE;
}

const Setting sriov(NIC, "SRIOVState", "Enabled|Disabled");
const Setting vepa(NIC, "VEPAState", "Enabled|Disabled");
const Setting maxBandwidth(NIC, "MaxBitsPerSecond", "1..1000");
const Setting macAddress(NIC, "MACAddress", "",
                         [](Node& nic, const std::string& text) { return setMac(nic, "MACAddress", text); });
const Setting permanentMacAddress(NIC, "PermanentMACAddress", "", [](Node& nic, const std::string& text) {
    return setMac(nic, "PermanentMACAddress", text);
});
const Setting bootMacAddress(BOOT, "VolatileMACAddress", "", [](Node& boot, const std::string& text) {
    return setMac(boot, "VolatileMACAddress", text);
});

const Action networkBoot(BOOT, "SetNetworkBoot", {"State=Enabled|Disabled", "[Method]"},
                         [](Node& boot, const Slots& slots) -> CallResult {
                             return setNetworkBoot(boot, slots[0] == "Enabled", slots[1]);
                         });

const Action bootVlan(BOOT, "ConfigureVLAN", {"VLANId=0..4094", "Priority=0..7"},
                      [](Node& boot, const Slots& slots) -> CallResult {
                          boot.set("VLANId", *slots[0]);
                          boot.set("VLANPriority", *slots[1]);
                          return DONE;
                      });

// ---- PCI configuration space

CallResult dumpConfiguration(Node& pci, const char* function, const Slots& slots)
{
    const auto space = buildConfigSpace(pci);
    const size_t offset = parseSlotNumber(slots[0]), length = parseSlotNumber(slots[1]);
    if (pci.parent()->type() != function || offset + length > space.size())
        return INVALID_VALUE;
    return {DONE, hexText(space.data() + offset, length, " ")};
}

const Action dumpOfNic("PCI", "DumpNICPCIConfigRegion", {"Offset", "Length=1..64"},
                       [](Node& pci, const Slots& slots) { return dumpConfiguration(pci, NIC, slots); });
const Action dumpOfIscsi("PCI", "DumpiSCSIPCIConfigRegion", {"Offset", "Length=1..64"},
                         [](Node& pci, const Slots& slots) {
                             return dumpConfiguration(pci, "iSCSIPhysicalHBA", slots);
                         });

}  // namespace
}  // namespace service
