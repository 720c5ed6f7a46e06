// Simulates the mailbox commands for the non-volatile parameters, which contain the world-wide names of a port.
// Volatile names are lost when the host is switched off.
#include "common/Bytes.h"
#include "simulation/adapters/Names.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/NameOrder.h"

namespace sim {
namespace {

constexpr uint8_t READ_NV = 0x02;
constexpr uint8_t WRITE_NV = 0x03;
constexpr uint8_t WRITE_VOLATILE = 0x32;
constexpr size_t PARAMETERS = 20;  // byte offset in the mailbox

// Reports the names that the port will use when the driver is loaded again. These can differ from the names that it
// uses now.
uint16_t readNvParameters(Port& port, Mailbox& mailbox)
{
    encodeNvParameters(port, getNamesForNextDriverLoad(port), mailbox.bytes + PARAMETERS);
    return MAILBOX_OK;
}

// Writes all parameters to the flash: the names of the port, and its addresses.
uint16_t writeNvParameters(Port& port, Mailbox& mailbox)
{
    writeNvParametersToFlash(port, decodeNvParameters(port, mailbox.bytes + PARAMETERS));
    return MAILBOX_OK;
}

// Sets names that are lost when the host is switched off.
uint16_t handleWriteVolatileNamesCommand(Port& port, Mailbox& mailbox)
{
    // Adapters below SLI-4 accept volatile names only between a warm start and the moment when they go online.
    if (port->sliMode < 4 && getCurrentAdapterState(port) != AdapterState::WarmStart)
        return MAILBOX_FAILED;
    writeVolatileNames(port, decodeNvParameters(port, mailbox.bytes + PARAMETERS));
    return MAILBOX_OK;
}

const MailboxHandler handlers[] = {
    {READ_NV, readNvParameters}, {WRITE_NV, writeNvParameters}, {WRITE_VOLATILE, handleWriteVolatileNamesCommand}};

}  // namespace
}  // namespace sim
