#include "simulation/driverlibrary/config/ObjectStore.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <numeric>

#include "common/Bytes.h"
#include "simulation/adapters/Adapter.h"
#include "simulation/driverlibrary/config/ConfigVpd.h"
#include "simulation/images/Layout.h"

namespace sim {
namespace {

using Bytes = std::vector<uint8_t>;

// Objects are stored in blobs. The name of a blob is one of these prefixes, followed by the name of the object.
constexpr char CONTENT[] = "object";
constexpr char UNFINISHED[] = "unfinished";  // the pieces of the new content that were already written
constexpr char REMOVED[] = "removed";        // an empty blob, which says that an object of the factory was removed
constexpr char NEXT_DUMP[] = "next-dump/";   // a dump that waits until the dump in DUMP_OBJECT is removed

// ---- Objects from the factory

// Creates a flash object with this body, and with the firmware version of the port in its header.
Bytes createFlashObjectForPort(const Port& port, const Bytes& body)
{
    const std::string object =
        createFlashObject(port->deviceId, port->firmwareVersion, std::string(body.begin(), body.end()));
    return {object.begin(), object.end()};
}

// Makes a flash object that contains meaningless bytes instead of, for example, a program. The first byte depends on
// the name, so that most objects have different contents.
Bytes makeDummyFlashObject(const Port& port, const char* name)
{
    constexpr size_t BODY_SIZE = 2048;
    Bytes body(BODY_SIZE);
    // Many names have the same beginning and the same end, but different characters in the middle.
    const auto firstByte = static_cast<uint8_t>(name[strlen(name) / 2]);
    std::iota(body.begin(), body.end(), firstByte);
    return createFlashObjectForPort(port, body);
}

Bytes makeVpdFlashObject(const Port& port, const char* /*name*/)
{
    return createFlashObjectForPort(port, makeVpd(port));
}

// Makes an object with the settings of congestion management. Each setting has one byte.
Bytes makeDefaultCongestionSettings(const Port&, const char* /*name*/)
{
    constexpr size_t SIZE = 32, FIRST_VALUE = 5;
    // The first value is the mode: 0 disables congestion management. The other values are the defaults of the driver.
    constexpr uint8_t VALUES[] = {0, 3, 0, 0, 0, 18, 16, 10, 32, 20, 1};
    Bytes object(SIZE);
    std::copy(std::begin(VALUES), std::end(VALUES), object.begin() + FIRST_VALUE);
    return object;
}

// Makes the object DUMP_OBJECT, which is empty until the firmware writes a dump.
Bytes makeEmptyFlashObject(const Port&, const char* /*name*/)
{
    return {};
}

struct FactoryObject {
    const char* name;
    Bytes (*make)(const Port& port, const char* name);
    bool (*existsOn)(const Port& port);
};

// The condition for objects that every port has, see FactoryObject::existsOn.
bool existsOnAllPorts(const Port&)
{
    return true;
}
bool isFibreChannel(const Port& port)
{
    return port->protocol == Protocol::Fc;
}
// Returns whether the port is an Ethernet port: FCoE, NIC or iSCSI.
bool isEthernet(const Port& port)
{
    return port->protocol != Protocol::Fc;
}

// clang-format off
constexpr FactoryObject FACTORY_OBJECTS[] = {
    {FIRMWARE_OBJECT, makeDummyFlashObject, existsOnAllPorts},
    {"/prg/srb.prg", makeDummyFlashObject, existsOnAllPorts},
    {"/prg/sp_boot.prg", makeDummyFlashObject, existsOnAllPorts},
    {"/prg/sp_common.prg", makeDummyFlashObject, existsOnAllPorts},
    {"/prg/sp_fc4.prg", makeDummyFlashObject, isFibreChannel},
    {"/prg/sp_ntr.prg", makeDummyFlashObject, isEthernet},
    {"/prg/sp_diags.prg", makeDummyFlashObject, existsOnAllPorts},
    {"/prg/ulp_fc4.prg", makeDummyFlashObject, isFibreChannel},
    {"/prg/ulp_ntr.prg", makeDummyFlashObject, isEthernet},
    {"/prg/ulp_diags.prg", makeDummyFlashObject, existsOnAllPorts},
    {"/vpd/fc_pf.vpd", makeVpdFlashObject, isFibreChannel},
    {"/vpd/fcoe_pf.vpd", makeVpdFlashObject, isEthernet},
    {"/vpd/ntr_pf.vpd", makeVpdFlashObject, isEthernet},
    {"/xrom/fc.xrom", makeDummyFlashObject, isFibreChannel},
    {"/xrom/ntr.xrom", makeDummyFlashObject, isEthernet},
    {"/cfg/port.cfg", makeDefaultCongestionSettings, existsOnAllPorts},
    {DUMP_OBJECT, makeEmptyFlashObject, existsOnAllPorts},
};
// clang-format on

const FactoryObject* findFactoryObject(const Port& port, const std::string& name)
{
    for (const FactoryObject& factoryObject : FACTORY_OBJECTS) {
        if (name == factoryObject.name && factoryObject.existsOn(port))
            return &factoryObject;
    }
    return nullptr;
}

// ---- Where the contents of an object are stored

std::string addLeadingSlashIfMissing(const std::string& name)
{
    return !name.empty() && name[0] == '/' ? name : "/" + name;
}

// Returns the port that stores the object. Each port stores its own configuration and VPD. The first port of the
// adapter stores all other objects.
const Port& getPortThatStoresObject(const Port& port, const std::string& name)
{
    const bool ownedByPort = name.rfind("/vpd/", 0) == 0 || (name.size() > 4 && name.substr(name.size() - 4) == ".cfg");
    return ownedByPort ? port : firstPortOfAdapter(port);
}

bool wasFactoryObjectRemoved(const Port& port, const std::string& name)
{
    size_t unusedSize;
    return getPortThatStoresObject(port, name).readBlobSize(REMOVED + name, unusedSize);
}

// Creates the content that the factory has written to an object. Returns false if there is no such content. First check
// that no program has replaced it.
bool makeFactoryContentOfFlashObject(const Port& port, const std::string& name, Bytes& content)
{
    const FactoryObject* factoryObject = findFactoryObject(port, name);
    if (!factoryObject || wasFactoryObjectRemoved(port, name))
        return false;
    content = factoryObject->make(port, factoryObject->name);
    return true;
}

// Returns the names of all objects that exist for this port, in alphabetical order.
std::vector<std::string> listObjectNames(const Port& port)
{
    std::vector<std::string> names;
    Bytes content;
    for (const FactoryObject& factoryObject : FACTORY_OBJECTS) {
        if (makeFactoryContentOfFlashObject(port, factoryObject.name, content))
            names.push_back(factoryObject.name);
    }
    // Some objects are stored for this port, and others for the first port of the adapter.
    for (const Port* storingPort : {&port, static_cast<const Port*>(&firstPortOfAdapter(port))}) {
        for (const std::string& blob : storingPort->listBlobs(CONTENT)) {
            const std::string name = blob.substr(strlen(CONTENT));
            if (&getPortThatStoresObject(port, name) == storingPort)
                names.push_back(name);
        }
    }
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());
    return names;
}

// Returns the version in the header of FIRMWARE_OBJECT. `storingPort` is the port whose blobs store this object.
std::string readFirmwareVersion(const Port& storingPort)
{
    char version[OBJECT_VERSION_SIZE] = "";  // the last byte stays 0
    storingPort.readBlobAt(std::string(CONTENT) + FIRMWARE_OBJECT, OBJECT_VERSION_AT, version, sizeof version - 1);
    return version;
}

}  // namespace

