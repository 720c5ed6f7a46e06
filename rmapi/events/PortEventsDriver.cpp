// Handles the events of FC and FCoE ports, which the driver library reports: dumps, temperature and RSCNs.
#include <algorithm>
#include <string>

#include "common/Bytes.h"
#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/outofservice/UncutWork.h"
#include "rmapi/diag/dumps/Dumps.h"
#include "rmapi/events/PortEvents.h"

// ---- Handlers, called on threads of the driver library

static void process_dump_events(uint32_t board, void* data, uint32_t size)
{
    HBA_NAME port;
    if (RizGetWwpn(int(board), &port) != RM_STATUS_OK)
        return;
    const RM_STATUS status = Dump_DriverDumpEpt(int(board), data, size);
    if (status != RM_STATUS_OK && status != RM_STATUS_ERROR_PARTIAL_DATA)
        return;
    // Do not call the callback if the process is ending, which is when isNewUninterruptibleWorkAllowed() returns false.
    // The callback may need objects that are already destroyed.
    if (!UncutWork::isNewUninterruptibleWorkAllowed())
        return;
    const std::string text = std::string("Driver Initiated dump has been collected at ") + DUMP_PATH_DEFAULT;
    notifyPortEvent(port, PORT_EVENT_DUMP, PORT_DUMPED, text.c_str());
}

static const char* getSeverityName(uint32_t kind)
{
    switch (kind) {
        case KDL_TEMPERATURE_CRITICAL:
            return "CRITICAL";
        case KDL_TEMPERATURE_WARNING:
            return "WARNING";
        case KDL_TEMPERATURE_NORMAL:
            return "NORMAL";
        default:
            return "Unknown";
    }
}

static void process_temperature_events(uint32_t board, uint32_t kind, uint32_t celsius)
{
    HBA_NAME port;
    if (RizGetWwpn(int(board), &port) != RM_STATUS_OK)
        return;
    std::string text = std::string(getSeverityName(kind)) + " temperature event";
    if (Dump_TemperatureDumpEpt(int(board), kind, celsius) == RM_STATUS_OK)
        text = std::string("A dump has been collected at ") + DUMP_PATH_DEFAULT + " due to " + text;
    notifyPortEvent(port, PORT_EVENT_TEMPERATURE, PORT_TEMPERATURE, text.c_str());
}

std::vector<_RSCN_EVENT> Convert_RSCN_Payload(const void* payload, uint32_t size)
{
    constexpr size_t WORD_SIZE = 4;
    ByteReader in(payload, size);
    // The first word contains the command and the lengths. Each of the other words is an event.
    in.skip(WORD_SIZE);
    std::vector<_RSCN_EVENT> events;
    while (in.remaining() >= WORD_SIZE) {
        const uint8_t flags = in.u8();
        const uint8_t domain = in.u8(), area = in.u8(), port = in.u8();
        const uint8_t addressFormat = flags & 0x3;
        const uint32_t qualifier = flags >> 2 & 0xFu;
        events.push_back({domain, area, port, addressFormat, qualifier});
    }
    trace(TRACE_ADAPTER, "Convert_RSCN_Payload : nNumNodes = %zu", events.size());
    return events;
}

// The handler for RSCNs, the messages by which the fabric reports changes. The driver library calls it.
static void process_RSCN_events(uint32_t board, void* payload, uint32_t size)
{
    HBA_NAME port;
    if (!payload || RizGetWwpn(int(board), &port) != RM_STATUS_OK)
        return;
    std::vector<_RSCN_EVENT> events = Convert_RSCN_Payload(payload, size);
    if (!events.empty())
        notifyPortEvent(port, PORT_EVENT_RSCN, events.data(), uint32_t(events.size() * sizeof events[0]));
}

// ---- Registration with the driver library

RM_STATUS RegisterForFCEvents(const HBA_NAME& port, CNA_PortEventType_s type, DriverEventId& id)
{
    static const struct {
        CNA_PortEventType_s type;
        uint32_t mask;         // identifies the events to the driver library
        uint32_t payloadSize;  // the largest payload that the handler accepts
        KdlHandler handler;
        bool writesDump;  // whether the handler writes a file into the dump directory before it reports the event
    } EVENTS[] = {
        {.type = PORT_EVENT_DUMP,
         .mask = KDL_EVENT_DUMP,
         .payloadSize = 0,
         .handler = reinterpret_cast<KdlHandler>(process_dump_events),
         .writesDump = true},
        {.type = PORT_EVENT_TEMPERATURE,
         .mask = KDL_EVENT_TEMPERATURE,
         .payloadSize = 0,
         .handler = reinterpret_cast<KdlHandler>(process_temperature_events),
         .writesDump = true},
        {.type = PORT_EVENT_RSCN,
         .mask = KDL_EVENT_RSCN,
         .payloadSize = 1024,
         .handler = reinterpret_cast<KdlHandler>(process_RSCN_events),
         .writesDump = false},
    };
    const auto* event =
        std::find_if(std::begin(EVENTS), std::end(EVENTS), [=](auto& each) { return each.type == type; });
    if (event == std::end(EVENTS))
        return PORT_EVENT_INVALID;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;
    // Of all converged adapters, only those of the Direzov family support dumps.
    if (event->writesDump && IsDrusselUsingBoardNum(board) && !isDirezovCnaUsingBoardNum(board))
        return RM_STATUS_ERROR_NOT_SUPPORTED;
    constexpr uint32_t RESERVED = 0;
    id = {board, KDL_RegisterForEvent(board, event->mask, RESERVED, event->payloadSize, event->handler, RESERVED)};
    rm_fprintf(LogFp, " (nEventId=%x)", id.id);
    if (!id.id)
        return PORT_EVENT_REFUSED_BY_DRIVER;
    return RM_STATUS_OK;
}
