// Actions and settings for NIC functions, and actions that read the PCI configuration space of NIC and iSCSI functions.
#include <cstring>

#include "common/HexText.h"
#include "simulation/cnaservice/PciSpace.h"
#include "simulation/cnaservice/calls/Handlers.h"

namespace service {
namespace {

constexpr char NIC[] = "NICPhysicalHBA", BOOT[] = "NetworkBootConfiguration";

// ---- NIC

CallResult setMacAddress(Node& owner, const char* property, const std::string& text)
{
    // The text needs six parts and 17 characters in total. "00-11-22-33-44" fails because it has
    // five parts, and "0-1-2-3-4-5" fails because it has only 11 characters. After a failure, the
    // old address remains.
    const std::vector<std::string> bytes = splitList(text, '-');
    constexpr size_t MAC_BYTES = 6;
    if (bytes.size() != MAC_BYTES || text.size() != strlen("00-00-00-00-00-00"))
        return INVALID_VALUE;
    owner.set(property, text);
    return DONE;
}

const Setting sriovState(NIC, "SRIOVState", "Enabled|Disabled");
const Setting vepaState(NIC, "VEPAState", "Enabled|Disabled");
const Setting maxBandwidth(NIC, "MaxBitsPerSecond", "1..1000");
// ANY_TEXT lets each text pass checkValue(), because neither a list nor a range can describe an
// address. The check is done in setMacAddress().
const Setting macAddress(NIC, "MACAddress", ANY_TEXT,
                         [](Node& nic, const std::string& text) { return setMacAddress(nic, "MACAddress", text); });
const Setting permanentMacAddress(NIC, "PermanentMACAddress", ANY_TEXT, [](Node& nic, const std::string& text) {
    return setMacAddress(nic, "PermanentMACAddress", text);
});
const Setting bootMacAddress(BOOT, "VolatileMACAddress", ANY_TEXT, [](Node& boot, const std::string& text) {
    return setMacAddress(boot, "VolatileMACAddress", text);
});

const Action setNetworkBootAction(BOOT, "SetNetworkBoot", {"State=Enabled|Disabled", "[Method]"},
                                  [](Node& boot, const Arguments& arguments) -> CallResult {
                                      // The method is optional, so it is passed on without being
                                      // dereferenced. The state needs only one comparison, because
                                      // Action::run() lets only the two listed words through.
                                      return setNetworkBoot(boot, arguments[0] == "Enabled", arguments[1]);
                                  });

const Action configureBootVlan(BOOT, "ConfigureVLAN", {"VLANId=0..4094", "Priority=0..7"},
                               [](Node& boot, const Arguments& arguments) -> CallResult {
                                   // The ranges were checked before the handler runs, so both
                                   // texts can be stored unchanged. A number that the client wrote
                                   // in hexadecimal stays hexadecimal.
                                   boot.set("VLANId", *arguments[0]);
                                   boot.set("VLANPriority", *arguments[1]);
                                   return DONE;
                               });

// ---- PCI configuration space

CallResult formatPciConfigSpace(Node& pci, const char* functionType, const Arguments& arguments)
{
    const auto space = createPciConfigSpace(pci);
    const size_t offset = parseNumberOrThrow(arguments[0]), length = parseNumberOrThrow(arguments[1]);
    // Both dump actions belong to the type "PCI", so only the type of the parent shows whether the
    // action fits the function. "Offset" has no allowed values, which makes this the only check of
    // the end of the region. In a space of 256 bytes, offset 240 with length 16 is accepted, and
    // length 17 is not.
    if (pci.parent()->type() != functionType || offset + length > space.size())
        return INVALID_VALUE;
    // The dump is returned as the text of a successful result, with a space between the bytes.
    return {DONE, hexText(space.data() + offset, length, " ")};
}

const Action dumpNicConfigSpace("PCI", "DumpNICPCIConfigRegion", {"Offset", "Length=1..64"},
                                [](Node& pci, const Arguments& arguments) {
                                    return formatPciConfigSpace(pci, NIC, arguments);
                                });
const Action dumpIscsiConfigSpace("PCI", "DumpiSCSIPCIConfigRegion", {"Offset", "Length=1..64"},
                                  [](Node& pci, const Arguments& arguments) {
                                      return formatPciConfigSpace(pci, "iSCSIPhysicalHBA", arguments);
                                  });

}  // namespace
}  // namespace service
