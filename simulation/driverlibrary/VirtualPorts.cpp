// Simulates the driver calls for virtual ports. Settings of a port in the scenario:
//   npiv                      0 if a parameter of the driver disables virtual ports
//   npiv-lacks                KDL_NPIV_ bits of conditions that are not fulfilled
//   virtual-port-login-reads  a new virtual port is logged in after this number of reads of its attributes
//   virtual-port-login-state  state of a virtual port during its login: 0 or 7
//   virtual-port-state        state of a virtual port after its login
//   fabric-address-flags      flags of the services of the fabric in the list of nodes
//   flagged-address           fabric address of a node with the flag NO_TARGET
#include "simulation/adapters/VirtualPorts.h"

#include "common/Bytes.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/adapters/Scsi.h"
#include "simulation/adapters/Targets.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

constexpr int NOT_READY = 1;  // a condition is not fulfilled, see getFulfilledNpivConditions()
constexpr int UNKNOWN_PORT = 4;
constexpr int NAME_EXISTS = 5;
constexpr int BAD_NAME = 6;
constexpr int LINK_DOWN = 7;
constexpr int NOT_CREATED_BY_LIBRARY = 15;  // the driver library removes only virtual ports that it has created

constexpr uint8_t RECORD_VERSION = 3;
constexpr uint8_t ACTIVE = 1;
constexpr uint32_t ALL_READY = 0xFF;

// The login of the newest virtual port to the fabric. It is complete after a number of reads, so that tests do not
// depend on the speed of the machine.
struct Login {
    HBA_NAME wwpn;
    uint64_t remainingReads;  // calls to KDL_VPGetAttrib() until the login is complete
};

Login& getLoginOfNewestVirtualPort(const Port& port)
{
    return port.record<Login>("virtual port login");
}

void startVirtualPortLogin(const Port& port, HBA_NAME wwpn)
{
    Login& login = getLoginOfNewestVirtualPort(port);
    login = {.wwpn = wwpn, .remainingReads = port.getNumericSetting("virtual-port-login-reads")};
}

// Returns a KDL_NPIV_ bit for each condition that is fulfilled. A virtual port can be created only if all are
// fulfilled.
uint32_t getFulfilledNpivConditions(const Port& port)
{
    uint32_t fulfilled = 0;
    if (port.getNumericSetting("npiv", 1) != 0)
        fulfilled |= KDL_NPIV_ENABLED;
    if (port->protocol == Protocol::Fc && port->sliMode >= 3)
        fulfilled |= KDL_NPIV_SLI3 | KDL_NPIV_SUPPORTED;
    if (virtualPorts(port).size() < MAX_VIRTUAL_PORTS)
        fulfilled |= KDL_NPIV_ADAPTER_RESOURCES;
    if (port->link == LinkState::Up)
        fulfilled |= KDL_NPIV_LINK_UP | KDL_NPIV_FABRIC | KDL_NPIV_FABRIC_SUPPORTS | KDL_NPIV_FABRIC_RESOURCES;
    // A test can list conditions that are not fulfilled.
    const auto unfulfilled = static_cast<uint32_t>(port.getNumericSetting("npiv-lacks"));
    return fulfilled & ~unfulfilled;
}

void fillVirtualPortRecord(const Port& port, const VirtualPort& virtualPort, KdlVport& record)
{
    // Except for the fabric address (`value`), only the driver uses these fields. They all have different values, so
    // that a test notices if a program confuses two of them.
    record = {.driverBytes = {0x11, 0x12},
              .lastDriverByte = 0x13,
              .value = virtualPort.fcId,
              .driverByte = 0x18,
              .driverFlags = 0x19,
              .driverByte2 = 0x1A,
              .driverValue = 0x1B1C1D1E1F202122,
              .driverValue2 = 0x232425262728292A};
    record.version = RECORD_VERSION;
    memcpy(&record.wwpn, virtualPort.wwpn, sizeof record.wwpn);
    memcpy(&record.wwnn, virtualPort.wwnn, sizeof record.wwnn);
    copyTextAndFill(record.name, virtualPort.name);
    const Login& login = getLoginOfNewestVirtualPort(port);
    const bool isLoggingIn = login.wwpn == record.wwpn && login.remainingReads > 0;
    record.state = static_cast<uint8_t>(isLoggingIn ? port.getNumericSetting("virtual-port-login-state")
                                                    : port.getNumericSetting("virtual-port-state", ACTIVE));
    record.readiness = getFulfilledNpivConditions(port);
}

}  // namespace

