// The record of one port's names: the current, volatile, non-volatile and factory names, and the pending change.
// A record has no lock of its own. CRizWWNMgmt locks its records.
#pragma once

#include <chrono>
#include <iosfwd>
#include <optional>
#include <string>

#include "RmNames.h"

class IOBuffer;

struct WwnPair {
    HBA_NAME wwpn{};
    HBA_NAME wwnn{};
    bool operator==(const WwnPair&) const = default;
};

struct WwnChange {
    WwnPair names;
    uint32_t kind = WWN_CHANGE_NON_VOLATILE;
    bool operator==(const WwnChange&) const = default;
};

// Which names will change when the host restarts. These values are stored in the data file.
enum PendingChange : uint32_t { PENDING_NONE = 0, PENDING_VOLATILE = 1, PENDING_NON_VOLATILE = 2 };

constexpr uint32_t NO_BOARD = UINT32_MAX;
constexpr uint32_t ALL_NAMES = 99;  // for CRizWWN::FillObject(), which also accepts the first three RM_WwnReadKind

// Converts a result of ReadAdapterWWN() or ChangeAdapterWWN() into the status code that callers of the library receive.
RM_STATUS convertWwnStatus(RM_STATUS status);

class CRizWWN {
public:
    virtual ~CRizWWN() = default;

    void SetAdapterAddress(uint32_t board, HBA_NAME wwpn);
    // Returns true if both records belong to the same port, which means the same board and the same current WWPN.
    bool operator==(const CRizWWN& other) const;

    // Reads one pair of names from the adapter, or all pairs (ALL_NAMES). The caller must hold the port's semaphore.
    // Returns the status of the requested pair; with ALL_NAMES, the status of the volatile names.
    RM_STATUS FillObject(uint32_t kind);
    // Checks whether the port supports volatile names, by clearing them if necessary. Always returns RM_STATUS_OK: the
    // result is in IsVolatileSupported().
    RM_STATUS VolatileTraining();

    // Returns RM_STATUS_ERROR_WWN_DUPLICATE if the WWPN belongs to this port, or will belong to it after a pending
    // change.
    RM_STATUS CheckExisting(HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status) const;
    static bool CheckFormat(HBA_NAME wwpn, HBA_NAME wwnn);  // false if a name has only zero bits, or only one bits

    // These functions convert a record to and from its 96 bytes in the data file: the board, five pairs of names, the
    // pending change and two flags.
    static bool initBuffer(IOBuffer* buffer);
    bool pack(IOBuffer* buffer) const;
    bool unpack(IOBuffer* buffer);

    static std::string toString(const HBA_NAME* name);
    friend std::ostream& operator<<(std::ostream& out, const CRizWWN& record);

    // clang-format off
#define NAME(get, set, member)   const HBA_NAME* get() const { return &member; } void set(HBA_NAME name) { member = name; }
#define NUMBER(get, set, member) uint32_t get() const { return member; } void set(uint32_t value) { member = value; }
#define FLAG(get, set, member)   bool get() const { return member; } void set(int on) { member = on != 0; }
    NAME(GetWWPN, SetWWPN, m_Current.wwpn)
    NAME(GetWWNN, SetWWNN, m_Current.wwnn)
    NAME(GetVWWPN, SetVWWPN, m_Volatile.names.wwpn)
    NAME(GetVWWNN, SetVWWNN, m_Volatile.names.wwnn)
    NAME(GetNVWWPN, SetNVWWPN, m_NonVolatile.names.wwpn)
    NAME(GetNVWWNN, SetNVWWNN, m_NonVolatile.names.wwnn)
    NAME(GetOriginalWWPN, SetOriginalWWPN, m_Factory.names.wwpn)
    NAME(GetOriginalWWNN, SetOriginalWWNN, m_Factory.names.wwnn)
    NAME(GetConfiguredWWPN, SetConfiguredWWPN, m_Configured.wwpn)
    NAME(GetConfiguredWWNN, SetConfiguredWWNN, m_Configured.wwnn)
    NAME(GetWWPNCallBack, SetWWPNCallBack, m_Change.names.wwpn)
    NAME(GetWWNNCallBack, SetWWNNCallBack, m_Change.names.wwnn)
    NUMBER(GetBoardNumber, SetBoardNumber, m_Board)
    NUMBER(GetPendingConfigFlag, SetPendingConfigFlag, m_Pending)
    NUMBER(GetChangeTypeCallBack, SetChangeTypeCallBack, m_Change.kind)
    NUMBER(GetRmStatusCallBack, SetRmStatusCallBack, m_ChangeStatus)
    NUMBER(GetWWNStatusCallBack, SetWWNStatusCallBack, m_ChangeWwnStatus)
    FLAG(IsVolatileSupported, SetVolatileSupportFlag, m_VolatileSupported)
    FLAG(IsRunningVolatileWWNs, SetRunningVolatileFlag, m_RunningVolatile)
    FLAG(IsVolatileValid, SetVolatileValid, m_Volatile.valid)
    FLAG(IsNonVolatileValid, SetNonVolatileValid, m_NonVolatile.valid)
    FLAG(IsOriginalValid, SetOriginalValid, m_Factory.valid)
    FLAG(IsRebootNeeded, SetRebootFlag, m_RebootNeeded)
    FLAG(IsRestartNeeded, SetRestartFlag, m_RestartNeeded)
    FLAG(IsInitialized, SetInitialized, m_Initialized)
    FLAG(IsWWNMgmtAvail, SetMgmtAvail, m_Available)
    FLAG(IsCallBackPending, SetCallBackPending, m_ChangePending)
    FLAG(IsCallBackDone, SetCallBackDone, m_ChangeDone)
#undef NAME
#undef NUMBER
#undef FLAG
    // clang-format on
    void SetSliMode(uint32_t mode)
    {
        m_SliMode = mode;
    }

private:
    friend class CRizWWNMgmt;

