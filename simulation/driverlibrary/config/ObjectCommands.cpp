// Configuration commands for flash objects. The data travel in the data area of the mailbox, in rounds of at most what
// the request's buffer descriptors say.
#include "simulation/driverlibrary/config/ConfigAnswer.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/driverlibrary/config/ObjectStore.h"

namespace sim {
namespace {

// Of the payload.
constexpr size_t NAME_WIDTH = 104;
constexpr size_t DESCRIPTORS = 112;  // their count, then 12 bytes each, of which 24 bits are the buffer's length
constexpr size_t DESCRIPTOR_SIZE = 12;
constexpr uint32_t LENGTH_MASK = 0xFFFFFF;

constexpr size_t ENTRY_SIZE = 160;

struct ObjectRequest {
    uint32_t first = 0;   // lengths and flags by command
    uint32_t second = 0;  // offset
    std::string name;
    size_t room = 0;  // of the buffers, within what the caller handed over
    bool valid = false;
};

ObjectRequest objectRequest(const ConfigCommand& command, bool withData)
{
    ObjectRequest request;
    ByteReader in = requestReader(command, withData ? DESCRIPTORS + sizeof(uint32_t) : DESCRIPTORS);
    request.first = in.u32le();
    request.second = in.u32le();
    request.name = in.text(NAME_WIDTH);
    if (withData) {
        const uint32_t count = in.u32le();
        if (command.claimedRequestLength != DESCRIPTORS + sizeof count + size_t{count} * DESCRIPTOR_SIZE)
            return request;
        for (uint32_t i = 0; i < count && in.ok(); ++i) {
            request.room += in.u32le() & LENGTH_MASK;
            in.skip(DESCRIPTOR_SIZE - sizeof(uint32_t));
        }
        request.room = std::min(request.room, command.extraSize);
    }
    request.valid = in.ok() && !request.name.empty();
    return request;
}

// How much the adapter moves in one round, whatever the buffers hold: "object-round = N".
size_t largestRound(const Port& port)
{
    return port.settingNumber("object-round", LENGTH_MASK);
}

template <ConfigFunction Command>
uint8_t withObjects(Port& port, ConfigCommand& command)
{
    return abilitiesOf(port).objects ? Command(port, command) : refuseUnsupported(command);
}

uint8_t list(Port& port, ConfigCommand& command)
{
    const ObjectRequest request = objectRequest(command, true);
    if (!request.valid)
        return CONFIG_BAD_FIELD;
    const std::vector<ObjectEntry> entries = listObjects(port, request.name);
    if (entries.empty())
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);

    const size_t wanted = request.first & 0xFFFF, begin = request.first >> 16;
    std::vector<uint8_t> content(4);
    if (wanted == 0) {
        storeLe(content.data(), static_cast<uint32_t>(entries.size()));
        return fillAnswer(command, content);
    }
    const size_t count =
        begin >= entries.size()
            ? 0
            : std::min({wanted, entries.size() - begin, request.room / ENTRY_SIZE, largestRound(port)});
    for (size_t i = 0; i < count; ++i) {
        constexpr size_t NAME_AT = 8, REVISION_AT = 32;
        const ObjectEntry& entry = entries[begin + i];
        uint8_t* out = command.extra + i * ENTRY_SIZE;
        memset(out, 0, ENTRY_SIZE);
        out[3] = entry.isDirectory ? 1 << 5 : 0;
        storeLe(out + 4, static_cast<uint32_t>(entry.size));
        memcpy(out + NAME_AT, entry.name.c_str(), std::min(entry.name.size(), REVISION_AT - NAME_AT - 1));
        memcpy(out + REVISION_AT, port->firmwareVersion, strnlen(port->firmwareVersion, 31));
    }
    storeLe(content.data(), static_cast<uint16_t>(count));
    return fillAnswer(command, content);
}
const ConfigHandler onList(CONFIG_COMMON, 0xAD, withObjects<list>);

// Without buffers it tells the object's size.
uint8_t read(Port& port, ConfigCommand& command)
{
    constexpr uint32_t END = 0x80000000;
    const ObjectRequest request = objectRequest(command, true);
    if (!request.valid)
        return CONFIG_BAD_FIELD;
    size_t size;
    if (!objectSize(port, request.name, size))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);

    const size_t length = std::min<size_t>({request.first & LENGTH_MASK, request.room, largestRound(port)});
    size_t got = size;
    bool end = false;
    if (request.first & LENGTH_MASK) {
        got = readObjectAt(port, request.name, request.second, command.extra, length);
        end = request.second + got >= size;
    }
    std::vector<uint8_t> content(8);
    storeLe(&content[0], static_cast<uint32_t>(got));
    storeLe(&content[4], end ? END : 0);
    return fillAnswer(command, content);
}
const ConfigHandler onRead(CONFIG_COMMON, 0xAB, withObjects<read>);

// The object changes with the last piece, unless that one says that nothing is to be committed.
uint8_t write(Port& port, ConfigCommand& command)
{
    constexpr uint32_t LAST = 0x80000000, NO_COMMIT = 0x40000000;
    const ObjectRequest request = objectRequest(command, true);
    const size_t offered = request.first & LENGTH_MASK;
    const size_t length = std::min(offered, largestRound(port));
    if (!request.valid || offered > request.room ||
        !writeObjectPiece(port, request.name, request.second, command.extra, length))
        return CONFIG_BAD_FIELD;

    std::vector<uint8_t> content(8);
    storeLe(&content[0], static_cast<uint32_t>(length));
    if ((request.first & (LAST | NO_COMMIT)) == LAST && length == offered) {
        const ImageVerdict verdict = request.name == FIRMWARE_OBJECT ? checkFirmwareImage(port) : ImageVerdict::Good;
        if (verdict != ImageVerdict::Good)
            return refuse(command, CONFIG_FAILED,
                          verdict == ImageVerdict::Damaged ? ADDITIONAL_BAD_SIGNATURE : ADDITIONAL_OTHER_DEVICE);
        finishObject(port, request.name);
        content[4] = static_cast<uint8_t>(port.settingNumber("object-activation"));
        if (request.name == FIRMWARE_OBJECT) {
            content[4] = activationOf(port).change;
            content[5] = activationOf(port).csf;
        }
    }
    return fillAnswer(command, content);
}
const ConfigHandler onWrite(CONFIG_COMMON, 0xAC, withObjects<write>);

uint8_t remove(Port& port, ConfigCommand& command)
{
    const ObjectRequest request = objectRequest(command, false);
    if (!request.valid)
        return CONFIG_BAD_FIELD;
    if (!removeObject(port, request.name))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);
    return CONFIG_DONE;
}
const ConfigHandler onRemove(CONFIG_COMMON, 0xAE, withObjects<remove>);

}  // namespace
}  // namespace sim
