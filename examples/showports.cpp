// showports [HOST...]: prints the adapter ports of this host and of remote hosts, which must run the management agent.
//
// This example reads ports with the management API. The first parameter of each call is the address of the host. All
// zeros mean this host.
#include <cstdio>
#include <string>
#include <vector>

#include "HbaApi.h"
#include "Ports.h"
#include "RmApi.h"
#include "Texts.h"

// ---- Attributes as text

// Converts the attribute PortSpeed. Its numbers are not in the order of the speeds.
static std::string speedText(uint32_t speed)
{
    static constexpr struct {
        uint32_t bit;
        const char* text;
    } SPEEDS[] = {{0x1, "1 Gbit/s"},   {0x2, "2 Gbit/s"},   {0x8, "4 Gbit/s"},
                  {0x10, "8 Gbit/s"},  {0x4, "10 Gbit/s"},  {0x20, "16 Gbit/s"},
                  {0x40, "32 Gbit/s"}, {0x80, "64 Gbit/s"}, {0x100, "128 Gbit/s"}};
    for (const auto& row : SPEEDS)
        if (speed == row.bit)
            return row.text;
    return "-";
}

static constexpr uint64_t UNKNOWN = UINT64_MAX;  // the value of a counter that the port does not have

static std::string counterText(uint64_t count)
{
    return count == UNKNOWN ? "-" : std::to_string(count);
}

// Returns for example "180 GB".
static std::string sizeText(uint64_t kilobytes)
{
    if (kilobytes == UNKNOWN)
        return "-";
    double size = double(kilobytes);
    const char* unit = "kMGTP";
    // A unit is 1024 times as large as the previous one. But the next unit is already used from 1000 on, because the
    // text has space for three digits only.
    for (; size >= 1000 && unit[1]; ++unit)
        size /= 1024;
    char text[32];
    snprintf(text, sizeof text, "%.3g %cB", size, *unit);
    return text;
}

// ---- Ports and hosts

static constexpr char COLUMNS[] = "%-23s  %-8s  %-11s  %-8s  %-11s  %8s  %8s  %10s\n";

// Prints a port in one line. Returns false if the port cannot be read.
static bool printPort(HBA_NAME host, HBA_NAME port)
{
    const Attributes adapter(RM_GetHBAAttributes, host, port);
    const Attributes link(RM_GetPortAttributes, host, port);
    const Attributes statistics(RM_GetPortStatistics, host, port);  // may fail: some ports have no statistics
    // An adapter that is too hot has stopped. RM_GetHBAAttributes() reports this as an error, but still reads the
    // attributes.
    const bool isTooHot = adapter.status() == RM_STATUS_ERROR_HBA_OVERHEAT;
    const bool isAdapterRead = isTooHot || adapter.status() == RM_STATUS_OK;
    const RM_STATUS failed = isAdapterRead ? link.status() : adapter.status();
    const std::string name = formatWwn(port);
    if (failed) {
        printf("%s  %s\n", name.c_str(), statusText(failed).c_str());
        return false;
    }
    const std::string state = isTooHot ? "too hot" : stateText(link.number<uint32_t>(PortState, HBA_PORTSTATE_UNKNOWN));
    // Converged adapters report their speed as a text.
    const uint32_t speed = link.number<uint32_t>(PortSpeed, 0);
    printf(COLUMNS, name.c_str(), adapter.text(Model).c_str(), adapter.text(FirmwareVersion).c_str(), state.c_str(),
           speed ? speedText(speed).c_str() : link.text(PortSpeedText).c_str(),
           sizeText(statistics.number(TxKBCount, UNKNOWN)).c_str(),
           sizeText(statistics.number(RxKBCount, UNKNOWN)).c_str(),
           counterText(statistics.number(InvalidCRCs, UNKNOWN)).c_str());
    return true;
}

// Prints all ports of a host. Returns false if a port or the host cannot be read.
static bool printPortsOfHost(HBA_NAME host)
{
    std::vector<HBA_NAME> ports;
    if (const RM_STATUS status = listPorts(host, ports)) {
        fprintf(stderr, "showports: cannot list the ports: %s\n", statusText(status).c_str());
        return false;
    }
    const Attributes server(RM_GetServerAttributes, host, {});
    printf("\nHost %s, %s\n", server.text(ServerHostName).c_str(), formatCount(ports.size(), "port").c_str());
    printf(COLUMNS, "Port", "Model", "Firmware", "Link", "Speed", "Sent", "Received", "CRC errors");
    bool isComplete = true;
    for (const HBA_NAME port : ports)
        isComplete &= printPort(host, port);
    return isComplete;
}

static bool printPortsOfRemoteHost(const char* name)
{
    HBA_NAME host;
    if (findHost(name, host))
        return printPortsOfHost(host);
    fprintf(stderr, "showports: unknown host %s\n", name);
    return false;
}

int main(int count, char** arguments)
{
    constexpr HBA_NAME THIS_HOST = {};
    const bool isRunning = startManagementLibrary("showports");
    bool isComplete = isRunning && printPortsOfHost(THIS_HOST);
    for (int i = 1; isRunning && i < count; ++i)
        isComplete &= printPortsOfRemoteHost(arguments[i]);
    RM_ExitLib();
    return isComplete ? 0 : 1;
}