bool findFlashObjectSize(const Port& port, const std::string& objectName, size_t& size)
{
    const std::string name = addLeadingSlashIfMissing(objectName);
    if (getPortThatStoresObject(port, name).readBlobSize(CONTENT + name, size))
        return true;
    Bytes content;
    if (!makeFactoryContentOfFlashObject(port, name, content))
        return false;
    size = content.size();
    return true;
}

size_t readFlashObjectAt(const Port& port, const std::string& objectName, size_t offset, void* to, size_t size)
{
    const std::string name = addLeadingSlashIfMissing(objectName);
    // A blob exists only if a program has written the object. Otherwise, the object has the content from the factory.
    size_t unusedSize;
    if (getPortThatStoresObject(port, name).readBlobSize(CONTENT + name, unusedSize))
        return getPortThatStoresObject(port, name).readBlobAt(CONTENT + name, offset, to, size);
    Bytes content;
    if (!makeFactoryContentOfFlashObject(port, name, content) || offset >= content.size())
        return 0;
    size = std::min(size, content.size() - offset);
    memcpy(to, &content[offset], size);
    return size;
}

bool removeObject(const Port& port, const std::string& objectName)
{
    const std::string name = addLeadingSlashIfMissing(objectName);
    size_t size;
    if (!findFlashObjectSize(port, name, size))
        return false;
    const Port& storingPort = getPortThatStoresObject(port, name);
    std::lock_guard lock(storingPort);
    storingPort.removeBlob(CONTENT + name);
    // Without this mark, the object would exist again, with the content from the factory. DUMP_OBJECT needs no mark: it
    // always exists, and its content from the factory is empty.
    if (findFactoryObject(port, name) && name != DUMP_OBJECT)
        storingPort.writeBlob(REMOVED + name, "", 0);
    // While DUMP_OBJECT contains a dump, newer dumps wait, see writeFirmwareDump(). When the dump is removed, the
    // oldest of them takes its place. The list begins with the oldest dump.
    const std::vector<std::string> waitingDumps = storingPort.listBlobs(NEXT_DUMP);
    if (name == DUMP_OBJECT && !waitingDumps.empty())
        storingPort.renameBlob(waitingDumps[0], CONTENT + name);
    return true;
}

