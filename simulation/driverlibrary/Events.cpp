// Simulates the driver calls with which a program registers a handler for the events of an adapter, or removes it.
#include "common/Bytes.h"
#include "simulation/adapters/Subscriptions.h"
#include "simulation/driverlibrary/Calls.h"

namespace sim {
namespace {

// The payload of an RSCN (registered state change notification).
constexpr uint8_t RSCN = 0x61;
constexpr uint8_t RSCN_PAGE_SIZE = 4;
constexpr uint8_t RSCN_SIZE = 8;  // a header and one page, 4 bytes each

struct Registration {
    int board;
    uint32_t mask;
    uint32_t maxPayloadSize;  // size of the largest RSCN that the handler accepts
    KdlHandler handler;
};

// Returns the event by which the driver reports a change, or 0 if the driver does not report it.
uint32_t eventMaskOf(Change change)
{
    switch (change) {
        case Change::Targets:
            return KDL_EVENT_RSCN;
        case Change::Temperature:
            return KDL_EVENT_TEMPERATURE;
        case Change::Dump:
            return KDL_EVENT_DUMP;
        default:
            return 0;
    }
}

void callEventHandler(const Registration& registration, const Event& event)
{
    const auto board = static_cast<uint32_t>(registration.board);
    if (registration.mask == KDL_EVENT_TEMPERATURE) {
        const int celsius = Store::get()->port(event.portIndex)->temperature;
        reinterpret_cast<KdlTemperatureHandler>(registration.handler)(board, event.value,
                                                                      static_cast<uint32_t>(celsius));
        return;
    }
    const auto handler = reinterpret_cast<KdlDataHandler>(registration.handler);
    if (registration.mask == KDL_EVENT_DUMP) {
        handler(board, nullptr, 0);
        return;
    }
    // The event is an RSCN, which says that the targets have changed. The handler receives the whole notification, or
    // nothing if it does not accept this size.
    uint8_t payload[RSCN_SIZE] = {RSCN, RSCN_PAGE_SIZE, 0, RSCN_SIZE};
    storeBe(payload + 4, event.value);
    if (registration.maxPayloadSize >= sizeof payload)
        handler(board, payload, sizeof payload);
}

}  // namespace
}  // namespace sim

using namespace sim;

// Registers a handler for one event. `mask` is the event. Returns the id of the registration, or 0 after a failure.
uint32_t KDL_RegisterForEvent(int board, uint32_t mask, uint32_t /*reserved*/, uint32_t payloadSize, KdlHandler handler,
                              uint32_t /*reserved*/)
{
    uint32_t id = 0;
    const int result = runOnBoard(board, __func__, [&](Port& port) {
        const bool isSupported = mask == KDL_EVENT_RSCN || mask == KDL_EVENT_DUMP || mask == KDL_EVENT_TEMPERATURE;
        if (!isSupported || !handler)
            return KDL_FAILED;
        // The subscription reports all changes of the port. The handler receives only those that belong to its event.
        id = subscribeToEvents(port,
                               [registration = Registration{board, mask, payloadSize, handler}](const Event& event) {
                                   if (eventMaskOf(event.change) == registration.mask)
                                       callEventHandler(registration, event);
                               });
        return KDL_OK;
    });
    return result == KDL_OK ? id : 0;
}

int KDL_unRegisterForEvent(int board, uint32_t id)
{
    // This function does not use runOnBoard(), because the port must not be locked here. unsubscribeFromEvents() waits
    // until a running handler has returned, and the handler may need the lock.
    Port* port = findBoardPort(board);
    Fault fault;
    if (!port)
        return KDL_FAILED;
    if (recordCallAndApplyFault(board, __func__, NO_COMMAND, fault) && !fault.callTakesEffect)
        return fault.result;
    const bool wasRegistered = unsubscribeFromEvents(*port, id);
    killProcessIfFaultRequiresIt(fault);
    return wasRegistered ? KDL_OK : KDL_FAILED;
}
