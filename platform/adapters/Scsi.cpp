#include "platform/adapters/Scsi.h"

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

constexpr uint8_t NO_DEVICE = 0x7F;  // device type of a LUN that is not there
constexpr uint8_t DISK = 0;

constexpr uint8_t ILLEGAL_REQUEST = 5;
enum Reason : uint8_t { UNKNOWN_OPERATION = 0x20, BAD_FIELD = 0x24, UNKNOWN_LUN = 0x25 };

constexpr uint16_t FLAT_LUN = 0x4000;
constexpr uint32_t LARGEST_BYTE_LUN = 255;

ScsiAnswer refuse(Reason reason)
{
    constexpr size_t SIZE = 18;
    Bytes sense(SIZE);
    sense[0] = 0x70;
    sense[2] = ILLEGAL_REQUEST;
    sense[7] = SIZE - 8;
    sense[12] = reason;
    return {ScsiStatus::CheckCondition, {}, sense};
}

ScsiAnswer good(Bytes data, size_t allocated)
{
    if (data.size() > allocated)
        data.resize(allocated);
    return {ScsiStatus::Good, std::move(data), {}};
}

void pad(Bytes& data, size_t width, const char* text)
{
    const size_t length = std::min(strlen(text), width);
    data.insert(data.end(), text, text + length);
    data.insert(data.end(), width - length, ' ');
}

Bytes standardInquiry(const Lun* lun)
{
    Bytes data = {lun ? lun->type : NO_DEVICE, 0, 5, 0x02, 0, 0, 0, 0x02};
    pad(data, 8, lun ? lun->vendor : "");
    pad(data, 16, lun ? lun->product : "");
    pad(data, 4, "0001");
    data[4] = static_cast<uint8_t>(data.size() - 5);
    return data;
}

// Page 83 names the LUN by its target's name and its number.
bool inquiryPage(const Target& target, const Lun& lun, uint8_t page, Bytes& data)
{
    data = {lun.type, page, 0, 0};
    switch (page) {
        case 0x00:
            data.insert(data.end(), {0x00, 0x80, 0x83});
            break;
        case 0x80: {
            char serial[17];
            snprintf(serial, sizeof serial, "%08X%04X", loadBe<uint32_t>(target.wwpn + 4), lun.number);
            pad(data, 12, serial);
            break;
        }
        case 0x83: {
            constexpr uint8_t BINARY = 1, EXTENDED_NAME = 3;
            data.insert(data.end(), {BINARY, EXTENDED_NAME, 0, 16});
            data.insert(data.end(), target.wwnn, target.wwnn + 8);
            data.resize(data.size() + 8);
            data[8] = 0x60 | (data[8] & 0x0F);
            storeBe(&data[data.size() - 4], lun.number);
            break;
        }
        default:
            return false;
    }
    data[3] = static_cast<uint8_t>(data.size() - 4);
    return true;
}

Bytes lunList(std::span<const Lun> luns)
{
    Bytes data(8);
    for (const Lun& lun : luns) {
        if (lun.isNamespace)
            continue;
        data.resize(data.size() + 8);
        storeBe(&data[data.size() - 8], codedLun(lun.number));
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

const Lun* findLun(std::span<const Lun> luns, const uint8_t fcpLun[8])
{
    const auto found = std::find_if(luns.begin(), luns.end(), [&](const Lun& lun) {
        return !lun.isNamespace && codedLun(lun.number) == loadBe<uint16_t>(fcpLun);
    });
    return found == luns.end() ? nullptr : &*found;
}

}  // namespace

uint16_t codedLun(uint32_t number)
{
    return static_cast<uint16_t>(number > LARGEST_BYTE_LUN ? FLAT_LUN | number : number);
}

ScsiAnswer scsiCommand(Port& port, const Target& target, const uint8_t fcpLun[8], std::span<const uint8_t> command)
{
    uint8_t cdb[16] = {};
    std::copy_n(command.begin(), std::min(command.size(), sizeof cdb), cdb);
    const std::span<const Lun> all = luns(port, target);
    const Lun* lun = findLun(all, fcpLun);

    if (cdb[0] == REPORT_LUNS)
        return good(lunList(all), loadBe<uint32_t>(&cdb[6]));
    if (cdb[0] == INQUIRY) {
        const bool paged = cdb[1] & 1;
        const size_t allocated = loadBe<uint16_t>(&cdb[3]);
        Bytes data;
        if (!paged)
            return cdb[2] ? refuse(BAD_FIELD) : good(standardInquiry(lun), allocated);
        if (!lun || !inquiryPage(target, *lun, cdb[2], data))
            return refuse(lun ? BAD_FIELD : UNKNOWN_LUN);
        return good(std::move(data), allocated);
    }
    if (!lun)
        return refuse(UNKNOWN_LUN);
    if (cdb[0] == TEST_UNIT_READY)
        return {};
    if (cdb[0] == READ_CAPACITY_10 && lun->type == DISK)
        return good(shortCapacity(*lun), SIZE_MAX);
    if (cdb[0] == SERVICE_ACTION_IN && (cdb[1] & 0x1F) == READ_CAPACITY_16 && lun->type == DISK)
        return good(longCapacity(*lun), loadBe<uint32_t>(&cdb[10]));
    return refuse(UNKNOWN_OPERATION);
}

}  // namespace sim
