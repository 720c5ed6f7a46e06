#include "platform/kdl/config/ObjectStore.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <numeric>

#include "common/Bytes.h"
#include "platform/adapters/Adapter.h"
#include "platform/kdl/config/ConfigVpd.h"

namespace sim {
namespace {

using Bytes = std::vector<uint8_t>;

// Names of blobs: contents, contents that are being written, marks of removed objects.
constexpr char CONTENT[] = "object";
constexpr char UNFINISHED[] = "unfinished";
constexpr char REMOVED[] = "removed";

// Every object begins with a header of this size (numbers most significant byte first) and ends with a checksum.
constexpr size_t HEADER_SIZE = 140;
constexpr size_t MAGIC_OFFSET = 4;
constexpr size_t FAMILY_OFFSET = 8;
constexpr size_t TRAILER_SIZE = 4;
constexpr size_t VERSION_SIZE = 32;

struct ImageMark {
    uint16_t deviceId;
    uint32_t magic;
    uint16_t family;
};
constexpr ImageMark IMAGE_MARKS[] = {
    {0xE200, 0xFEAA0001, 0xF7A2}, {0xE208, 0xFEAA0001, 0xF7A2}, {0xE260, 0xFEAA0001, 0xF7A2},
    {0xE268, 0xFEAA0001, 0xF7A2}, {0xE300, 0xFEAA0003, 0xF70C}, {0xF400, 0xFEAA0005, 0xF7A4},
    {0xF500, 0xFEAA0020, 0xF7A5},
};

// ---- objects that are there from the start

Bytes framed(const Port& port, const Bytes& body)
{
    Bytes object(HEADER_SIZE + body.size() + TRAILER_SIZE, 0);
    storeBe(&object[0], static_cast<uint32_t>(object.size()));
    for (const ImageMark& mark : IMAGE_MARKS) {
        if (mark.deviceId == port->deviceId) {
            storeBe(&object[MAGIC_OFFSET], mark.magic);
            storeBe(&object[FAMILY_OFFSET], static_cast<uint32_t>(mark.family) << 16);
        }
    }
    memcpy(&object[IMAGE_VERSION_OFFSET], port->firmwareVersion, VERSION_SIZE - 1);
    std::copy(body.begin(), body.end(), object.begin() + HEADER_SIZE);
    storeBe(&object[object.size() - TRAILER_SIZE], std::accumulate(body.begin(), body.end(), 0u));
    return object;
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
    constexpr uint8_t VALUES[] = {0, 3, 0, 0, 0, 100, 16, 10, 32, 20, 1};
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
    return ownedByPort ? port : adapterOf(port);
}

// An object that was there from the start and is neither replaced nor removed.
bool untouched(const Port& port, const std::string& name, Bytes& content)
{
    const Original* original = originalOf(port, name);
    size_t size;
    if (!original || homeOf(port, name).blobSize(REMOVED + name, size))
        return false;
    content = original->make(port, original->name);
    return true;
}

// The version that a new image of the firmware names; one that names none is told by its bytes.
std::string versionOf(const Port& home, const std::string& name)
{
    Bytes image;
    home.readBlob(CONTENT + name, image);
    ByteReader in(image.data(), image.size());
    in.seek(IMAGE_VERSION_OFFSET);
    const std::string version = in.text(VERSION_SIZE);
    if (!version.empty() && std::all_of(version.begin(), version.end(), [](unsigned char c) { return isprint(c); }))
        return version;
    return "image " + std::to_string(std::accumulate(image.begin(), image.end(), 1u));
}

}  // namespace

bool objectSize(const Port& port, const std::string& given, size_t& size)
{
    const std::string name = absolute(given);
    if (homeOf(port, name).blobSize(CONTENT + name, size))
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
    if (homeOf(port, name).blobSize(CONTENT + name, whole))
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
    home.blobSize(UNFINISHED + name, written);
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
    if (name == FIRMWARE_OBJECT) {
        SharedState& adapter = sharedStateOf(port);
        snprintf(adapter.flashFirmware, sizeof adapter.flashFirmware, "%s", versionOf(home, name).c_str());
    }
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
    for (const Port* home : {&port, static_cast<const Port*>(&adapterOf(port))}) {
        for (const std::string& blob : home->blobs(CONTENT)) {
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
            entry.size = entry.directory ? entry.size + 1 : 1;
            entry.directory = true;
        }
    }
    std::vector<ObjectEntry> list;
    for (auto& [name, entry] : entries)
        list.push_back(std::move(entry));
    return list;
}

void takeFirmwareDump(const Port& port)
{
    Bytes dump = program(port, DUMP_OBJECT);
    dump.resize(5000, 0xD5);
    writeObjectPiece(port, DUMP_OBJECT, 0, dump.data(), dump.size());
    finishObject(port, DUMP_OBJECT);
}

std::string flashFirmwareOf(const Port& port)
{
    std::lock_guard lock(adapterOf(port));
    const SharedState& adapter = sharedStateOf(port);
    return adapter.flashFirmware[0] ? adapter.flashFirmware : port->firmwareVersion;
}

Activation activationOf(const Port& port)
{
    return {static_cast<uint8_t>(port.settingNumber("activation", 3)),
            static_cast<uint8_t>(port.settingNumber("activation-csf"))};
}

}  // namespace sim
