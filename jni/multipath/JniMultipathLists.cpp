// Converts identifiers to texts, and searches and filters lists of routes and paths.
#include <cstdio>

#include "common/Bytes.h"
#include "common/FormattedText.h"
#include "common/HexText.h"
#include "common/LetterCase.h"
#include "jni/multipath/JniMultipath.h"

// ---- Texts

static std::string formatUpperCaseHex(const void* bytes, size_t count)
{
    return upperCase(hexText(bytes, count));
}

std::string formatFcPath(const HBA_NAME& port, const HBA_NAME& target, int lun)
{
    return "hba:" + formatUpperCaseHex(&port, sizeof port) + ":tgt:" + formatUpperCaseHex(&target, sizeof target) +
           ":lun:" + std::to_string(lun);
}

// Returns a text such as "frfc0t5d1". The numbers are those of the port, the target and the LUN. The letters are the
// same for all paths.
std::string formatScsiPath(int instance, int target, int lun)
{
    return "frfc" + std::to_string(instance) + "t" + std::to_string(target) + "d" + std::to_string(lun);
}

// Returns the text by which the front end identifies a route, a path or a device. The text is empty if the identifier
// has an unknown type.
std::string mpFormatDevId(const mplIdentifier& id)
{
    switch (id.idType) {
        case MPL_ID_NAME:
        case MPL_ID_NAME_2:
            if (id.idFormat == MPL_ID_BINARY)
                return formatUpperCaseHex(id.value, std::min<size_t>(id.idLength, sizeof id.value));
            [[fallthrough]];  // all other names are texts
        case MPL_ID_TEXT:
            return std::string(getTextView(id.value));
        case MPL_ID_WWN:
        case MPL_ID_WWN_2:
            return formatUpperCaseHex(id.value, sizeof(HBA_NAME));
        case MPL_ID_NUMBER:
            return formatText("%X", loadLe<uint32_t>(id.value));
        case MPL_ID_SCSI_ADDRESS: {
            struct Address {
                uint16_t instance, unused, target, lun;
            };
            const auto address = loadLe<Address>(id.value);
            return formatScsiPath(address.instance, address.target, address.lun);
        }
        case MPL_ID_FC_PATH: {
            const auto path = loadLe<FcPath>(id.value);
            return formatFcPath(path.port, path.target, path.lun);
        }
        default:
            return "";
    }
}

// ---- Lists

// Removes the routes that the driver has not marked as valid.
void mpFilterRouteList(Routes& routes)
{
    std::erase_if(routes, [](const mplRouteEntry& route) { return !(route.routeFlags & MPL_ROUTE_VALID); });
}

// Removes the paths that the driver has not marked as valid.
void mpFilterPathList(Paths& paths)
{
    std::erase_if(paths, [](const mplPathEntry& path) { return !(path.pathFlags & MPL_PATH_VALID); });
}

// Does not find paths whose text is longer than MAX_PATH_TEXT_LENGTH. Normal paths have texts with at most 50
// characters, so this only concerns identifiers of other types.
const mplPathEntry* findPath(const Paths& paths, std::string_view text)
{
    return text.size() <= MAX_PATH_TEXT_LENGTH ? findByText(paths, &mplPathEntry::pathId, text) : nullptr;
}

const mplPathEntry* findPathByPrefix(const Paths& paths, std::string_view text)
{
    if (const mplPathEntry* pathWithEqualText = findByText(paths, &mplPathEntry::pathId, text))
        return pathWithEqualText;
    const auto found = std::ranges::find_if(
        paths, [&](const mplPathEntry& path) { return mpFormatDevId(path.pathId).starts_with(text); });
    return found == paths.end() ? nullptr : &*found;
}

// Finds the index of a route by its name, or by the device to which it leads. Returns 0, or 1 if there is no such
// route.
int retrieveRouteIdIndex(const Routes& routes, std::string_view key, uint32_t* modeAndIndex)
{
    if (routes.size() > MAX_DRIVER_ENTRIES)  // natives do not accept such a long list
        return 1;
    // Before the call, `*modeAndIndex` says what `key` is. After the call, it is the index of the route. The multipath
    // driver calls the identifier of a device its validation ID.
    const auto id = *modeAndIndex == BY_DEVICE ? &mplRouteEntry::validationId : &mplRouteEntry::routeId;
    const mplRouteEntry* route = findByText(routes, id, key);
    if (!route)
        return 1;
    *modeAndIndex = uint32_t(route - routes.data());
    return 0;
}

const mplRouteEntry* findRoute(const Routes& routes, RouteKey mode, std::string_view key)
{
    uint32_t modeAndIndex = mode;
    if (retrieveRouteIdIndex(routes, key, &modeAndIndex) != 0)
        return nullptr;
    return &routes[modeAndIndex];  // the call has replaced the mode by the index of the route
}

// Writes the fields of an mplPathList. `owner` is the route or the device to which the paths belong.
PathList::PathList(const mplIdentifier& owner, const Paths& paths)
    : m_words((sizeof(mplPathList) + paths.size() * sizeof(mplPathEntry)) / sizeof(uint32_t))
{
    ByteWriter out(m_words.data(), m_words.size() * sizeof(uint32_t));
    out.raw(owner);
    out.u32le(uint32_t(paths.size()));
    constexpr uint32_t RESERVED = 0;
    out.u32le(RESERVED);
    for (const mplPathEntry& path : paths)
        out.raw(path);
}
