#include "rmapi/config/names/WwnRecord.h"

#include <algorithm>
#include <ostream>

#include "rmapi/adapters/boards/AdapterNames.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/config/names/IOBuffer.h"

// Stores in this record to which port it belongs. Does not change the adapter.
void CRizWWN::SetAdapterAddress(uint32_t board, HBA_NAME wwpn)
{
    m_Board = board;
    m_Current.wwpn = wwpn;
}

// Compares only which port the records belong to. The other names in the records can be different.
bool CRizWWN::operator==(const CRizWWN& other) const
{
    return m_Board == other.m_Board && m_Current.wwpn == other.m_Current.wwpn;
}

// Returns true if the port must not get `names` as its volatile names (see WwnRecord.h).
bool CRizWWN::areForbiddenAsVolatileWwns(const WwnPair& names) const
{
    return m_Pending == PENDING_NON_VOLATILE && m_Configured == names && !RizIsSli4(int(m_Board));
}

void CRizWWN::clearPendingWwnChange()
{
    m_Pending = PENDING_NONE;
    m_Configured = {};
}

// Chooses the pending names to report, because a port can have volatile names and also new names in flash. Chooses the
// new names in flash if the last change was non-volatile, or if the port already uses its volatile names. Otherwise
// chooses the names for the next restart.
WwnPair CRizWWN::getWwnsPendingOnAdapter(uint32_t kindOfLastChange) const
{
    const WwnPair& namesAfterRestart = hasVolatileAndNonVolatileWwns() ? m_Volatile.names : *m_FlashNames;
    const bool isFlashNew = *m_FlashNames != m_NonVolatile.names && *m_FlashNames != m_Current;
    const bool usesVolatileNames = namesAfterRestart == m_Current;
    const bool isFlashPending = isFlashNew && (kindOfLastChange == PENDING_NON_VOLATILE || usesVolatileNames);
    return isFlashPending ? *m_FlashNames : namesAfterRestart;
}

// Sets the names that the port will use after the next restart. `kind` and `names` describe the recorded change. If the
// names on the adapter were read, they have priority, because the recorded change may never have reached the adapter.
void CRizWWN::setWwnsPendingUntilRestart(uint32_t kind, WwnPair names)
{
    const bool isAdapterReadable = m_FlashNames && !m_Volatile.failure;
    if (isAdapterReadable) {
        names = getWwnsPendingOnAdapter(kind);
        kind = names == *m_FlashNames ? PENDING_NON_VOLATILE : PENDING_VOLATILE;
    } else {
        // An adapter without power loses its volatile names, and then reports its non-volatile names in their place. So
        // if both were the same at the last read, the volatile change is lost.
        const bool isVolatileChangeLost = kind == PENDING_VOLATILE && m_Pending == PENDING_NONE &&
                                          hasVolatileAndNonVolatileWwns() && m_NonVolatile.matches(m_Volatile.names);
        if (isVolatileChangeLost)
            return clearPendingWwnChange();
    }
    if (names == m_Current)
        return clearPendingWwnChange();
    m_Pending = kind;
    m_Configured = names;
}

// ---- Reading names from the adapter

// Converts the result of a command that reads or writes names into a status code for callers.
RM_STATUS convertWwnStatusToRmStatus(RM_STATUS status)
{
    if (status == MAILBOX_STATUS_TIMEOUT)
        return RM_STATUS_ERROR_MAILBOX_TIMEOUT;
    return status == RM_STATUS_OK ? status : convertMailboxStatusToRmStatus(int(status), RM_STATUS_ERROR);
}

// Reads a pair of names from the adapter. If this fails, `names` does not change.
static RM_STATUS readWwnPair(uint32_t board, ReadWwnMode mode, WwnPair& names)
{
    return convertWwnStatusToRmStatus(ReadAdapterWWN(int(board), mode, &names.wwpn, &names.wwnn));
}

