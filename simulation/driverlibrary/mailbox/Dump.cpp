// Simulates the mailbox commands and driver calls that read the memory of an adapter, its transceivers and its
// temperature sensor, and that read and write its configuration regions.
#include <algorithm>

#include "common/Bytes.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/mailbox/Memory.h"
#include "simulation/driverlibrary/mailbox/Regions.h"
#include "simulation/driverlibrary/mailbox/Transceiver.h"

namespace sim {
namespace {

// ---- Mailbox command 0x17: dump

constexpr uint8_t DUMP = 0x17;
enum DumpType : uint8_t { DUMP_MEMORY = 1, DUMP_REGION = 2, DUMP_TRANSCEIVER = 3, DUMP_SENSOR = 4 };

// Byte offsets in the mailbox.
constexpr size_t TYPE = 4;      // a DumpType in the lower 4 bits
constexpr size_t NUMBER = 8;    // number of the region, of the page of the transceiver, or of the entry of the sensor
constexpr size_t OFFSET = 10;   // byte offset in the region at which the reply begins
constexpr size_t ADDRESS = 12;  // address in the memory of the adapter
constexpr size_t LENGTH = 16;   // requests: in words; replies: in bytes, but in words for DUMP_MEMORY
constexpr size_t DATA = 20;     // the data, if the call has no separate buffer for them

constexpr uint8_t TYPE_MASK = 0xF;

constexpr uint16_t SENSOR_ENTRY = 0x1040;

// Returns the number of bytes that the caller requested, or the size of the caller's buffer if the buffer is smaller.
size_t getMaxReplySize(const Mailbox& mailbox)
{
    const size_t requested = size_t{mailbox.u32(LENGTH)} * 4;
    const size_t mailboxCapacity = mailbox.outSize > DATA ? mailbox.outSize - DATA : 0;
    return std::min(requested, mailbox.extra ? mailbox.extraSize : mailboxCapacity);
}

// Copies the content to the reply, beginning at `offset`.
uint16_t replyWithContent(Mailbox& mailbox, const std::vector<uint8_t>& content, size_t offset = 0)
{
    offset = std::min(offset, content.size());
    const size_t size = std::min(getMaxReplySize(mailbox), content.size() - offset);
    uint8_t* data = mailbox.extra ? mailbox.extra : mailbox.bytes + DATA;
    std::copy_n(content.data() + offset, size, data);
    mailbox.put32(LENGTH, static_cast<uint32_t>(size));
    // The buffer can be larger than the part that the caller has requested.
    const size_t bufferSize = mailbox.extra ? mailbox.extraSize : mailbox.size - DATA;
    fillRestWithMeaninglessBytes(data, size, bufferSize);
    return MAILBOX_OK;
}

uint16_t convertToMailboxStatus(RegionResult result)
{
    switch (result) {
        case RegionResult::Ok:
            return MAILBOX_OK;
        case RegionResult::Empty:
            return MAILBOX_REGION_EMPTY;
        case RegionResult::Missing:
            return MAILBOX_REGION_MISSING;
        default:
            return MAILBOX_NOT_SUPPORTED;
    }
}

// Reports the temperature and its limits, for example the setting "temperature.critical". The setting "sensor = 0"
// simulates an adapter without a sensor.
uint16_t replyWithTemperature(const Port& port, Mailbox& mailbox)
{
    if (!port.getNumericSetting("sensor", 1) || mailbox.u16(NUMBER) != SENSOR_ENTRY)
        return MAILBOX_NOT_SUPPORTED;
    size_t offset = DATA;
    mailbox.put32(offset, static_cast<uint32_t>(port->temperature));
    for (const char* limit : {"critical", "warning", "fan-on", "fan-off"}) {
        const std::string key = std::string("temperature.") + limit;
        offset += sizeof(uint32_t);
        mailbox.put32(offset, static_cast<uint32_t>(port.getNumericSetting(key.c_str())));
    }
    return MAILBOX_OK;
}

// Returns the length that the adapter reports for its reply. Usually, this is the right length. With the setting
// "claimed-length", a test lets the adapter report a wrong length.
uint32_t getReportedReplyLength(const Port& port, uint32_t rightLength)
{
    return static_cast<uint32_t>(port.getNumericSetting("claimed-length", rightLength));
}

uint16_t replyWithMemory(const Port& port, Mailbox& mailbox)
{
    const uint32_t requestedWords = mailbox.u32(LENGTH);
    std::vector<uint8_t> content(getMaxReplySize(mailbox));
    readMemory(port, mailbox.u32(ADDRESS), content.data(), content.size());
    replyWithContent(mailbox, content);
    // For memory, the reply contains the number of words. replyWithContent() has written the number of bytes.
    mailbox.put32(LENGTH, std::min(requestedWords, static_cast<uint32_t>(content.size() / 4)));
    return MAILBOX_OK;
}

uint16_t replyWithRegion(const Port& port, Mailbox& mailbox)
{
    std::vector<uint8_t> content;
    const RegionResult result = readConfigRegion(port, mailbox.u16(NUMBER), content);
    if (result != RegionResult::Ok)
        return convertToMailboxStatus(result);
    replyWithContent(mailbox, content, mailbox.u16(OFFSET));
    // replyWithContent() has written the right length. A test can replace it by a wrong one.
    mailbox.put32(LENGTH, getReportedReplyLength(port, mailbox.u32(LENGTH)));
    return MAILBOX_OK;
}

uint16_t handleDumpCommand(Port& port, Mailbox& mailbox)
{
    std::vector<uint8_t> content;
    switch (mailbox.u8(TYPE) & TYPE_MASK) {
        case DUMP_MEMORY:
            return replyWithMemory(port, mailbox);
        case DUMP_REGION:
            return replyWithRegion(port, mailbox);
        case DUMP_TRANSCEIVER:
            if (!readTransceiver(port, port->portNumber, mailbox.u16(NUMBER), content))
                return MAILBOX_NOT_SUPPORTED;
            return replyWithContent(mailbox, content);
        case DUMP_SENSOR:
            return replyWithTemperature(port, mailbox);
        default:
            return MAILBOX_NOT_SUPPORTED;
    }
}

// ---- Mailbox command 0x1B: configuration update

constexpr uint8_t UPDATE_CONFIG = 0x1B;
// Byte offsets in the mailbox.
constexpr size_t UPDATE_LENGTH = 10;        // length of the data in this command
constexpr size_t UPDATE_TOTAL_LENGTH = 16;  // length of the whole region
constexpr size_t UPDATE_RESULT = 12;
constexpr uint32_t RESULT_REGION_MISSING = static_cast<uint32_t>(-11);  // value of the word at UPDATE_RESULT

uint16_t handleFlashRegionUpdateCommand(Port& port, Mailbox& mailbox)
{
    const uint32_t region = mailbox.u16(NUMBER);
    RegionResult result = RegionResult::Unsupported;
    switch (mailbox.u8(TYPE) & TYPE_MASK) {
        case KDL_REGION_CREATE:
            result = createConfigRegion(port, region);
            break;
        case KDL_REGION_WRITE: {
            const size_t length = mailbox.u16(UPDATE_LENGTH);
            // Some calls have a separate buffer for the data. Otherwise the data are in the mailbox.
            const uint8_t* data = mailbox.extra ? mailbox.extra : mailbox.bytes + DATA;
            const size_t dataSize = mailbox.extra ? mailbox.extraSize : mailbox.size - DATA;
            if (length > dataSize || length > mailbox.u32(UPDATE_TOTAL_LENGTH))
                return MAILBOX_FAILED;
            result = writeConfigRegion(port, region, data, length);
            break;
        }
        case KDL_REGION_CLEAN_UP:  // programs send this request before they create a region; the simulation ignores it
            return MAILBOX_OK;
        default:
            break;
    }
    if (result != RegionResult::Missing)
        return convertToMailboxStatus(result);
    mailbox.put32(UPDATE_RESULT, RESULT_REGION_MISSING);
    return MAILBOX_FAILED;
}

const MailboxHandler handlers[] = {{DUMP, handleDumpCommand}, {UPDATE_CONFIG, handleFlashRegionUpdateCommand}};

// ---- Driver calls that read and write regions and transceivers without a mailbox

constexpr int DUMP_UNREADABLE = 3;
constexpr int DUMP_EMPTY = 4;

// Converts the result of reading a region into the return value of KDL_IssueDumpMBox().
int convertToDumpResult(RegionResult result)
{
    switch (result) {
        case RegionResult::Ok:
            return KDL_OK;
        case RegionResult::Empty:
            return DUMP_EMPTY;
        case RegionResult::Missing:
            return DUMP_UNREADABLE;
        default:
            return KDL_NOT_SUPPORTED;
    }
}

}  // namespace
}  // namespace sim

