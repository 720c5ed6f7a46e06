// The board map: the list of local ports, with their board numbers, their WWPNs and their indexes in the HBA API.
//
// Board numbers from 256 are functions of converged adapters. They are not in this map, but in CRizCNAMgmt
// (rmapi/cna/model). Most lookups below accept both kinds of numbers.
#pragma once

#include "RmStorage.h"
#include "RmTypes.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/adapters/commands/Kdl.h"

constexpr int MAX_BOARDS = 256;

struct BoardMapEntry {
    int32_t hbaapi_boardNumber;  // index in the HBA API; -1 if the HBA API does not list the port
    HBA_NAME wwpn;
    uint32_t target_mode;
    char serial_number[64];
};

extern BoardMapEntry _gBoardNumberMap[MAX_BOARDS];
extern uint32_t _gBoardMapCount;
extern int boardMapInitialized;

// The adapters that the driver library lists, by board number. readAndCountAdapters() fills this table.
extern KdlAdapter adapters[MAX_BOARDS];

struct BoardPciInfo {
    uint16_t device;
    uint16_t vendor;
    uint32_t bus;
    uint8_t slot;
    uint8_t function;
};
// Returns the PCI data of a board from the table `adapters`, without a command to the adapter. All fields are zero for
// a board that is not in the table.
BoardPciInfo getBoardPciInfo(int board);

// ---- Building the map
//
// The library calls the next four functions in this order when it starts. Nothing may acquire the semaphore of a port
// before createHbaSemaphore() has returned. The map does not change afterwards, so threads read it without a lock.
//
// A port that is missing in the map remains unknown until the process ends. So failed reads are repeated.

// Loads the library of the HBA API, unless this process has already loaded it. Returns RM_STATUS_OK or RM_STATUS_ERROR.
RM_STATUS loadHbaLibrary();
// Fills the table `adapters`, and sets gHostEndian. Returns the number of boards, or a negative number after a failure.
int readAndCountAdapters();
// Builds the map and then the inventory. The parameter is the result of readAndCountAdapters(). Returns RM_STATUS_OK if
// the map already exists, otherwise the status of RizInitCNAMgmt().
RM_STATUS RizInitBoardMap(int count);
// Creates the semaphores of all ports in the map (common/locks/Semaphores.h). Returns RM_STATUS_ERROR if a semaphore
// could not be opened.
int createHbaSemaphore(int unused = 0);

// Clears the map and the inventory, so that RizInitBoardMap() can build them again.
void RizResetBoardMap();
// Like RizResetBoardMap(), for a forked child. This function works even if threads of the parent process were using the
// map or the inventory during fork().
void discardBoardMapAfterFork();

// ---- Lookups
//
// The functions that return a board number or an index return -1 if the port is not found, or if its board number now
// belongs to another port (NumberOwners.h). If a port gets a new name, the map keeps the old name.

// Returns the number of boards in the map.
uint32_t RizGetDovoveBoardCount();
int RizGetBoardNumber(const HBA_NAME* port);
// Copies the name of a port. Returns RM_STATUS_OK, or another status if there is no such port.
int RizGetWwpn(int board, HBA_NAME* port);
int RizGetHbaApiBoardNumber(const HBA_NAME* port);
int RizBrdNumToHbaApiBrdNum(int board);
int RizHbaApiBrdNumToBrdNum(int hbaIndex);
// Returns the family code of an adapter (Families.h), or 0 if it is unknown or cannot be read at the moment.
uint32_t AdapterFamily(int board);
// Like AdapterFamily(), but also returns why the family cannot be read. Accepts only the boards of the board map.
ReadResult<uint32_t> getOrReadAdapterFamily(int board);
// Copies the serial number of an adapter. Returns RM_STATUS_ERROR_INVALID_ARG for a board that is not in the map, and
// RM_STATUS_ERROR if the map has not been built yet.
RM_STATUS GetSerialNumUsingBoardNum(int board, char serial[64]);

// ---- Adapters of the HBA API
//
// These functions return the handle 0 if the adapter is not found or cannot be opened. The caller must close every
// other handle, for example with LocalAdapterHandle.

