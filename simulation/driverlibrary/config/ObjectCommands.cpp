// Simulates the configuration commands that list, read, write and remove flash objects (see ObjectStore.h). The data of
// an object are in the data area of the mailbox. The buffer descriptors of the request say how many bytes one command
// transfers.
#include "simulation/driverlibrary/config/ConfigAnswer.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/driverlibrary/config/ObjectStore.h"

namespace sim {
namespace {

// Layout of a request's payload: two words, the name of the object, the number of buffer descriptors, and the
// descriptors.
constexpr size_t NAME_WIDTH = 104;
constexpr size_t DESCRIPTORS = 112;         // byte offset of the number of descriptors
constexpr size_t DESCRIPTOR_SIZE = 12;      // each begins with the length of a buffer
constexpr uint32_t LENGTH_MASK = 0xFFFFFF;  // lengths have 24 bits

constexpr size_t ENTRY_SIZE = 160;  // of an entry in the list of objects

struct ObjectRequest {
    uint32_t first = 0;   // length and flags; their meaning depends on the command
    uint32_t second = 0;  // offset in the object
    std::string name;
    size_t bufferSize = 0;  // size of all buffers, but not more than the caller's data area
    bool isValid = false;
};

// Parses a request. withData says that the request has buffer descriptors.
ObjectRequest parseRequest(const ConfigCommand& command, bool withData)
{
    ObjectRequest request;
    ByteReader in = makeRequestReader(command, withData ? DESCRIPTORS + sizeof(uint32_t) : DESCRIPTORS);
    request.first = in.u32le();
    request.second = in.u32le();
    request.name = in.text(NAME_WIDTH);
    if (withData) {
        const uint32_t count = in.u32le();
        if (command.claimedRequestLength != DESCRIPTORS + sizeof count + size_t{count} * DESCRIPTOR_SIZE)
            return request;
        for (uint32_t i = 0; i < count && in.ok(); ++i) {
            request.bufferSize += in.u32le() & LENGTH_MASK;
            in.skip(DESCRIPTOR_SIZE - sizeof(uint32_t));
        }
        request.bufferSize = std::min(request.bufferSize, command.extraSize);
    }
    request.isValid = in.ok() && !request.name.empty();
    return request;
}

// Returns how many bytes or list entries the adapter transfers with one command at most, even if the buffers are
// larger. The scenario sets this limit with "object-round = N".
size_t maxTransferSize(const Port& port)
{
    return port.settingNumber("object-round", LENGTH_MASK);
}

// Runs the handler only if the adapter supports flash objects.
template <ConfigFunction Command>
uint8_t runWithObjects(Port& port, ConfigCommand& command)
{
    return abilitiesOf(port).objects ? Command(port, command) : refuseUnsupported(command);
}

uint8_t listDirectory(Port& port, ConfigCommand& command)
{
    const ObjectRequest request = parseRequest(command, true);
    if (!request.isValid)
        return CONFIG_BAD_FIELD;
    const std::vector<ObjectEntry> entries = listObjects(port, request.name);
    if (entries.empty())
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);

    const size_t requestedCount = request.first & 0xFFFF, begin = request.first >> 16;
    std::vector<uint8_t> content(4);
    if (requestedCount == 0) {  // The caller wants to know only the number of entries.
        storeLe(content.data(), static_cast<uint32_t>(entries.size()));
        return fillAnswer(command, content);
    }
    const size_t count = begin >= entries.size() ? 0
                                                 : std::min({requestedCount, entries.size() - begin,
                                                             request.bufferSize / ENTRY_SIZE, maxTransferSize(port)});
    for (size_t i = 0; i < count; ++i) {
        // An entry: the kind in byte 3, the size in bytes 4 to 7, then the name and the revision.
        constexpr size_t NAME_AT = 8, REVISION_AT = 32;
        constexpr uint8_t DIRECTORY = 1 << 5;
        const ObjectEntry& entry = entries[begin + i];
        uint8_t* out = command.extra + i * ENTRY_SIZE;
        memset(out, 0, ENTRY_SIZE);
        out[3] = entry.isDirectory ? DIRECTORY : 0;
        storeLe(out + 4, static_cast<uint32_t>(entry.size));
        memcpy(out + NAME_AT, entry.name.c_str(), std::min(entry.name.size(), REVISION_AT - NAME_AT - 1));
        memcpy(out + REVISION_AT, port->firmwareVersion, strnlen(port->firmwareVersion, 31));
    }
    storeLe(content.data(), static_cast<uint16_t>(count));
    return fillAnswer(command, content);
}
const ConfigHandler onList(CONFIG_COMMON, 0xAD, runWithObjects<listDirectory>);

// Reads a part of an object. If the requested length is 0, the command reports the size of the object instead.
uint8_t readObject(Port& port, ConfigCommand& command)
{
    constexpr uint32_t END = 0x80000000;
    const ObjectRequest request = parseRequest(command, true);
    if (!request.isValid)
        return CONFIG_BAD_FIELD;
    size_t size;
    if (!findObjectSize(port, request.name, size))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);

    const size_t length = std::min<size_t>({request.first & LENGTH_MASK, request.bufferSize, maxTransferSize(port)});
    size_t reportedLength = size;
    bool isAtEnd = false;
    if (request.first & LENGTH_MASK) {
        reportedLength = readObjectAt(port, request.name, request.second, command.extra, length);
        isAtEnd = request.second + reportedLength >= size;
    }
    std::vector<uint8_t> content(8);
    storeLe(&content[0], static_cast<uint32_t>(reportedLength));
    storeLe(&content[4], isAtEnd ? END : 0);
    return fillAnswer(command, content);
}
const ConfigHandler onRead(CONFIG_COMMON, 0xAB, runWithObjects<readObject>);

// Writes a piece of an object. The object keeps its old contents until the last piece has arrived. If the last piece
// has the flag NO_COMMIT, the object does not change.
uint8_t writeObject(Port& port, ConfigCommand& command)
{
    constexpr uint32_t LAST = 0x80000000, NO_COMMIT = 0x40000000;
    const ObjectRequest request = parseRequest(command, true);
    const size_t requestedLength = request.first & LENGTH_MASK;
    const size_t length = std::min(requestedLength, maxTransferSize(port));
    if (!request.isValid || requestedLength > request.bufferSize ||
        !writeObjectPiece(port, request.name, request.second, command.extra, length))
        return CONFIG_BAD_FIELD;

    std::vector<uint8_t> content(8);
    storeLe(&content[0], static_cast<uint32_t>(length));
    if ((request.first & (LAST | NO_COMMIT)) == LAST && length == requestedLength) {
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
const ConfigHandler onWrite(CONFIG_COMMON, 0xAC, runWithObjects<writeObject>);

uint8_t handleRemove(Port& port, ConfigCommand& command)
{
    const ObjectRequest request = parseRequest(command, false);
    if (!request.isValid)
        return CONFIG_BAD_FIELD;
    if (!removeObject(port, request.name))
        return refuse(command, CONFIG_FAILED, ADDITIONAL_NO_OBJECT);
    return CONFIG_DONE;
}
const ConfigHandler onRemove(CONFIG_COMMON, 0xAE, runWithObjects<handleRemove>);

}  // namespace
}  // namespace sim
