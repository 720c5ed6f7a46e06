// Vital product data as the driver reports them, and the EEPROM of the unit in pieces (0x35).
#include <algorithm>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigVpd.h"

namespace sim {
namespace {

constexpr uint8_t READ_FRU = 0x35;
constexpr size_t LENGTH = 4;
constexpr size_t OFFSET = 8;
constexpr size_t DATA = 12;

uint16_t readFru(Port& port, Mailbox& mailbox)
{
    if (port->sliMode >= 4 || !hasVpd(port))
        return MAILBOX_NOT_SUPPORTED;
    const std::vector<uint8_t> image = fruOf(port);
    const size_t offset = std::min<size_t>(mailbox.u32(OFFSET), image.size());
    const size_t room = mailbox.outSize > DATA ? mailbox.outSize - DATA : 0;
    const size_t size = std::min({size_t{mailbox.u32(LENGTH)}, image.size() - offset, room});
    std::copy_n(image.data() + offset, size, mailbox.bytes + DATA);
    fillUnusedBytes(mailbox.bytes, DATA + size, mailbox.size);
    mailbox.put32(LENGTH, static_cast<uint32_t>(size));
    return MAILBOX_OK;
}
const MailboxHandler handler(READ_FRU, readFru);

}  // namespace
}  // namespace sim

using namespace sim;

int GetVPDInfo(int board, KdlVpdInfo* info)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!info || info->version != 1)
            return KDL_FAILED;
        const bool has = hasVpd(port);
        fillUnusedBytes(info, sizeof info->version, sizeof *info);
        copyTextAndFill(info->model, has ? vpdValueOf(port, "V2") : "");
        copyTextAndFill(info->programTypes, has ? vpdValueOf(port, "V3") : "");
        copyTextAndFill(info->port, has ? vpdValueOf(port, "V4") : "");
        return KDL_OK;
    });
}