bool writeFlashObjectPiece(const Port& port, const std::string& objectName, size_t offset, const void* from,
                           size_t size)
{
    const std::string name = addLeadingSlashIfMissing(objectName);
    const Port& storingPort = getPortThatStoresObject(port, name);
    std::lock_guard lock(storingPort);
    // The piece at offset 0 is the first piece of the object's new content. The pieces must be written in order,
    // without gaps.
    if (offset == 0)
        storingPort.removeBlob(UNFINISHED + name);
    size_t written = 0;
    storingPort.readBlobSize(UNFINISHED + name, written);
    if (offset != written)
        return false;
    storingPort.writeBlobAt(UNFINISHED + name, offset, from, size);
    return true;
}

void commitFlashObject(const Port& port, const std::string& objectName)
{
    const std::string name = addLeadingSlashIfMissing(objectName);
    const Port& storingPort = getPortThatStoresObject(port, name);
    std::lock_guard lock(storingPort);
    storingPort.renameBlob(UNFINISHED + name, CONTENT + name);
    storingPort.removeBlob(REMOVED + name);  // the object exists again if it was removed before
    if (name != FIRMWARE_OBJECT)
        return;
    SharedState& adapter = getSharedAdapterState(port);
    copyText(adapter.flashFirmware, readFirmwareVersion(storingPort));
    adapter.needsReboot = getFirmwareActivation(port).neededReset == Activation::REBOOT;
    // If the firmware needs no reset, all ports of the adapter run it at once.
    if (getFirmwareActivation(port).neededReset == Activation::NO_RESET) {
        for (Port* each : portsOfAdapter(port))
            copyText((*each)->firmwareVersion, adapter.flashFirmware);
    }
}

