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

// Names of blobs: contents, contents that are being written, marks of removed objects.
constexpr char CONTENT[] = "object";
constexpr char UNFINISHED[] = "unfinished";
constexpr char REMOVED[] = "removed";
constexpr char NEXT_DUMP[] = "next-dump/";  // those that wait behind the one in DUMP_OBJECT

// ---- objects that are there from the start

Bytes framed(const Port& port, const Bytes& body)
{
    const std::string object =
        frameObject(port->deviceId, port->firmwareVersion, std::string(body.begin(), body.end()));
    return {object.begin(), object.end()};
}

Bytes program(const Port& port, const char* name)
{
    Bytes body(2048);
    std::iota(body.begin(), body.end(), static_cast<uint8_t>(name[strlen(name) / 2]));
    return framed(port, body);
}

Bytes vitalData(const Port& port, const char*)
{
    return framed(port, vpdOf(port));
}

// Congestion management: off, with the driver's usual limits.
Bytes portConfiguration(const Port&, const char*)
{
    Bytes object(32, 0);
    constexpr uint8_t VALUES[] = {0, 3, 0, 0, 0, 18, 16, 10, 32, 20, 1};
    std::copy(std::begin(VALUES), std::end(VALUES), object.begin() + 5);
    return object;
}

Bytes noDump(const Port&, const char*)
{
    return {};
}

struct Original {
    const char* name;
    Bytes (*make)(const Port& port, const char* name);
    bool (*there)(const Port& port);
};

bool everywhere(const Port&)
{
    return true;
}
bool onFibreChannel(const Port& port)
{
    return port->protocol == Protocol::Fc;
}
bool onEthernet(const Port& port)
{
    return port->protocol != Protocol::Fc;
}

constexpr Original ORIGINALS[] = {
    {FIRMWARE_OBJECT, program, everywhere},
    {"/prg/srb.prg", program, everywhere},
    {"/prg/sp_boot.prg", program, everywhere},
    {"/prg/sp_common.prg", program, everywhere},
    {"/prg/sp_fc4.prg", program, onFibreChannel},
    {"/prg/sp_ntr.prg", program, onEthernet},
    {"/prg/sp_diags.prg", program, everywhere},
    {"/prg/ulp_fc4.prg", program, onFibreChannel},
    {"/prg/ulp_ntr.prg", program, onEthernet},
    {"/prg/ulp_diags.prg", program, everywhere},
    {"/vpd/fc_pf.vpd", vitalData, onFibreChannel},
    {"/vpd/fcoe_pf.vpd", vitalData, onEthernet},
    {"/vpd/ntr_pf.vpd", vitalData, onEthernet},
    {"/xrom/fc.xrom", program, onFibreChannel},
    {"/xrom/ntr.xrom", program, onEthernet},
    {"/cfg/port.cfg", portConfiguration, everywhere},
    {DUMP_OBJECT, noDump, everywhere},
};

const Original* originalOf(const Port& port, const std::string& name)
{
    for (const Original& original : ORIGINALS) {
        if (name == original.name && original.there(port))
            return &original;
    }
    return nullptr;
}

// ---- where contents lie

std::string absolute(const std::string& name)
{
    return !name.empty() && name[0] == '/' ? name : "/" + name;
}

const Port& homeOf(const Port& port, const std::string& name)
{
    const bool ownedByPort = name.rfind("/vpd/", 0) == 0 || (name.size() > 4 && name.substr(name.size() - 4) == ".cfg");
    return ownedByPort ? port : firstPortOfAdapter(port);
}

// An object that was there from the start and is neither replaced nor removed.
bool untouched(const Port& port, const std::string& name, Bytes& content)
{
    const Original* original = originalOf(port, name);
    size_t size;
    if (!original || homeOf(port, name).readBlobSize(REMOVED + name, size))
        return false;
    content = original->make(port, original->name);
    return true;
}

std::string versionOf(const Port& home)
{
    char version[OBJECT_VERSION_SIZE] = "";
    home.readBlobAt(std::string(CONTENT) + FIRMWARE_OBJECT, OBJECT_VERSION_AT, version, sizeof version - 1);
    return version;
}

}  // namespace

bool objectSize(const Port& port, const std::string& given, size_t& size)
{
    const std::string name = absolute(given);
    if (homeOf(port, name).readBlobSize(CONTENT + name, size))
        return true;
    Bytes content;
    if (!untouched(port, name, content))
        return false;
    size = content.size();
    return true;
}

size_t readObjectAt(const Port& port, const std::string& given, size_t offset, void* to, size_t size)
{
    const std::string name = absolute(given);
    size_t whole;
    if (homeOf(port, name).readBlobSize(CONTENT + name, whole))
        return homeOf(port, name).readBlobAt(CONTENT + name, offset, to, size);
    Bytes content;
    if (!untouched(port, name, content) || offset >= content.size())
        return 0;
    size = std::min(size, content.size() - offset);
    memcpy(to, &content[offset], size);
    return size;
}

bool removeObject(const Port& port, const std::string& given)
{
    const std::string name = absolute(given);
    size_t size;
    if (!objectSize(port, name, size))
        return false;
    const Port& home = homeOf(port, name);
    std::lock_guard lock(home);
    home.removeBlob(CONTENT + name);
    if (originalOf(port, name) && name != DUMP_OBJECT)
        home.writeBlob(REMOVED + name, "", 0);
    if (const std::vector<std::string> next = home.listBlobs(NEXT_DUMP); name == DUMP_OBJECT && !next.empty())
        home.renameBlob(next[0], CONTENT + name);
    return true;
}

