#include "simulation/adapters/Scsi.h"

#include <algorithm>

#include "common/Bytes.h"

namespace sim {
namespace {

using Bytes = std::vector<uint8_t>;

enum Operation : uint8_t {
    TEST_UNIT_READY = 0x00,
    INQUIRY = 0x12,
    READ_CAPACITY_10 = 0x25,
    SERVICE_ACTION_IN = 0x9E,
    REPORT_LUNS = 0xA0,
};
constexpr uint8_t READ_CAPACITY_16 = 0x10;  // a service action of SERVICE_ACTION_IN

constexpr uint8_t DISK = 0;
constexpr uint8_t NO_DEVICE = 0x7F;  // device type of a LUN that does not exist

constexpr uint8_t ILLEGAL_REQUEST = 0x5;
constexpr uint8_t UNIT_ATTENTION = 0x6;
enum Reason : uint8_t { UNKNOWN_OPERATION = 0x20, BAD_FIELD = 0x24, UNKNOWN_LUN = 0x25, RESET_OCCURRED = 0x29 };

constexpr uint32_t MAX_LUN_IN_ONE_BYTE = 255;
constexpr uint16_t FLAT_ADDRESSING = 0x4000;

ScsiSense createSense(uint8_t key, Reason reason)
{
    constexpr uint8_t CURRENT_ERROR = 0x70, HEADER_SIZE = 8;
    ScsiSense sense{};
    sense[0] = CURRENT_ERROR;
    sense[2] = key;
    sense[7] = sizeof sense - HEADER_SIZE;  // number of the bytes that follow
    sense[12] = reason;                     // the additional sense code
    return sense;
}

ScsiReply rejectCommand(Reason reason)
{
    return {ScsiStatus::CheckCondition, {}, createSense(ILLEGAL_REQUEST, reason)};
}

// Creates a reply with these data. `maxSize` is the allocation length in the command: the target cuts longer data.
ScsiReply createScsiReply(Bytes data, size_t maxSize)
{
    data.resize(std::min(data.size(), maxSize));
    return {ScsiStatus::Good, std::move(data), {}};
}

Bytes createInquiryData(const Lun* lun)
{
    Bytes data(36);
    ByteWriter out(data.data(), data.size());
    out.u8(lun ? lun->type : NO_DEVICE);
    out.u8(0);
    out.u8(6);                                      // version of the standard: SPC-4
    out.u8(2);                                      // response data format, which is always 2
    out.u8(static_cast<uint8_t>(data.size() - 5));  // number of the bytes that follow
    out.zeros(3);
    const auto addPaddedText = [&](std::string text, size_t width) {
        text.resize(width, ' ');
        out.bytes(text.data(), width);
    };
    addPaddedText(lun ? lun->vendor : "", 8);
    addPaddedText(lun ? lun->product : "", 16);
    addPaddedText("1.0", 4);
    return data;
}

Bytes createLunList(std::span<const Lun> luns)
{
    // The list begins with a header of 8 bytes, which contains the size of the entries.
    Bytes data(8);
    for (const Lun& lun : luns) {
        if (lun.isNamespace)
            continue;
        data.resize(data.size() + 8);
        encodeLun(&data[data.size() - 8], lun.number);
    }
    storeBe(data.data(), static_cast<uint32_t>(data.size() - 8));
    return data;
}

Bytes createReadCapacity10Reply(const Lun& lun)
{
    Bytes data(8);
    storeBe(&data[0], static_cast<uint32_t>(std::min<uint64_t>(lun.blocks - 1, UINT32_MAX)));
    storeBe(&data[4], lun.blockSize);
    return data;
}

Bytes createReadCapacity16Reply(const Lun& lun)
{
    Bytes data(32);
    storeBe(&data[0], lun.blocks - 1);
    storeBe(&data[8], lun.blockSize);
    return data;
}

ScsiReply executeCommand(Port& port, const Target& target, uint32_t number, const ScsiCommand& command)
{
    const std::span<const Lun> targetLuns = luns(port, target);
    const auto found = std::find_if(targetLuns.begin(), targetLuns.end(),
                                    [&](const Lun& lun) { return !lun.isNamespace && lun.number == number; });
    const Lun* lun = found == targetLuns.end() ? nullptr : &*found;

    // The second argument of createScsiReply() is the allocation length. It is at a different offset in each command.
    //
    // Targets execute REPORT LUNS and INQUIRY even if the LUN does not exist.
    if (command[0] == REPORT_LUNS)
        return createScsiReply(createLunList(targetLuns), loadBe<uint32_t>(&command[6]));
    if (command[0] == INQUIRY) {
        // The simulated LUNs have no vital product data pages.
        const bool isStandardInquiry = !command[1] && !command[2];
        return isStandardInquiry ? createScsiReply(createInquiryData(lun), loadBe<uint16_t>(&command[3]))
                                 : rejectCommand(BAD_FIELD);
    }

    if (!lun)
        return rejectCommand(UNKNOWN_LUN);
    if (command[0] == TEST_UNIT_READY)
        return {};
    if (command[0] == READ_CAPACITY_10 && lun->type == DISK)
        return createScsiReply(createReadCapacity10Reply(*lun), SIZE_MAX);  // this command has no allocation length
    if (command[0] == SERVICE_ACTION_IN && (command[1] & 0x1F) == READ_CAPACITY_16 && lun->type == DISK)
        return createScsiReply(createReadCapacity16Reply(*lun), loadBe<uint32_t>(&command[10]));
    return rejectCommand(UNKNOWN_OPERATION);
}

}  // namespace

// If the port has the setting "scsi-data", the value of this setting replaces the data of each reply. The value can be
// empty. The value "usual data" has no effect.
ScsiReply sendScsiCommand(Port& port, const Target& target, uint32_t number, const ScsiCommand& command)
{
    constexpr char USUAL_DATA[] = "usual data";
    ScsiReply reply = executeCommand(port, target, number, command);
    const std::string replacement = port.setting("scsi-data", USUAL_DATA);
    if (replacement != USUAL_DATA)
        reply.data.assign(replacement.begin(), replacement.end());
    return reply;
}

ScsiCommand createInquiryCommand(uint8_t evpd, uint8_t page, uint32_t length)
{
    ScsiCommand command{INQUIRY, evpd, page};
    storeBe(&command[3], static_cast<uint16_t>(std::min<uint32_t>(length, UINT16_MAX)));
    return command;
}

ScsiCommand createReadCapacityCommand()
{
    return {READ_CAPACITY_10};
}

ScsiCommand createReportLunsCommand(uint32_t length)
{
    ScsiCommand command{REPORT_LUNS};
    storeBe(&command[6], length);
    return command;
}

ScsiSense createUnitAttentionSense()
{
    return createSense(UNIT_ATTENTION, RESET_OCCURRED);
}

void encodeLun(void* bytes, uint32_t number)
{
    memset(bytes, 0, 8);
    storeBe(bytes, static_cast<uint16_t>(number > MAX_LUN_IN_ONE_BYTE ? FLAT_ADDRESSING | number : number));
}

uint32_t decodeLun(const void* bytes)
{
    constexpr uint16_t NUMBER_BITS = 0x3FFF;  // the two highest bits say how the number is written
    return loadBe<uint16_t>(bytes) & NUMBER_BITS;
}

}  // namespace sim
