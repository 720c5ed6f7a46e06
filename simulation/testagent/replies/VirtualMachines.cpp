// Requests for virtual machines. The setting "virtual-machines" of a port is the number of invented machines. Machine N
// has the name "vmN" and N + 1 virtual ports.
//
// In some replies, each character has four bytes, like a wchar_t. The setting "virtual-machine-unit" changes this
// number, because some hosts send texts of type char.
#include <algorithm>
#include <optional>

#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static std::string getMachineName(uint32_t machine)
{
    return "vm" + std::to_string(machine);
}

namespace {
struct Hypervisor {
    uint32_t machines;
    // Number of bytes for each character in some texts of the replies. The first of these bytes contains the character.
    size_t characterSize;

    void writeText(Reply& reply, size_t offset, const std::string& text, size_t width = 256) const
    {
        reply.writeZeros(offset, width);
        for (size_t i = 0; i < text.size(); ++i)
            reply.writeNumberLe(offset + characterSize * i, uint8_t(text[i]));
    }
    std::string readText(const Request& request, size_t offset) const
    {
        std::string text;
        for (; char(request.numberLe(offset)) != 0; offset += characterSize)
            text += char(request.numberLe(offset));
        return text;
    }
};
}  // namespace

static std::optional<uint32_t> findMachineOrRefuse(const std::string& name, uint32_t machines, Reply& reply)
{
    for (uint32_t machine = 0; machine < machines; ++machine)
        if (getMachineName(machine) == name)
            return machine;
    reply.refuseWith(RM_STATUS_ERROR_NOT_FOUND);
    return std::nullopt;
}

// Calls HANDLE with the virtual machines of the port whose name is at byte PORT_OFFSET of the request. Refuses the
// request if the port does not exist or has no virtual machines.
template <size_t PORT_OFFSET, void (*HANDLE)(const Hypervisor& host, const Request& request, Reply& reply)>
static void callHandlerWithVirtualMachines(const Request& request, Reply& reply)
{
    const sim::Port* port = findPort(request.name(PORT_OFFSET));
    if (!port || port->setting("virtual-machines").empty())
        return reply.refuseWith(RM_STATUS_ERROR_NOT_SUPPORTED);
    // Some replies contain texts of type wchar_t, with 4 bytes for each character. A test can simulate a host that
    // sends texts with another number of bytes.
    constexpr int DEFAULT_CHARACTER_SIZE = 4;
    const Hypervisor host{uint32_t(port->getNumericSetting("virtual-machines")),
                          size_t(port->getNumericSetting("virtual-machine-unit", DEFAULT_CHARACTER_SIZE))};
    HANDLE(host, request, reply);
}

static void writeHypervisor(Reply& reply, size_t offset, const Hypervisor& host)
{
    host.writeText(reply, offset, "hypervisor");
    host.writeText(reply, offset + 256, "Simulated");
    host.writeText(reply, offset + 512, "7.0");
    reply.writeNumber(offset + 768, host.machines);
}

static void replyHypervisorProperties(const Hypervisor& host, const Request&, Reply& reply)
{
    writeHypervisor(reply, 8, host);
}

// Request 0x203: byte 16 contains the capacity of the caller's list, byte 540 the index of the first machine to send.
//
// A reply has space for one page of 17 machines. A caller that supports pages adds 0xFFFF to the capacity, and the
// agent then adds 0xFFFF to the count.
static void listVirtualMachines(const Hypervisor& host, const Request& request, Reply& reply)
{
    constexpr uint32_t SUPPORTS_PAGES = 0xFFFF, PAGE = 17;
    const uint32_t pageMark = request.number(16) >= SUPPORTS_PAGES ? SUPPORTS_PAGES : 0;
    const uint32_t capacity = request.number(16) - pageMark;
    const uint32_t first = std::min(request.number(540), host.machines);
    const uint32_t machinesLeft = host.machines - first;
    if (machinesLeft > capacity) {
        reply.refuse(MORE_DATA);
        return reply.writeNumber(8, host.machines);
    }
    constexpr size_t ENTRIES = 12, ENTRY_SIZE = 512;
    const uint32_t count = std::min(machinesLeft, PAGE);
    reply.writeCount(8, count + pageMark);
    for (uint32_t i = 0; i < count; ++i)
        host.writeText(reply, ENTRIES + ENTRY_SIZE * i, getMachineName(first + i), ENTRY_SIZE);
    // If a page has only one entry, the library expects the index of this entry in place of the second entry.
    if (count < 2)
        reply.writeNumber(ENTRIES + ENTRY_SIZE, first);
}

// Request 0x204 returns the properties of the machine whose name is at byte 16.
static void replyVirtualMachineProperties(const Hypervisor& host, const Request& request, Reply& reply)
{
    constexpr size_t RECORD = 8, HOST = RECORD + 4, NAME = RECORD + 776, MEMORY = RECORD + 1032, STATE = RECORD + 1036,
                     GUEST_SYSTEM = RECORD + 1040;
    constexpr uint32_t RUNNING = 5;
    const auto machine = findMachineOrRefuse(host.readText(request, 16), host.machines, reply);
    if (!machine)
        return;
    // Each machine has a different number and a different size of its memory. Both are invented.
    const uint32_t number = 100 + *machine, memory = 1024 * (*machine + 1);
    reply.writeNumber(RECORD, number);
    writeHypervisor(reply, HOST, host);
    host.writeText(reply, NAME, getMachineName(*machine));
    reply.writeNumber(MEMORY, memory);
    reply.writeNumber(STATE, RUNNING);
    host.writeText(reply, GUEST_SYSTEM, "Guest");
}

// Request 0x205 returns the machine that owns a virtual port. The name of the virtual port is at byte 24.
static void replyVirtualMachineOfVirtualPort(const Hypervisor& host, const Request& request, Reply& reply)
{
    // Byte 6 of the port's name contains the index of the machine, see listPortsOfVirtualMachine().
    const auto machine = findMachineOrRefuse(getMachineName(request.name(24).wwn[6]), host.machines, reply);
    if (!machine)
        return;
    reply.writeText(8, getMachineName(*machine), 256);
    reply.writeText(264, "hypervisor", 256);
}

// Request 0x206 returns the virtual ports of the machine whose name is at byte 16.
static void listPortsOfVirtualMachine(const Hypervisor& host, const Request& request, Reply& reply)
{
    const auto machine = findMachineOrRefuse(request.text(16, 540), host.machines, reply);
    if (!machine)
        return;
    // The first machine has one virtual port, the second has two, and so on. So tests can distinguish the machines.
    const uint32_t portCount = *machine + 1;
    reply.writeCount(8, portCount);
    for (uint32_t i = 0; i < portCount; ++i) {
        // An entry begins with the WWPN and the WWNN of the virtual port. The WWPN contains the indexes of the machine
        // and of the port.
        const uint8_t entry[24] = {0x28, 0, 0, 0, 0, 0, uint8_t(*machine), uint8_t(i), 0x29};
        reply.writeBytes(12 + sizeof entry * i, entry, sizeof entry);
    }
}

static const Handler HANDLERS[] = {
    {0x202, callHandlerWithVirtualMachines<16, replyHypervisorProperties>},
    {0x203, callHandlerWithVirtualMachines<532, listVirtualMachines>},
    {0x204, callHandlerWithVirtualMachines<1824, replyVirtualMachineProperties>},
    {0x205, callHandlerWithVirtualMachines<544, replyVirtualMachineOfVirtualPort>},
    {0x206, callHandlerWithVirtualMachines<556, listPortsOfVirtualMachine>},
};

}  // namespace agent
