// What is known of the names of one port. A record has no lock: the manager guards it.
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

// A change that was written and waits for a reboot.
enum PendingChange : uint32_t { PENDING_NONE = 0, PENDING_VOLATILE = 1, PENDING_NON_VOLATILE = 2 };

constexpr uint32_t NO_BOARD = UINT32_MAX;
constexpr uint32_t ALL_NAMES = 99;  // beside the first three of RM_WwnReadKind

// What a failure of ReadAdapterWWN or ChangeAdapterWWN means to callers.
RM_STATUS convertWwnStatus(RM_STATUS status);

class CRizWWN {
public:
    virtual ~CRizWWN() = default;

    void SetAdapterAddress(uint32_t board, HBA_NAME wwpn);
    bool operator==(const CRizWWN& other) const;  // it is the same port: board and WWPN

    // Reads one pair, or all, from the adapter; the status of the last read. The caller holds the port's semaphore.
    RM_STATUS FillObject(uint32_t kind);
    RM_STATUS VolatileTraining();  // finds out by trying whether the port takes volatile names; always 0

    // 91 when the WWPN is, or is about to be, one of this port's.
    RM_STATUS CheckExisting(HBA_NAME wwpn, HBA_NAME wwnn, RM_WWN_STATUS* status) const;
    static bool CheckFormat(HBA_NAME wwpn, HBA_NAME wwnn);  // neither is all zeros or all ones

    // The 96 bytes in the data file: board, five pairs of names, pending change and two flags.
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

    // A pair that the adapter keeps.
    struct Reading {
        WwnPair names;
        bool valid = false;
        RM_STATUS failure = RM_STATUS_OK;  // of the last read
        bool usesFactoryNames = false;            // the factory's names in place of those

        bool matches(const WwnPair& pair) const { return valid && !failure && names == pair; }
    };

    void readFactoryNames();
    void readNonVolatileNames();
    void readVolatileNames();
    void setReadFailure(uint32_t kind, RM_STATUS failure);  // in place of FillObject
    void copyReadings(const CRizWWN& other);
    RM_STATUS getReadStatus(uint32_t kind) const;  // of FillObject
    bool needsReading() const
    {
        return !m_Initialized || m_NonVolatile.failure;
    }
    // Why it is not known which names the port would start with.
    RM_STATUS getNextNamesFailure() const
    {
        return m_Volatile.failure ? m_Volatile.failure : m_NonVolatile.failure;
    }
    bool hasBothPairs() const
    {
        return m_VolatileSupported && m_Volatile.valid && m_NonVolatile.valid;
    }
    // They wait in flash, and below SLI-4 the same ones as volatile names could not be told from them: nobody would
    // clear those for later names.
    bool cannotBeVolatile(const WwnPair& names) const;
    void clearPending();
    void setPendingIfConfirmed(uint32_t kind, WwnPair names);
    // A change to these names needs no check: the port had them before.
    bool isRestore(const WwnPair& names) const
    {
        return m_Factory.matches(names) || (m_NonVolatile.matches(names) && names != m_Current);
    }

    template <typename Record, typename Visit>
    static bool visitStoredFields(Record& record, Visit visit);

    uint32_t m_Board = NO_BOARD;
    WwnPair m_Current;
    Reading m_Volatile;
    // The factory's names stand in for these when they cannot be read. They are valid then, for those who only read,
    // but the failure stays unless the adapter keeps no names of its own.
    Reading m_NonVolatile;
    Reading m_Factory;
    // What flash holds. While a non-volatile change is pending these are its names, and m_NonVolatile has the former
    // ones. Nothing when it could not be read, or not since a change.
    std::optional<WwnPair> m_FlashNames;
    WwnPair m_Configured;  // of the pending change
    uint32_t m_Pending = PENDING_NONE;
    bool m_IsPendingInFile = false;  // the data file has told of it
    uint32_t m_VolatileSupported = 0;
    uint32_t m_RunningVolatile = 0;
    bool m_RebootNeeded = true;
    bool m_RestartNeeded = false;
    bool m_Initialized = false;
    bool m_Available = true;
    uint32_t m_SliMode = 3;

    // The change on its way to the change thread, and its result on the way back.
    WwnChange m_Change;
    bool m_ChangeNeedsCheck = false;  // no other port may have or get the names
    bool m_ChangePending = false;
    bool m_ChangeDone = false;
    RM_STATUS m_ChangeStatus = RM_STATUS_OK;
    RM_WWN_STATUS m_ChangeWwnStatus = RM_WWN_STATUS_NONE;
    std::chrono::steady_clock::time_point m_ChangeDoneTime;
    // What the file told then: names of an earlier change when it could not be written.
    std::optional<WwnPair> m_FileNamesAfterChange;
    bool m_IsRepeated = false;  // another process had overwritten the names before the result was collected
};

// A name that was seen in the SAN.
class CRizWWNDisco {
public:
    CRizWWNDisco() = default;
    CRizWWNDisco(HBA_NAME name, uint32_t portType, uint32_t board) : m_Name(name), m_PortType(portType), m_Board(board)
    {
    }
    virtual ~CRizWWNDisco() = default;

    std::string getPortTypeString() const;  // in quotation marks

    HBA_NAME m_Name{};
    uint32_t m_PortType = 1;      // of the HBA API: unknown
    uint32_t m_Board = NO_BOARD;  // of a local port
};
