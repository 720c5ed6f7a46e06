// Prints the adapters of this host as the HBA API reports them.
#include <algorithm>
#include <cstdio>
#include <string>
#include <vector>

#include "HbaApi.h"

namespace {

using Row = std::vector<std::string>;

struct Text {
    HBA_UINT32 value;
    const char* text;
};
constexpr Text STATES[] = {
    {HBA_PORTSTATE_ONLINE, "online"},        {HBA_PORTSTATE_OFFLINE, "offline"},
    {HBA_PORTSTATE_BYPASSED, "bypassed"},    {HBA_PORTSTATE_DIAGNOSTICS, "in diagnostics"},
    {HBA_PORTSTATE_LINKDOWN, "link down"},   {HBA_PORTSTATE_ERROR, "error"},
    {HBA_PORTSTATE_LOOPBACK, "in loopback"},
};
// Port-speed bits of the standard, beyond those that the SNIA header knows.
constexpr Text SPEEDS[] = {{0x1, "1 Gbit"},   {0x2, "2 Gbit"},   {0x8, "4 Gbit"},
                           {0x10, "8 Gbit"},  {0x4, "10 Gbit"},  {0x20, "16 Gbit"},
                           {0x40, "32 Gbit"}, {0x80, "64 Gbit"}, {0x100, "128 Gbit"}};

template <size_t N>
const char* textOf(HBA_UINT32 value, const Text (&texts)[N])
{
    for (const Text& text : texts) {
        if (text.value == value)
            return text.text;
    }
    return "-";
}

std::string nameText(const HBA_WWN& name)
{
    std::string text;
    for (HBA_UINT8 byte : name.wwn) {
        char pair[4];
        snprintf(pair, sizeof pair, text.empty() ? "%02x" : ":%02x", byte);
        text += pair;
    }
    return text;
}

// Asks once more when the adapter's information has changed since it was opened.
template <typename Function>
HBA_STATUS fresh(HBA_HANDLE handle, Function ask)
{
    const HBA_STATUS status = ask();
    if (status != HBA_STATUS_ERROR_STALE_DATA)
        return status;
    HBA_RefreshInformation(handle);
    return ask();
}

Row describe(HBA_UINT32 index)
{
    const std::string number = std::to_string(index);
    char name[256] = "";
    if (HBA_GetAdapterName(index, name) != HBA_STATUS_OK)
        return {number, "has no name"};
    const HBA_HANDLE handle = HBA_OpenAdapter(name);
    if (handle == HBA_HANDLE_INVALID)
        return {number, "cannot be opened"};

    HBA_ADAPTERATTRIBUTES adapter{};
    HBA_PORTATTRIBUTES port{};
    const HBA_STATUS adapterStatus = fresh(handle, [&] { return HBA_GetAdapterAttributes(handle, &adapter); });
    const HBA_STATUS portStatus = fresh(handle, [&] { return HBA_GetAdapterPortAttributes(handle, 0, &port); });
    HBA_CloseAdapter(handle);
    if (adapterStatus != HBA_STATUS_OK || portStatus != HBA_STATUS_OK)
        return {number, "cannot be read"};
    return {number,
            adapter.Model,
            nameText(port.PortWWN),
            textOf(port.PortState, STATES),
            textOf(port.PortSpeed, SPEEDS),
            std::to_string(port.NumberofDiscoveredPorts),
            adapter.SerialNumber,
            adapter.FirmwareVersion};
}

void print(const std::vector<Row>& table)
{
    std::vector<size_t> widths;
    for (const Row& row : table) {
        widths.resize(std::max(widths.size(), row.size()));
        for (size_t i = 0; i < row.size(); ++i)
            widths[i] = std::max(widths[i], row[i].size());
    }
    for (const Row& row : table) {
        std::string line;
        for (size_t i = 0; i < row.size(); ++i) {
            line += row[i];
            if (i + 1 < row.size())
                line.append(widths[i] - row[i].size() + 2, ' ');
        }
        puts(line.c_str());
    }
}

}  // namespace

int main()
{
    if (HBA_LoadLibrary() != HBA_STATUS_OK) {
        fputs("listadapters: the HBA API library finds no vendor library in /etc/hba.conf\n", stderr);
        return 1;
    }
    std::vector<Row> table{{"#", "Model", "Port name", "State", "Speed", "Targets", "Serial number", "Firmware"}};
    const HBA_UINT32 count = HBA_GetNumberOfAdapters();
    for (HBA_UINT32 i = 0; i < count; ++i)
        table.push_back(describe(i));
    HBA_FreeLibrary();
    if (count == 0) {
        fputs("listadapters: this host has no adapters\n", stderr);
        return 1;
    }
    print(table);
    return 0;
}
