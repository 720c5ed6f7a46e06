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
constexpr uint8_t READ_CAPACITY_16 = 0x10;  // service action

constexpr uint8_t DISK = 0;
constexpr uint8_t NO_DEVICE = 0x7F;  // device type of a LUN that is not there

constexpr uint8_t ILLEGAL_REQUEST = 0x5;
constexpr uint8_t UNIT_ATTENTION = 0x6;
enum Reason : uint8_t { UNKNOWN_OPERATION = 0x20, BAD_FIELD = 0x24, UNKNOWN_LUN = 0x25, RESET_OCCURRED = 0x29 };

constexpr uint32_t LARGEST_BYTE_LUN = 255;
constexpr uint16_t FLAT_LUN = 0x4000;

ScsiSense makeSense(uint8_t key, Reason reason)
{
    return {0x70, 0, key, 0, 0, 0, 0, 10, 0, 0, 0, 0, reason};
}

ScsiAnswer refuse(Reason reason)
{
    return {ScsiStatus::CheckCondition, {}, makeSense(ILLEGAL_REQUEST, reason)};
}

ScsiAnswer good(Bytes data, size_t allowed)
{
    data.resize(std::min(data.size(), allowed));
    return {ScsiStatus::Good, std::move(data), {}};
}

Bytes inquiryData(const Lun* lun)
{
    Bytes data(36);
    ByteWriter out(data.data(), data.size());
    out.u8(lun ? lun->type : NO_DEVICE);
    out.u8(0);
    out.u8(6);  // SPC-4
    out.u8(2);  // format of this data
    out.u8(static_cast<uint8_t>(data.size() - 5));
    out.zeros(3);
    const auto padded = [&](std::string text, size_t width) {
        text.resize(width, ' ');
        out.bytes(text.data(), width);
    };
    padded(lun ? lun->vendor : "", 8);
    padded(lun ? lun->product : "", 16);
    padded("1.0", 4);
    return data;
}

Bytes lunList(std::span<const Lun> luns)
{
    Bytes data(8);
    for (const Lun& lun : luns) {
        if (lun.isNamespace)
            continue;
        data.resize(data.size() + 8);
        storeLun(&data[data.size() - 8], lun.number);
    }
    storeBe(data.data(), static_cast<uint32_t>(data.size() - 8));
    return data;
}

Bytes shortCapacity(const Lun& lun)
{
    Bytes data(8);
    storeBe(&data[0], static_cast<uint32_t>(std::min<uint64_t>(lun.blocks - 1, UINT32_MAX)));
    storeBe(&data[4], lun.blockSize);
    return data;
}

Bytes longCapacity(const Lun& lun)
{
    Bytes data(32);
    storeBe(&data[0], lun.blocks - 1);
    storeBe(&data[8], lun.blockSize);
    return data;
}

ScsiAnswer carryOut(Port& port, const Target& target, uint32_t number, const ScsiCommand& command)
{
    const std::span<const Lun> all = luns(port, target);
    const auto found =
        std::find_if(all.begin(), all.end(), [&](const Lun& lun) { return !lun.isNamespace && lun.number == number; });
    const Lun* lun = found == all.end() ? nullptr : &*found;

    // Answered whatever the LUN.
    if (command[0] == REPORT_LUNS)
        return good(lunList(all), loadBe<uint32_t>(&command[6]));
    if (command[0] == INQUIRY) {
        const bool plain = !command[1] && !command[2];  // there is no vital product data
        return plain ? good(inquiryData(lun), loadBe<uint16_t>(&command[3])) : refuse(BAD_FIELD);
    }

    if (!lun)
        return refuse(UNKNOWN_LUN);
    if (command[0] == TEST_UNIT_READY)
        return {};
    if (command[0] == READ_CAPACITY_10 && lun->type == DISK)
        return good(shortCapacity(*lun), SIZE_MAX);
    if (command[0] == SERVICE_ACTION_IN && (command[1] & 0x1F) == READ_CAPACITY_16 && lun->type == DISK)
        return good(longCapacity(*lun), loadBe<uint32_t>(&command[10]));
    return refuse(UNKNOWN_OPERATION);
}

}  // namespace

// The setting "scsi-data" is what arrives in place of any answer's data.
ScsiAnswer sendScsi(Port& port, const Target& target, uint32_t number, const ScsiCommand& command)
{
    ScsiAnswer answer = carryOut(port, target, number, command);
    const std::string data = port.setting("scsi-data", "its own");
    if (data != "its own")
        answer.data.assign(data.begin(), data.end());
    return answer;
}

ScsiCommand inquiryCommand(uint8_t evpd, uint8_t page, uint32_t length)
{
    ScsiCommand command{INQUIRY, evpd, page};
    storeBe(&command[3], static_cast<uint16_t>(std::min<uint32_t>(length, UINT16_MAX)));
    return command;
}

ScsiCommand readCapacityCommand()
{
    return {READ_CAPACITY_10};
}

ScsiCommand reportLunsCommand(uint32_t length)
{
    ScsiCommand command{REPORT_LUNS};
    storeBe(&command[6], length);
    return command;
}

ScsiSense senseAfterReset()
{
    return makeSense(UNIT_ATTENTION, RESET_OCCURRED);
}

void storeLun(void* bytes, uint32_t number)
{
    memset(bytes, 0, 8);
    storeBe(bytes, static_cast<uint16_t>(number > LARGEST_BYTE_LUN ? FLAT_LUN | number : number));
}

uint32_t loadLun(const void* bytes)
{
    return loadBe<uint16_t>(bytes) & (FLAT_LUN - 1);
}

}  // namespace sim