// Creates a virtual port with the WWPN and the WWNN in the record. Then fills the record with the values of this port.
int KDL_VPCreate(int board, const char* name, KdlVport* record)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!record || record->version != RECORD_VERSION)
            return KDL_NOT_SUPPORTED;
        if (getFulfilledNpivConditions(port) != ALL_READY)
            return NOT_READY;
        const uint8_t* wwpn = record->wwpn.wwn;
        if (loadLe<uint64_t>(wwpn) == 0 || loadLe<uint64_t>(record->wwnn.wwn) == 0)
            return BAD_NAME;
        if (Store::get()->findPortByWwpn(wwpn) || findTarget(port, wwpn) || findVirtualPort(port, wwpn))
            return NAME_EXISTS;
        VirtualPort added{.isCreatedByLibrary = true};
        memcpy(added.wwpn, wwpn, sizeof added.wwpn);
        memcpy(added.wwnn, record->wwnn.wwn, sizeof added.wwnn);
        snprintf(added.name, sizeof added.name, "%s", name ? name : "");
        addVirtualPort(port, added);
        startVirtualPortLogin(port, record->wwpn);
        fillVirtualPortRecord(port, *findVirtualPort(port, added.wwpn), *record);
        return KDL_OK;
    });
}

int KDL_VPDeleteV2(int board, const HBA_NAME* wwpn, uint32_t /*mode*/, uint32_t /*reserved*/)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (port->link != LinkState::Up)
            return LINK_DOWN;
        const VirtualPort* virtualPort = wwpn ? findVirtualPort(port, wwpn->wwn) : nullptr;
        if (!virtualPort)
            return UNKNOWN_PORT;
        if (!virtualPort->isCreatedByLibrary)
            return NOT_CREATED_BY_LIBRARY;
        removeVirtualPort(port, wwpn->wwn);
        return KDL_OK;
    });
}

int KDL_VPGetList(int board, KdlVportList* list)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!list)
            return KDL_FAILED;
        std::vector<KdlVportEntry> entries;
        for (const VirtualPort& each : virtualPorts(port))
            entries.push_back({loadLe<HBA_NAME>(each.wwpn), loadLe<HBA_NAME>(each.wwnn), each.fcId});
        // The real function also uses 1260 bytes after the last entry. So fillList() overwrites them, and a test
        // notices if the buffer of a program is too small.
        constexpr size_t SPARE = 1260;
        return fillList(*list, entries, SPARE);
    });
}

int KDL_VPGetAttrib(int board, const HBA_NAME* wwpn, KdlVport* record)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!wwpn || !record || record->version != RECORD_VERSION)
            return KDL_NOT_SUPPORTED;
        const VirtualPort* virtualPort = findVirtualPort(port, wwpn->wwn);
        if (!virtualPort)
            return UNKNOWN_PORT;
        // A new virtual port needs some time to log in to the fabric. In the simulation, its login is complete after
        // several calls of this function.
        Login& login = getLoginOfNewestVirtualPort(port);
        if (login.wwpn == *wwpn && login.remainingReads > 0)
            --login.remainingReads;
        fillVirtualPortRecord(port, *virtualPort, *record);
        return KDL_OK;
    });
}

int KDL_NPIVReadyTest(int board, uint32_t* readiness)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!readiness)
            return KDL_FAILED;
        *readiness = getFulfilledNpivConditions(port);
        return KDL_OK;
    });
}

// Lists an entry for each LUN that the virtual port finds, and then the services of the fabric.
int KDL_GetAllNodeInfoByWWN(int board, const HBA_NAME* wwpn, KdlNodeList* list)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        constexpr uint32_t NO_TARGET = 0x8;  // flag of a node that is not a target, such as a service of the fabric
        if (!wwpn || !list)
            return KDL_FAILED;
        if (!findVirtualPort(port, wwpn->wwn))
            return UNKNOWN_PORT;
        std::vector<KdlNode> nodes;
        for (const Target& target : targetsSeenBy(port, wwpn->wwn)) {
            for (const Lun& lun : luns(port, target)) {
                if (lun.isNamespace)
                    continue;
                KdlNode node{};
                copyTextAndFill(node.osDeviceName, lun.deviceName[0] ? std::string("/dev/") + lun.deviceName : "");
                node.scsiTarget = static_cast<uint32_t>(target.scsiId);
                node.scsiLun = lun.number;
                node.portId = target.fcId;
                // Normally, only services of the fabric have the flag NO_TARGET. With the setting "flagged-address", a
                // test can also give this flag to a target.
                node.flags = target.fcId == port.getNumericSetting("flagged-address") ? NO_TARGET : 0;
                memcpy(&node.wwnn, target.wwnn, sizeof node.wwnn);
                memcpy(&node.wwpn, target.wwpn, sizeof node.wwpn);
                encodeLun(&node.fcpLun, lun.number);
                nodes.push_back(node);
            }
        }
        for (uint32_t address : FABRIC_ADDRESSES) {
            KdlNode node{};
            node.portId = address;
            node.flags = static_cast<uint32_t>(port.getNumericSetting("fabric-address-flags", NO_TARGET));
            nodes.push_back(node);
        }
        constexpr size_t SPARE = sizeof(KdlNode);  // the caller's buffer has space for list->count + 1 entries
        return fillList(*list, nodes, SPARE);
    });
}