// Returns true if the adapter has no non-volatile names: it has no region for them, or the region was never written.
static bool lacksNonVolatileWwns(uint32_t board)
{
    constexpr uint32_t MIN_SIZE = sizeof(NvParams);  // a shorter region is not valid
    NvParams image;
    const RM_STATUS status = readWholeRegion(int(board), REGION_NV_PARAMS, &image, sizeof image, MIN_SIZE);
    return status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
}

void CRizWWN::readFactoryWwnsIntoRecord()
{
    m_Factory.failure = readWwnPair(m_Board, RIZ_READ_WWN_DEFAULT, m_Factory.names);
    m_Factory.valid = !m_Factory.failure;
}

void CRizWWN::readNonVolatileWwnsIntoRecord()
{
    m_NonVolatile.failure = readWwnPair(m_Board, RIZ_READ_WWN_NON_VOLATILE, m_NonVolatile.names);
    m_FlashNames = m_NonVolatile.failure ? std::nullopt : std::optional(m_NonVolatile.names);
    // If the names cannot be read, the record contains the factory names in their place.
    m_NonVolatile.usesFactoryNames = m_NonVolatile.failure && m_Factory.valid;
    m_NonVolatile.valid = !m_NonVolatile.failure || m_NonVolatile.usesFactoryNames;
    if (!m_NonVolatile.usesFactoryNames)
        return;
    m_NonVolatile.names = m_Factory.names;
    // An adapter without non-volatile names uses the factory names. So the factory names are the right result, and the
    // read has not failed.
    if (lacksNonVolatileWwns(m_Board))
        m_NonVolatile.failure = RM_STATUS_OK;
}

// Returns true if the family of the adapter supports volatile names, even if the driver does not report this feature.
static bool isFamilyWithVolatileWwns(int board)
{
    // IsPCIExpressUsingBoardNum() returns a BusKind. The values above BUS_KETTIR belong to newer adapters.
    const bool isNewerThanKettir = IsPCIExpressUsingBoardNum(board) > BUS_KETTIR;
    return isNewerThanKettir || isSilvarBoard(AdapterFamily(board));
}

void CRizWWN::readVolatileWwnsIntoRecord()
{
    WwnPair names;
    m_Volatile.failure = readWwnPair(m_Board, RIZ_READ_WWN_VOLATILE, names);
    if (m_Volatile.failure) {
        m_Volatile.valid = false;
        return;
    }
    // If the port does not support volatile names, the adapter has returned the names that the port is using. These are
    // not stored as volatile names.
    if (m_VolatileSupported || isFamilyWithVolatileWwns(int(m_Board))) {
        m_VolatileSupported = m_Volatile.valid = true;
        m_Volatile.names = names;
    }
}

// Reads one kind of names into this record, or all kinds if `kind` is ALL_NAMES. For ALL_NAMES, returns only the status
// of the volatile names.
RM_STATUS CRizWWN::FillObject(uint32_t kind)
{
    if (kind == WWN_READ_FACTORY || kind == ALL_NAMES)
        readFactoryWwnsIntoRecord();
    if (kind == WWN_READ_NON_VOLATILE || kind == ALL_NAMES)
        readNonVolatileWwnsIntoRecord();
    if (kind == WWN_READ_VOLATILE || kind == ALL_NAMES)
        readVolatileWwnsIntoRecord();

    if (kind == ALL_NAMES)
        m_Initialized = !getStatusOfLastRead(WWN_READ_FACTORY) && !getStatusOfLastRead(WWN_READ_NON_VOLATILE) &&
                        !getStatusOfLastRead(WWN_READ_VOLATILE);
    else if (getStatusOfLastRead(kind))
        m_Initialized = false;
    return getStatusOfLastRead(kind);
}