ImageVerdict checkFirmwareImage(const Port& port)
{
    // The image is a flash object. It consists of a header, which begins with the length of the image, a body, and the
    // checksum of the body.
    Bytes bytes;
    firstPortOfAdapter(port).readBlob(std::string(UNFINISHED) + FIRMWARE_OBJECT, bytes);
    if (bytes.size() < OBJECT_HEADER_SIZE + OBJECT_TRAILER_SIZE)
        return ImageVerdict::Damaged;
    if (loadBe<uint32_t>(&bytes[OBJECT_MAGIC_AT]) != getFlashObjectMagicAndFamily(port->deviceId).magic)
        return ImageVerdict::OtherDevice;
    const size_t trailer = bytes.size() - OBJECT_TRAILER_SIZE;
    const std::string_view body(reinterpret_cast<const char*>(&bytes[OBJECT_HEADER_SIZE]),
                                trailer - OBJECT_HEADER_SIZE);
    const bool isComplete = loadBe<uint32_t>(&bytes[0]) == bytes.size() &&
                            loadBe<uint32_t>(&bytes[trailer]) == calculateObjectChecksum(body);
    return isComplete ? ImageVerdict::Good : ImageVerdict::Damaged;
}

std::vector<ObjectEntry> listFlashDirectory(const Port& port, const std::string& objectName)
{
    std::string directory = addLeadingSlashIfMissing(objectName);
    if (directory.back() != '/')
        directory += '/';

    // Subdirectories have one entry, and not an entry for each of their objects. The size of this entry is the number
    // of the objects.
    std::map<std::string, ObjectEntry> entries;
    for (const std::string& name : listObjectNames(port)) {
        if (name.size() <= directory.size() || name.compare(0, directory.size(), directory) != 0)
            continue;
        const size_t slash = name.find('/', directory.size());
        const std::string entryName = name.substr(directory.size(), slash - directory.size());
        ObjectEntry& entry = entries.try_emplace(entryName, ObjectEntry{entryName, false, 0}).first->second;
        const bool isInSubdirectory = slash != std::string::npos;
        if (!isInSubdirectory) {
            findFlashObjectSize(port, name, entry.size);
            continue;
        }
        // An object and a directory can have the same name, for example "/prg". Then only the directory is listed.
        if (!entry.isDirectory)
            entry = {entryName, true, 0};
        ++entry.size;
    }
    std::vector<ObjectEntry> list;
    for (auto& [name, entry] : entries)
        list.push_back(std::move(entry));
    return list;
}

void writeFirmwareDump(const Port& port)
{
    // DUMP_OBJECT can contain only one dump. Newer dumps wait under names that are sorted by age, so all numbers in
    // them need the same length.
    constexpr uint32_t FIRST_NUMBER = 1'000'000'000;
    constexpr uint8_t FIRST_FILL_BYTE = 0xD5;
    constexpr uint64_t DEFAULT_DUMP_SIZE = 5000;  // in bytes
    const Port& storingPort = firstPortOfAdapter(port);
    std::lock_guard lock(storingPort);
    const uint32_t earlierDumps = storingPort.record<uint32_t>("firmware dumps")++;
    Bytes dump = makeDummyFlashObject(port, DUMP_OBJECT);
    dump.resize(port.getNumericSetting("dump-size", DEFAULT_DUMP_SIZE),
                static_cast<uint8_t>(FIRST_FILL_BYTE + earlierDumps));
    size_t currentSize = 0;
    findFlashObjectSize(port, DUMP_OBJECT, currentSize);
    const bool mustWait = currentSize != 0;
    const std::string blob =
        mustWait ? NEXT_DUMP + std::to_string(FIRST_NUMBER + earlierDumps) : std::string(CONTENT) + DUMP_OBJECT;
    storingPort.writeBlob(blob, dump.data(), dump.size());
}

std::string getFlashFirmwareVersion(const Port& port)
{
    std::lock_guard lock(firstPortOfAdapter(port));
    const SharedState& adapter = getSharedAdapterState(port);
    return adapter.flashFirmware[0] ? adapter.flashFirmware : port->firmwareVersion;
}

Activation getFirmwareActivation(const Port& port)
{
    // `hasOtherChanges` says whether changes other than new firmware wait for a reset. The management library calls
    // this flag "csf" in its traces.
    return {.neededReset = static_cast<uint8_t>(port.getNumericSetting("activation", Activation::RESET)),
            .hasOtherChanges = static_cast<uint8_t>(port.getNumericSetting("activation-csf"))};
}

}  // namespace sim