using namespace sim;

int KDL_IssueDumpMBox(int board, uint32_t type, uint32_t lane, uint32_t regionOrPage, uint32_t offset, void* buffer,
                      uint32_t* length)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!buffer || !length)
            return KDL_FAILED;
        std::vector<uint8_t> content;
        int result = KDL_NOT_SUPPORTED;
        if (type == KDL_DUMP_REGION)
            result = convertToDumpResult(readConfigRegion(port, regionOrPage, content));
        else if (type == KDL_DUMP_TRANSCEIVER)
            result = readTransceiver(port, lane, regionOrPage, content) ? KDL_OK : DUMP_UNREADABLE;
        if (result != KDL_OK)
            return result;
        const size_t from = std::min<size_t>(offset, content.size());
        const size_t size = std::min<size_t>(*length, content.size() - from);
        std::copy_n(content.data() + from, size, static_cast<uint8_t*>(buffer));
        fillRestWithMeaninglessBytes(buffer, size, *length);
        // A test can let the adapter report a wrong length. The library limits it to the size of the caller's buffer.
        *length = std::min(*length, getReportedReplyLength(port, static_cast<uint32_t>(size)));
        return KDL_OK;
    });
}

int KDL_IssueUpdateCfgMBox(int board, uint32_t request, uint32_t region, const void* data, uint32_t length,
                           uint32_t* result)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        RegionResult regionResult = RegionResult::Unsupported;
        if (request == KDL_REGION_WRITE && data) {
            regionResult = writeConfigRegion(port, region, data, length);
        } else if (request == KDL_REGION_CREATE) {
            regionResult = createConfigRegion(port, region);
        } else if (request == KDL_REGION_ERASE && region < REGION_COUNT) {
            eraseConfigRegion(port, region);
            regionResult = RegionResult::Ok;
        }
        if (result)
            *result = regionResult == RegionResult::Missing ? RESULT_REGION_MISSING : 0;
        return regionResult == RegionResult::Ok ? KDL_OK : KDL_MAILBOX_FAILED;
    });
}