// Returns the result of the last read of these names. For ALL_NAMES, this is only the result for the volatile names:
// m_Initialized says whether all names have been read.
RM_STATUS CRizWWN::getStatusOfLastRead(uint32_t kind) const
{
    switch (kind) {
        case WWN_READ_FACTORY:
            return m_Factory.failure;
        case WWN_READ_NON_VOLATILE:
            // If the read has failed, m_NonVolatile can contain the factory names instead. This counts as a success.
            return m_NonVolatile.valid ? RM_STATUS_OK : m_NonVolatile.failure;
        case WWN_READ_VOLATILE:
        case ALL_NAMES:
            return m_Volatile.failure;
        default:
            return RM_STATUS_OK;
    }
}

// Marks names as invalid, and stores the reason. `kind` must be ALL_NAMES, or WWN_READ_VOLATILE for only the volatile
// names.
void CRizWWN::setReadFailure(uint32_t kind, RM_STATUS failure)
{
    for (Reading* reading : {&m_Volatile, &m_NonVolatile, &m_Factory}) {
        const bool hasFailed = kind == ALL_NAMES || reading == &m_Volatile;
        if (hasFailed)  // keep the names that were read earlier, but mark them as invalid
            *reading = {.names = reading->names, .valid = false, .failure = failure};
    }
    m_Initialized = false;
}

void CRizWWN::copyWwnsReadFromAdapter(const CRizWWN& other)
{
    m_Volatile = other.m_Volatile;
    m_NonVolatile = other.m_NonVolatile;
    m_Factory = other.m_Factory;
    m_FlashNames = other.m_FlashNames;
    m_VolatileSupported = other.m_VolatileSupported;
    m_Initialized = other.m_Initialized;
}

// Finds out whether the port supports volatile names. If the port is not using any, tries to clear them, which only
// succeeds if they are supported.
RM_STATUS CRizWWN::VolatileTraining()
{
    if (m_Current != m_NonVolatile.names) {
        m_Volatile = {.names = m_Current, .valid = true};
        m_VolatileSupported = true;
    } else if (ChangeAdapterWWN(int(m_Board), {}, {}, RIZ_WRITE_WWN_VOLATILE) == RM_STATUS_OK) {
        m_VolatileSupported = true;
    }
    return RM_STATUS_OK;
}

// ---- Checks

// Returns RM_STATUS_ERROR_WWN_DUPLICATE if the port of this record has the WWPN, or can get it later.
RM_STATUS CRizWWN::CheckExisting(HBA_NAME wwpn, HBA_NAME, RM_WWN_STATUS* status) const
{
    // A port can have two new WWPNs: a volatile one in m_Configured, and a non-volatile one from an earlier change,
    // which only the adapter's flash contains.
    const bool isPending =
        (m_Pending != PENDING_NONE && wwpn == m_Configured.wwpn) || (m_FlashNames && wwpn == m_FlashNames->wwpn);
    if (!isPending && wwpn != m_Current.wwpn && wwpn != m_NonVolatile.names.wwpn && wwpn != m_Volatile.names.wwpn &&
        wwpn != m_Factory.names.wwpn)
        return RM_STATUS_OK;
    *status = RM_WWN_STATUS_DUPLICATE;
    return RM_STATUS_ERROR_WWN_DUPLICATE;
}

// Returns false if one of the names consists only of zeros, or only of bytes 0xFF.
bool CRizWWN::CheckFormat(HBA_NAME wwpn, HBA_NAME wwnn)
{
    return std::ranges::none_of(std::initializer_list{wwpn, wwnn}, [](const HBA_NAME& name) {
        const auto bits = loadLe<uint64_t>(&name);
        return bits == 0 || bits == UINT64_MAX;
    });
}

// ---- The format of the data file