    // The result of reading one pair of names from the adapter.
    struct Reading {
        WwnPair names;
        bool valid = false;
        RM_STATUS failure = RM_STATUS_OK;  // status of the last read
        bool usesFactoryNames = false;     // the pair could not be read, and `names` contains the factory names

        bool matches(const WwnPair& pair) const { return valid && !failure && names == pair; }
    };

    void readFactoryNames();
    void readNonVolatileNames();
    void readVolatileNames();
    // Records that the names could not be read, for example because the port is busy. Called instead of FillObject().
    void setReadFailure(uint32_t kind, RM_STATUS failure);
    void copyReadings(const CRizWWN& other);
    RM_STATUS getReadStatus(uint32_t kind) const;  // returns what FillObject() returned for this kind
    bool needsReading() const
    {
        return !m_Initialized || m_NonVolatile.failure;
    }
    // Returns why the names that the port will use after a restart are unknown, or RM_STATUS_OK if they are known.
    RM_STATUS getNextNamesFailure() const
    {
        return m_Volatile.failure ? m_Volatile.failure : m_NonVolatile.failure;
    }
    bool hasBothPairs() const
    {
        return m_VolatileSupported && m_Volatile.valid && m_NonVolatile.valid;
    }
    // Returns true if these names are already pending as non-volatile names on an SLI-3 adapter. The adapter does not
    // show whether it also has them as volatile names. So a later change would not clear the volatile names, and they
    // would replace the names of that change.
    bool cannotBeVolatile(const WwnPair& names) const;
    void clearPending();
    void setPendingIfConfirmed(uint32_t kind, WwnPair names);
    // Returns true if a change to these names restores names of this port. Such a change needs no check for duplicates.
    bool isRestore(const WwnPair& names) const
    {
        return m_Factory.matches(names) || (m_NonVolatile.matches(names) && names != m_Current);
    }

    template <typename Record, typename Visit>
    static bool visitStoredFields(Record& record, Visit visit);

    uint32_t m_Board = NO_BOARD;
    WwnPair m_Current;
    Reading m_Volatile;
    // If the non-volatile names cannot be read, m_NonVolatile contains the factory names and is valid, so that callers
    // can read them. m_NonVolatile.failure is still set then, unless the adapter has no non-volatile names at all.
    Reading m_NonVolatile;
    Reading m_Factory;
    // The names in the flash memory of the adapter. While a non-volatile change is pending, these are the new names,
    // and m_NonVolatile contains the old names. Empty if flash could not be read, or has not been read since the last
    // change.
    std::optional<WwnPair> m_FlashNames;
    WwnPair m_Configured;  // the names of the pending change
    uint32_t m_Pending = PENDING_NONE;
    bool m_IsPendingInFile = false;  // the data file has contained the pending change
    uint32_t m_VolatileSupported = 0;
    uint32_t m_RunningVolatile = 0;
    bool m_RebootNeeded = true;
    bool m_RestartNeeded = false;
    bool m_Initialized = false;
    bool m_Available = true;
    uint32_t m_SliMode = 3;

    // The change that a caller has requested, and the result from the change thread.
    WwnChange m_Change;
    bool m_ChangeNeedsCheck = false;  // the change fails if another port has the WWPN, or will have it after a restart
    bool m_ChangePending = false;     // the change thread has not finished the change
    bool m_ChangeDone = false;        // the result is available, and the caller has not read it
    RM_STATUS m_ChangeStatus = RM_STATUS_OK;
    RM_WWN_STATUS m_ChangeWwnStatus = RM_WWN_STATUS_NONE;
    std::chrono::steady_clock::time_point m_ChangeDoneTime;
    // The port's next names according to the data file, directly after the change. They differ from the names of the
    // change if the file could not be written.
    std::optional<WwnPair> m_FileNamesAfterChange;
    // The change is made a second time, because another process had replaced the names before the caller read the
    // result.
    bool m_IsRepeated = false;
};

// A name that discovery has found in the storage network.
class CRizWWNDisco {
public:
    CRizWWNDisco() = default;
    CRizWWNDisco(HBA_NAME name, uint32_t portType, uint32_t board) : m_Name(name), m_PortType(portType), m_Board(board)
    {
    }
    virtual ~CRizWWNDisco() = default;

    std::string getPortTypeString() const;  // in quotation marks

    HBA_NAME m_Name{};
    uint32_t m_PortType = 1;      // HBA_PORTTYPE_UNKNOWN of the HBA API
    uint32_t m_Board = NO_BOARD;  // the board, if the name belongs to a local port
};
