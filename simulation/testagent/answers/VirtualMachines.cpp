// Virtual machines, invented ones: a port's setting "virtual-machines" says how many its host has. Machine N is called
// "vmN" and has N + 1 virtual ports, whose names are 28:00:00:00:00:00:N:PLACE. With the setting
// "virtual-machine-unit" 1 its texts are bytes.
#include <algorithm>
#include <optional>

#include "simulation/adapters/Store.h"
#include "simulation/testagent/Handlers.h"

namespace agent {

static std::string nameOf(uint32_t machine)
{
    return "vm" + std::to_string(machine);
}

namespace {
struct Hypervisor {
    uint32_t machines;
    size_t unit;  // bytes for each character, the least first

    void put(Reply& reply, size_t offset, const std::string& text, size_t width = 256) const
    {
        reply.zeros(offset, width);
        for (size_t i = 0; i < text.size(); ++i)
            reply.numberLe(offset + unit * i, uint8_t(text[i]));
    }
    std::string textAt(const Request& request, size_t offset) const
    {
        std::string text;
        for (; char(request.numberLe(offset)) != 0; offset += unit)
            text += char(request.numberLe(offset));
        return text;
    }
};
}  // namespace

static std::optional<uint32_t> findMachine(const std::string& name, uint32_t machines, Reply& reply)
{
    for (uint32_t machine = 0; machine < machines; ++machine)
        if (nameOf(machine) == name)
            return machine;
    reply.refuseWith(RM_STATUS_ERROR_NOT_FOUND);
    return std::nullopt;
}

// The port stands at this byte.
template <size_t PORT, void (*ANSWER)(const Hypervisor& host, const Request& request, Reply& reply)>
static void withMachines(const Request& request, Reply& reply)
{
    const sim::Port* port = findPort(request.name(PORT));
    if (!port || port->setting("virtual-machines").empty())
        return reply.refuseWith(RM_STATUS_ERROR_NOT_SUPPORTED);
    const Hypervisor host{uint32_t(port->settingNumber("virtual-machines")),
                          size_t(port->settingNumber("virtual-machine-unit", 4))};
    ANSWER(host, request, reply);
}

static void putHost(Reply& reply, size_t offset, const Hypervisor& host)
{
    host.put(reply, offset, "hypervisor");
    host.put(reply, offset + 256, "Simulated");
    host.put(reply, offset + 512, "7.0");
    reply.number(offset + 768, host.machines);
}

// 0x202
static void tellHost(const Hypervisor& host, const Request&, Reply& reply)
{
    putHost(reply, 8, host);
}

// 0x203: as many as byte 16 says, from the one on that byte 540 says. A number raised by 0xFFFF asks for a page.
static void listMachines(const Hypervisor& host, const Request& request, Reply& reply)
{
    constexpr uint32_t PAGED = 0xFFFF, PAGE = 17;
    const uint32_t raise = request.number(16) >= PAGED ? PAGED : 0;
    const uint32_t first = std::min(request.number(540), host.machines);
    if (host.machines - first > request.number(16) - raise) {
        reply.refuse(MORE_DATA);
        return reply.number(8, host.machines);
    }
    const uint32_t count = std::min(host.machines - first, PAGE);
    reply.count(8, count + raise);
    reply.number(524, first);  // a second entry covers it
    for (uint32_t i = 0; i < count; ++i)
        host.put(reply, 12 + 512 * i, nameOf(first + i), 512);
}

// 0x204
static void tellMachine(const Hypervisor& host, const Request& request, Reply& reply)
{
    constexpr uint32_t RUNNING = 5;
    const auto machine = findMachine(host.textAt(request, 16), host.machines, reply);
    if (!machine)
        return;
    reply.number(8, 100 + *machine);
    putHost(reply, 8 + 4, host);
    host.put(reply, 8 + 776, nameOf(*machine));
    reply.number(8 + 1032, 1024 * (*machine + 1));
    reply.number(8 + 1036, RUNNING);
    host.put(reply, 8 + 1040, "Guest");
}

// 0x205: the second name of the key is that of the virtual port.
static void tellOwner(const Hypervisor& host, const Request& request, Reply& reply)
{
    const auto machine = findMachine(nameOf(request.name(24).wwn[6]), host.machines, reply);
    if (!machine)
        return;
    reply.text(8, nameOf(*machine), 256);
    reply.text(264, "hypervisor", 256);
}

// 0x206
static void listItsPorts(const Hypervisor& host, const Request& request, Reply& reply)
{
    const auto machine = findMachine(request.text(16, 540), host.machines, reply);
    if (!machine)
        return;
    reply.count(8, *machine + 1);
    for (uint32_t i = 0; i <= *machine; ++i) {
        const uint8_t entry[24] = {0x28, 0, 0, 0, 0, 0, uint8_t(*machine), uint8_t(i), 0x29};
        reply.bytes(12 + sizeof entry * i, entry, sizeof entry);
    }
}

static const Handler HANDLERS[] = {
    {0x202, withMachines<16, tellHost>},      {0x203, withMachines<532, listMachines>},
    {0x204, withMachines<1824, tellMachine>}, {0x205, withMachines<544, tellOwner>},
    {0x206, withMachines<556, listItsPorts>},
};

}  // namespace agent