bool writeObjectPiece(const Port& port, const std::string& given, size_t offset, const void* from, size_t size)
{
    const std::string name = absolute(given);
    const Port& home = homeOf(port, name);
    std::lock_guard lock(home);
    if (offset == 0)
        home.removeBlob(UNFINISHED + name);
    size_t written = 0;
    home.readBlobSize(UNFINISHED + name, written);
    if (offset != written)
        return false;
    home.writeBlobAt(UNFINISHED + name, offset, from, size);
    return true;
}

void finishObject(const Port& port, const std::string& given)
{
    const std::string name = absolute(given);
    const Port& home = homeOf(port, name);
    std::lock_guard lock(home);
    home.renameBlob(UNFINISHED + name, CONTENT + name);
    home.removeBlob(REMOVED + name);
    if (name != FIRMWARE_OBJECT)
        return;
    enum { AT_ONCE = 0, AFTER_REBOOT = 1 };
    SharedState& adapter = sharedStateOf(port);
    copyText(adapter.flashFirmware, versionOf(home));
    adapter.needsReboot = activationOf(port).change == AFTER_REBOOT;
    if (activationOf(port).change == AT_ONCE) {
        for (Port* each : portsOfAdapter(port))
            copyText((*each)->firmwareVersion, adapter.flashFirmware);
    }
}

ImageVerdict checkFirmwareImage(const Port& port)
{
    Bytes bytes;
    firstPortOfAdapter(port).readBlob(std::string(UNFINISHED) + FIRMWARE_OBJECT, bytes);
    if (bytes.size() < OBJECT_HEADER_SIZE + OBJECT_TRAILER_SIZE)
        return ImageVerdict::Damaged;
    if (loadBe<uint32_t>(&bytes[OBJECT_MAGIC_AT]) != objectMarkOf(port->deviceId).magic)
        return ImageVerdict::OtherDevice;
    const size_t trailer = bytes.size() - OBJECT_TRAILER_SIZE;
    const std::string_view body(reinterpret_cast<const char*>(&bytes[OBJECT_HEADER_SIZE]),
                                trailer - OBJECT_HEADER_SIZE);
    const bool whole =
        loadBe<uint32_t>(&bytes[0]) == bytes.size() && loadBe<uint32_t>(&bytes[trailer]) == objectChecksumOf(body);
    return whole ? ImageVerdict::Good : ImageVerdict::Damaged;
}

std::vector<ObjectEntry> listObjects(const Port& port, const std::string& given)
{
    std::string directory = absolute(given);
    if (directory.back() != '/')
        directory += '/';

    std::vector<std::string> names;
    Bytes content;
    for (const Original& original : ORIGINALS) {
        if (untouched(port, original.name, content))
            names.push_back(original.name);
    }
    for (const Port* home : {&port, static_cast<const Port*>(&firstPortOfAdapter(port))}) {
        for (const std::string& blob : home->listBlobs(CONTENT)) {
            const std::string name = blob.substr(strlen(CONTENT));
            if (&homeOf(port, name) == home)
                names.push_back(name);
        }
    }
    std::sort(names.begin(), names.end());
    names.erase(std::unique(names.begin(), names.end()), names.end());

    // What lies deeper counts for the directory between.
    std::map<std::string, ObjectEntry> entries;
    for (const std::string& name : names) {
        if (name.size() <= directory.size() || name.compare(0, directory.size(), directory) != 0)
            continue;
        const size_t slash = name.find('/', directory.size());
        const std::string entryName = name.substr(directory.size(), slash - directory.size());
        ObjectEntry& entry = entries.try_emplace(entryName, ObjectEntry{entryName, false, 0}).first->second;
        if (slash == std::string::npos) {
            objectSize(port, name, entry.size);
        } else {
            entry.size = entry.isDirectory ? entry.size + 1 : 1;
            entry.isDirectory = true;
        }
    }
    std::vector<ObjectEntry> list;
    for (auto& [name, entry] : entries)
        list.push_back(std::move(entry));
    return list;
}

void writeFirmwareDump(const Port& port)
{
    constexpr uint32_t SORTABLE = 1'000'000'000;  // numbers of equal length
    const Port& home = firstPortOfAdapter(port);
    std::lock_guard lock(home);
    const uint32_t earlier = home.record<uint32_t>("firmware dumps")++;
    Bytes dump = program(port, DUMP_OBJECT);
    dump.resize(port.settingNumber("dump-size", 5000), static_cast<uint8_t>(0xD5 + earlier));
    size_t waiting = 0;
    objectSize(port, DUMP_OBJECT, waiting);
    home.writeBlob(waiting ? NEXT_DUMP + std::to_string(SORTABLE + earlier) : std::string(CONTENT) + DUMP_OBJECT,
                   dump.data(), dump.size());
}

std::string flashFirmwareVersionOf(const Port& port)
{
    std::lock_guard lock(firstPortOfAdapter(port));
    const SharedState& adapter = sharedStateOf(port);
    return adapter.flashFirmware[0] ? adapter.flashFirmware : port->firmwareVersion;
}

Activation activationOf(const Port& port)
{
    return {static_cast<uint8_t>(port.settingNumber("activation", 3)),
            static_cast<uint8_t>(port.settingNumber("activation-csf"))};
}

}  // namespace sim
