// Simulates the driver calls for persistent bindings: GetFcpBindList() lists the remote ports and their SCSI target
// numbers, and AddBind() assigns a SCSI target number to a remote port.
#include "simulation/adapters/Bindings.h"

#include <algorithm>

#include "common/Bytes.h"
#include "simulation/adapters/Fabric.h"
#include "simulation/driverlibrary/Calls.h"

using namespace sim;

namespace {

// Returns the KDL_REMOTE_ flags of a target. A scenario can define other flags: "target.3.flags = 0x24" sets the flags
// of the target with the index 3.
uint32_t getMappingFlagsOfTarget(const Port& port, const Target& target, size_t index)
{
    uint32_t flags = KDL_REMOTE_MAPPED;
    if (target.scsiId < 0)
        flags = KDL_REMOTE_UNMAPPED;
    else if (!findBinding(port, target))
        flags |= KDL_REMOTE_AUTOMAPPED;
    if (target.nqn[0])
        flags |= KDL_REMOTE_NVME;
    return static_cast<uint32_t>(port.getNumericSetting(("target." + std::to_string(index) + ".flags").c_str(), flags));
}

// Lists the targets that the port finds, then the bindings of targets that it does not find, and then the addresses of
// the services of the fabric.
std::vector<KdlBinding> listBindings(Port& port)
{
    std::vector<KdlBinding> list;
    const std::span<Target> visible = targets(port);
    for (size_t i = 0; i < visible.size(); ++i) {
        const Target& target = visible[i];
        const Binding* binding = findBinding(port, target);
        KdlBinding entry{};
        entry.kind = static_cast<uint32_t>(binding ? binding->by : BindBy::Wwpn);
        entry.target = target.scsiId < 0 ? 0 : static_cast<uint32_t>(target.scsiId);
        entry.portId = target.fcId;
        memcpy(&entry.wwnn, target.wwnn, sizeof entry.wwnn);
        memcpy(&entry.wwpn, target.wwpn, sizeof entry.wwpn);
        entry.flags = getMappingFlagsOfTarget(port, target, i);
        list.push_back(entry);
    }
    for (const Binding& binding : bindings(port)) {
        // The loop above has already listed the targets that the port finds.
        const auto isBoundTarget = [&](const Target& target) { return findBinding(port, target) == &binding; };
        if (std::any_of(visible.begin(), visible.end(), isBoundTarget))
            continue;
        KdlBinding entry{static_cast<uint32_t>(binding.by), binding.scsiId, binding.fcId, {}, {}, KDL_REMOTE_MAPPED};
        memcpy(&entry.wwnn, binding.wwnn, sizeof entry.wwnn);
        memcpy(&entry.wwpn, binding.wwpn, sizeof entry.wwpn);
        list.push_back(entry);
    }
    const bool isConnectedToFabric = !visible.empty();  // without a link, the port finds no targets
    if (isConnectedToFabric) {
        for (uint32_t address : FABRIC_ADDRESSES)
            list.push_back({static_cast<uint32_t>(BindBy::Wwpn), 0, address, {}, {}, KDL_REMOTE_UNMAPPED});
    }
    return list;
}

}  // namespace

int GetFcpBindList(int board, KdlBindingList* list)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        constexpr size_t SPARE = sizeof(KdlBinding);  // the caller's buffer has one entry more than its capacity
        return list ? fillList(*list, listBindings(port), SPARE) : int{KDL_FAILED};
    });
}

// Assigns the SCSI target number `target` to a remote port. `kind` says what `identifier` contains.
int AddBind(int board, char kind, const void* identifier, uint32_t target)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        Binding binding{.scsiId = target};
        switch (identifier ? kind : '\0') {
            case 'N':  // the name of the node
                binding.by = BindBy::Wwnn;
                memcpy(binding.wwnn, identifier, sizeof binding.wwnn);
                break;
            case 'P':  // the name of the port
                binding.by = BindBy::Wwpn;
                memcpy(binding.wwpn, identifier, sizeof binding.wwpn);
                break;
            case 'D':  // the address in the fabric
            case 'A':  // the address in an arbitrated loop
                binding.by = kind == 'D' ? BindBy::FcId : BindBy::Other;
                binding.fcId = loadLe<uint32_t>(identifier);
                break;
            default:
                errno = EINVAL;
                return KDL_FAILED;
        }
        // The caller reads the reason for a failure from errno. The simulation uses the same codes as the real library,
        // which reports ENOENT if another remote port already has this target number.
        switch (addBinding(port, binding)) {
            case BindResult::Done:
                return KDL_OK;
            case BindResult::MappedElsewhere:
                errno = EBUSY;
                break;
            case BindResult::NumberTaken:
                errno = ENOENT;
                break;
            case BindResult::ListFull:
                errno = EIO;
                break;
        }
        return KDL_FAILED;
    });
}