// Calls `visit` with the address and the size of each field that the data file contains. Stops when a
// call returns false.
template <typename Record, typename Visit>
bool CRizWWN::visitFieldsStoredInFile(Record& record, Visit visit)
{
    // pack() only reads the fields of a record, unpack() also changes them.
    using Byte = std::conditional_t<std::is_const_v<Record>, const uint8_t, uint8_t>;
    const auto visitFields = [&](auto&... fields) {
        return (visit(reinterpret_cast<Byte*>(&fields), sizeof fields) && ...);
    };
    // A pair consists of two fields: the WWPN and the WWNN.
    const auto visitPairs = [&](auto&... eachPair) { return (visitFields(eachPair.wwpn, eachPair.wwnn) && ...); };
    return visitFields(record.m_Board) &&
           visitPairs(record.m_Current, record.m_Volatile.names, record.m_NonVolatile.names, record.m_Factory.names,
                      record.m_Configured) &&
           visitFields(record.m_Pending, record.m_VolatileSupported, record.m_RunningVolatile);
}

// Defines the format of a record in the data file: the size of each field.
bool CRizWWN::initBuffer(IOBuffer* buffer)
{
    if (!buffer)
        return false;
    buffer->setBufferSize(0);
    buffer->setNumFields(0);
    const CRizWWN emptyRecord;  // only the sizes of its fields are used
    return visitFieldsStoredInFile(emptyRecord,
                                   [&](const uint8_t*, size_t size) { return buffer->addField(int(size)); });
}

// Copies the fields of this record into the buffer, in the format of the data file.
bool CRizWWN::pack(IOBuffer* buffer) const
{
    if (!buffer)
        return false;
    buffer->clearBuffer();
    return visitFieldsStoredInFile(*this, [&](const uint8_t* field, size_t) { return buffer->add(field); });
}

// Copies the fields from the buffer into this record. IOBuffer::remove() copies the next field.
bool CRizWWN::unpack(IOBuffer* buffer)
{
    return buffer && visitFieldsStoredInFile(*this, [&](uint8_t* field, size_t) { return buffer->remove(field); });
}

// ---- Text for the log

std::string CRizWWN::toString(const HBA_NAME* name)
{
    return Convert::toString(name);
}

std::ostream& operator<<(std::ostream& out, const CRizWWN& record)
{
    const auto printPair = [&](const char* title, const WwnPair& names) {
        out << title << "WWPN:  " << CRizWWN::toString(&names.wwpn) << '\n';
        out << title << "WWNN:  " << CRizWWN::toString(&names.wwnn) << '\n';
    };
    out << "Board:         " << record.m_Board << '\n';
    printPair("Current ", record.m_Current);
    out << "Config. Type:  " << record.m_Pending << '\n';
    printPair("Config. ", record.m_Configured);
    printPair("Non-vol.", record.m_NonVolatile.names);
    printPair("Manufac.", record.m_Factory.names);
    out << "Vol. Support:  " << (record.m_VolatileSupported ? "true" : "false") << '\n';
    out << "Vol. Running:  " << (record.m_RunningVolatile ? "true" : "false") << '\n';
    printPair("Volat.  ", record.m_Volatile.names);
    return out;
}

std::string CRizWWNDisco::getPortTypeString() const
{
    // The codes up to 21 are values of HBA_PORTTYPE. The codes from 0xFFF0 are not defined by the HBA API.
    static constexpr struct PortType {
        uint32_t code;
        const char* text;
    } TYPES[] = {
        {2, "Other"},
        {3, "Not Present"},
        {5, "N_Port (Fabric)"},
        {6, "NL_Port (Public Loop)"},
        {7, "FL_Port"},
        {8, "FPort (Fabric Port)"},
        {9, "E_Port (Fabric Expansion port)"},
        {10, "G_Port (Generic Fabric Port)"},
        {20, "L_Port (Private Loop)"},
        {21, "Point to Point"},
        {0xFFF0, "Virtual WWPN"},
        {0xFFF1, "Virtual WWNN"},
        {0xFFF2, "Target WWPN on virtual port"},
        {0xFFF3, "Target WWNN on virtual port"},
    };
    const PortType* type = std::ranges::find(TYPES, m_PortType, &PortType::code);
    return joinAsText('"', type == std::end(TYPES) ? "Unknown" : type->text, '"');
}
