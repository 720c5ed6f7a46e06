// Simulates the driver call that reports the vital product data (VPD) of an adapter, and mailbox command 0x35, which
// reads the EEPROM with the data of the field-replaceable unit (FRU).
#include <algorithm>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigVpd.h"

namespace sim {
namespace {

constexpr uint8_t READ_FRU = 0x35;
// Byte offsets in the mailbox.
constexpr size_t LENGTH = 4;
constexpr size_t OFFSET = 8;
constexpr size_t DATA = 12;

uint16_t readFruEeprom(Port& port, Mailbox& mailbox)
{
    if (port->sliMode >= 4 || !hasVpd(port))
        return MAILBOX_NOT_SUPPORTED;
    const std::vector<uint8_t> image = makeFruEepromImage(port);
    const size_t offset = std::min<size_t>(mailbox.u32(OFFSET), image.size());
    const size_t capacity = mailbox.outSize > DATA ? mailbox.outSize - DATA : 0;
    const size_t size = std::min({size_t{mailbox.u32(LENGTH)}, image.size() - offset, capacity});
    std::copy_n(image.data() + offset, size, mailbox.bytes + DATA);
    fillRestWithMeaninglessBytes(mailbox.bytes, DATA + size, mailbox.size);
    mailbox.put32(LENGTH, static_cast<uint32_t>(size));
    return MAILBOX_OK;
}
const MailboxHandler handler(READ_FRU, readFruEeprom);

}  // namespace
}  // namespace sim

using namespace sim;

int GetVPDInfo(int board, KdlVpdInfo* info)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        if (!info || info->version != 1)
            return KDL_FAILED;
        const bool hasData = hasVpd(port);
        fillWithMeaninglessBytes(*info);  // the real driver sets only the members below
        info->version = 1;
        // V2, V3 and V4 are keywords of the VPD, see getVpdValue().
        copyTextAndFill(info->model, hasData ? getVpdValue(port, "V2") : "");
        copyTextAndFill(info->programTypes, hasData ? getVpdValue(port, "V3") : "");
        copyTextAndFill(info->port, hasData ? getVpdValue(port, "V4") : "");
        return KDL_OK;
    });
}