// Opens the adapter with this index in the HBA API. Returns RM_STATUS_OK, or RM_STATUS_ERROR_INVALID_HANDLE if the
// adapter cannot be opened.
int OpenLocalAdapter(int hbaIndex, HBA_HANDLE* handle);
int CloseLocalAdapter(HBA_HANDLE handle);  // always returns RM_STATUS_OK
constexpr int FIND_BY_PORT_NAME = 1;
// Finds an adapter by a port name (FIND_BY_PORT_NAME) or else by a node name, and opens it. To find a node name,
// acquires the semaphore of each port.
HBA_HANDLE findHbaByWwn(const HBA_NAME* name, int mode = FIND_BY_PORT_NAME);
// Opens the adapter of a port, and returns its handle. For an NIC or iSCSI port, opens the FCoE port of the same
// adapter.
HBA_HANDLE RizHbaNameToHbaApiBrdNum(const HBA_NAME* port);
uint32_t GetNumberOfHbaAdapters();

// Owns a handle of the HBA API, and closes it in the destructor.
class LocalAdapterHandle {
public:
    explicit LocalAdapterHandle(const HBA_NAME& port) : m_handle(findHbaByWwn(&port)) {}
    explicit LocalAdapterHandle(HBA_HANDLE handle) : m_handle(handle) {}
    ~LocalAdapterHandle()
    {
        if (m_handle)
            CloseLocalAdapter(m_handle);
    }
    LocalAdapterHandle(const LocalAdapterHandle&) = delete;
    LocalAdapterHandle& operator=(const LocalAdapterHandle&) = delete;

    explicit operator bool() const { return m_handle != 0; }
    HBA_HANDLE handle() const { return m_handle; }

private:
    HBA_HANDLE m_handle;
};

// ---- Lists of ports

// Returns the number of ports in the board map plus the number of functions of converged adapters.
uint32_t GetLocalDovovePortCount();
// Lists the board numbers of all local ports, including functions of converged adapters. *count is the capacity of the
// list, and receives the number of ports. Returns RM_STATUS_ERROR_MORE_DATA if the list is too small.
RM_STATUS GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards);

// ---- Properties of a port

// The kind of bus by which an adapter is connected. It depends on the family of the adapter. For BUS_DIREZOV and the
// values above it, the PCI Express link registers can be read.
enum BusKind {
    BUS_UNKNOWN = -1,  // the port is not known
    BUS_DRAXIL = 0,    // also if the port is known, but not its family
    BUS_OSKELT = 1,
    BUS_KETTIR = 2,
    BUS_OMBREL = 3,
    BUS_CASKEL = 4,
    BUS_PELLIX = 5,
    BUS_DIREZOV = 6,
    BUS_BANDCORE = 7,
    BUS_ZEVUDE = 8,
};
// In spite of their names, these functions return the BusKind of an adapter, and not true or false.
int IsPCIExpressUsingDeviceID(uint32_t family);
int IsPCIExpressUsingBoardNum(int board);
int IsPCIExpressUsingHbaName(HBA_NAME port);
// These functions always return 0, because no port works as a SCSI target on Linux.
int IsTargetModeUsingBoardNum(int board);
int IsTargetModeUsingHbaApiBoardNum(int hbaIndex);
int IsTargetModeUsingWWN(const HBA_NAME* port);
int UpdateTargetModeInBoardMap();

// Returns RM_STATUS_OK if the first bytes of the name have a valid format, otherwise RM_STATUS_ERROR_WWN_FORMAT.
int ValidateWwn(const HBA_NAME* name);
// Returns the channel of a port on its adapter: 1 if the VPD contains the port number "1", otherwise 0.
int GetHbaChannelNumber(int board);
// Returns true if the WWN contains the company id MAKER_COMPANY_ID.
bool IsDovovePort(const HBA_NAME* port);
// Always returns true, also for the ports of other manufacturers. Use IsDovovePort() to check the manufacturer.
bool IsDovoveHBA(const HBA_NAME* port);
// Lists the names of all local ports; the parameter host is ignored. Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if the
// list is too small. Then list->count is the capacity that it needs.
RM_STATUS GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
// Prints the board map to standard output, and returns the number of its boards.
uint32_t PrintRizBoardTable();

// ---- Processes

// Returns the process id of a running program, or 0. If isDaemon is set, finds only children of process 1. `caller`
// appears in the log.
int findProcess(const char* name, const char* caller, bool isDaemon = false);
// Returns the process id of the management service for converged adapters, or 0.
int GetDizaPid();
// Returns the process id of the daemon that replies to remote requests, or 0.
int GetAdmServerPid();
// Operation 0 creates the list of converged adapters (CRizCNAMgmt) again. Operation 1 stores the number of their
// functions in *out. In spite of its name, this function does not contact "Diza", the management service.
RM_STATUS SynchWithDiza(int operation, int* out);
