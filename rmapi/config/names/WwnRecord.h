// A record with the names of one port. A port has up to three pairs of names (WWPN and WWNN):
// - The factory names never change.
// - The non-volatile names are stored in flash.
// - Volatile names replace the non-volatile names until the adapter loses power.
//
// The port is using its *current* names. The *pending* change takes effect at the next restart.
//
// CRizWWNMgmt guards all records with its own lock.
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

// The kind of change that will take effect when the host restarts. The data file contains these values.
enum PendingChange : uint32_t { PENDING_NONE = 0, PENDING_VOLATILE = 1, PENDING_NON_VOLATILE = 2 };

constexpr uint32_t NO_BOARD = UINT32_MAX;
// An argument of CRizWWN::FillObject(). The other valid arguments are WWN_READ_VOLATILE,
// WWN_READ_NON_VOLATILE and WWN_READ_FACTORY.
constexpr uint32_t ALL_NAMES = 99;

// Converts a result of ReadAdapterWWN() or ChangeAdapterWWN() into a status code for the users of the library.
RM_STATUS convertWwnStatusToRmStatus(RM_STATUS status);

class CRizWWN {
public:
    virtual ~CRizWWN() = default;

    // Stores in this record to which port it belongs: the board and the current WWPN. Sends nothing to the adapter.
    void SetAdapterAddress(uint32_t board, HBA_NAME wwpn);
    // Returns true if both records belong to the same port, which means the same board and the same current WWPN. Does
    // not compare the other names.
    bool operator==(const CRizWWN& other) const;

    // Reads names from the adapter into this record. For ALL_NAMES, returns only the status of the volatile names, but
    // IsInitialized() returns whether all names were read. The caller must hold the port's semaphore.
    RM_STATUS FillObject(uint32_t kind);
    // Finds out whether the port supports volatile names (see IsVolatileSupported()). Can send the command that clears
    // volatile names. Always returns RM_STATUS_OK.
    RM_STATUS VolatileTraining();

    // Returns RM_STATUS_ERROR_WWN_DUPLICATE if the port of this record has the WWPN, or will have it after a restart.
    RM_STATUS CheckExisting(HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status) const;
    // Returns false if one of the names consists only of zeros, or only of bytes 0xFF.
    static bool CheckFormat(HBA_NAME wwpn, HBA_NAME wwnn);

    // In the data file, a record has 96 bytes. initBuffer() defines this format in a buffer. pack() writes the record
    // to the buffer, and unpack() reads it from the buffer.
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
    FLAG(IsCallBackPending, SetCallBackPending, m_IsChangeInProgress)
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
        RM_STATUS failure = RM_STATUS_OK;  // the reason why the names could not be read
        bool usesFactoryNames = false;     // true if `names` contains the factory names instead of the requested ones

        bool matches(const WwnPair& pair) const { return valid && !failure && names == pair; }
    };

    void readFactoryWwnsIntoRecord();
    void readNonVolatileWwnsIntoRecord();
    void readVolatileWwnsIntoRecord();
    // Stores the reason why FillObject() could not be called, for example that another process holds the port's
    // semaphore. `kind` is ALL_NAMES, or WWN_READ_VOLATILE if only the volatile names could not be read.
    void setReadFailure(uint32_t kind, RM_STATUS failure);
    void copyWwnsReadFromAdapter(const CRizWWN& other);  // copies the names that `other` has read from the adapter
    RM_STATUS getStatusOfLastRead(uint32_t kind) const;  // returns the last result of FillObject() for this kind
    bool mustReadWwns() const
    {
        return !m_Initialized || m_NonVolatile.failure;
    }
    // Checks whether the record contains the names that the port will use after a restart. Returns RM_STATUS_OK if it
    // does, and otherwise the reason why they could not be read.
    RM_STATUS checkWwnsForNextRestartAreKnown() const
    {
        return m_Volatile.failure ? m_Volatile.failure : m_NonVolatile.failure;
    }
    bool hasVolatileAndNonVolatileWwns() const
    {
        return m_VolatileSupported && m_Volatile.valid && m_NonVolatile.valid;
    }
    bool isSamePort(const CRizWWN& other) const
    {
        return *this == other;
    }
    // Returns true if the port must not get `names` as its volatile names, because an SLI-3 adapter has a pending
    // change to the same non-volatile names.
    //
    // The library cannot detect volatile names that are the same as the non-volatile names. A later non-volatile change
    // would not clear them, and the port would ignore this change.
    bool areForbiddenAsVolatileWwns(const WwnPair& names) const;
    void clearPendingWwnChange();
    void setWwnsPendingUntilRestart(uint32_t kind, WwnPair names);
    WwnPair getWwnsPendingOnAdapter(uint32_t kindOfLastChange) const;
    // Returns true if the port will have this WWPN after the next restart, or when it has lost its volatile names.
    bool willUseWwpnAfterRestart(HBA_NAME wwpn) const
    {
        return wwpn == (m_Pending == PENDING_NONE ? m_Current : m_Configured).wwpn ||
               (m_FlashNames && wwpn == m_FlashNames->wwpn);
    }
    // Returns true for the factory names, and for the non-volatile names while the port is using other names or has a
    // pending change. A change only restores these names, so they are not compared with the names in the storage
    // network.
    bool areOriginalWwns(const WwnPair& names) const
    {
        const bool hasOtherNames = names != m_Current || m_Pending != PENDING_NONE;
        return m_Factory.matches(names) || (m_NonVolatile.matches(names) && hasOtherNames);
    }

    template <typename Record, typename Visit>
    static bool visitFieldsStoredInFile(Record& record, Visit visit);

    uint32_t m_Board = NO_BOARD;
    WwnPair m_Current;   // the names that the port is using
    Reading m_Volatile;  // if the adapter has no volatile names, it reports its non-volatile names here
    // If the non-volatile names cannot be read, m_NonVolatile contains the factory names, and m_NonVolatile.valid is
    // nevertheless true. m_NonVolatile.failure contains the reason, unless the adapter has no non-volatile names at
    // all.
    Reading m_NonVolatile;
    Reading m_Factory;
    // The names in the flash of the adapter. While a non-volatile change is pending, these are the new names. Empty if
    // flash was not read, or not read again after a change.
    std::optional<WwnPair> m_FlashNames;
    WwnPair m_Configured;  // the names of the pending change
    uint32_t m_Pending = PENDING_NONE;
    bool m_IsPendingInFile = false;  // true if the data file contained the pending change when it was last read
    uint32_t m_VolatileSupported = 0;
    uint32_t m_RunningVolatile = 0;
    bool m_RebootNeeded = true;    // true if a change takes effect when the host restarts
    bool m_RestartNeeded = false;  // true if a change takes effect when the driver restarts
    bool m_Initialized = false;
    bool m_Available = true;
    uint32_t m_SliMode = 3;

    // The last change that a caller has requested, and the result from the change thread.
    WwnChange m_Change;
    bool m_WwpnMustBeUnique = false;    // true if the change must fail when another port has the same WWPN
    bool m_IsChangeInProgress = false;  // true from the request until the change thread has finished the change
    bool m_ChangeDone = false;          // true from the end of the change until a caller has read the result
    RM_STATUS m_ChangeStatus = RM_STATUS_OK;
    RM_WWN_STATUS m_ChangeWwnStatus = RM_WWN_STATUS_NONE;
    std::chrono::steady_clock::time_point m_ChangeDoneTime;
    // The names that the data file contained directly after the change. They are not the new names if the file could
    // not be written.
    std::optional<WwnPair> m_FileNamesAfterChange;
    // True if the change is made a second time, because another process has replaced the new names.
    bool m_IsSecondAttempt = false;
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
    uint32_t m_PortType = 1;      // a value of HBA_PORTTYPE; 1 is HBA_PORTTYPE_UNKNOWN
    uint32_t m_Board = NO_BOARD;  // the board number if the name belongs to a local port
};
