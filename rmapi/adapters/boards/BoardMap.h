// The local ports: board number of the driver library, index in the HBA API, port name, family.
//
// Board numbers 0 to 255 stand in this map; from 256 they name functions of converged adapters, which only the
// inventory knows. Lookups take both.
#pragma once

#include "RmStorage.h"
#include "RmTypes.h"
#include "rmapi/adapters/boards/HbaApiHelpers.h"
#include "rmapi/adapters/boards/Learned.h"
#include "rmapi/adapters/commands/Kdl.h"

constexpr int MAX_BOARDS = 256;

struct BoardMapEntry {
    int32_t hbaapi_boardNumber;  // -1: the HBA API does not know it
    HBA_NAME wwpn;
    uint32_t target_mode;
    char serial_number[64];
};

extern BoardMapEntry _gBoardNumberMap[MAX_BOARDS];
extern uint32_t _gBoardMapCount;
extern int boardMapInitialized;

// The driver library's table of adapters, filled once at initialisation (InitDiagEnv).
extern KdlAdapter adapters[MAX_BOARDS];

// What that table tells of a board, so that nobody has to ask the adapter. Zeros for a board that is not in it.
struct BoardPciInfo {
    uint16_t device;
    uint16_t vendor;
    uint32_t bus;
    uint8_t slot;
    uint8_t function;
};
BoardPciInfo getBoardPciInfo(int board);

// The start, in this order: the HBA API library is loaded, once in a process; the driver library fills adapters, which
// also tells gHostEndian; the map is built for its number of boards and with it the inventory; the ports get their
// semaphores. Nothing may take an adapter semaphore before. The map is written here only; afterwards all threads read
// it without a lock. What decides which ports there are is read up to three times, as a port that is missing here stays
// so until the process ends.
RM_STATUS loadHbaLibrary();              // 0 or 1
int enumerateAdapters();                 // the number of boards; below 0: it failed, and the table is as it was
RM_STATUS RizInitBoardMap(int count);    // 0 also when the map stands already, else what RizInitCNAMgmt answers
int createHbaSemaphore(int unused = 0);  // of the ports in the map (common/locks/Semaphores.h); 1: not every one has it
void RizResetBoardMap();                 // lets the map be built anew, and the inventory with it
void abandonBoardMap();  // the same in a forked child, whatever threads of its parent were doing to them

// Lookups answer -1 (or 0 for a family, 1 for a status) when there is no such port. By its name, nobody finds a port
// whose number has become another one's (NumberOwners.h): whoever looked for it would write to that one. A renamed port
// keeps its name here.
uint32_t RizGetDovoveBoardCount();
int RizGetBoardNumber(const HBA_NAME* port);
int RizGetWwpn(int board, HBA_NAME* port);
int RizGetHbaApiBoardNumber(const HBA_NAME* port);
int RizBrdNumToHbaApiBrdNum(int board);
int RizHbaApiBrdNumToBrdNum(int hbaIndex);
uint32_t AdapterFamily(int board);                // 0 also while the adapter does not tell it
ReadResult<uint32_t> getOrReadFamily(int board);  // of a board of the map
// Of a board of the map: 0, 4 for any other, 1 before there is a map.
RM_STATUS GetSerialNumUsingBoardNum(int board, char serial[64]);

// Adapters of the HBA API. A handle is 0 when there is none; whoever gets one closes it (LocalAdapter below does).
int OpenLocalAdapter(int hbaIndex, HBA_HANDLE* handle);  // 0 or 3
int CloseLocalAdapter(HBA_HANDLE handle);
// Mode 1 finds a port by its name, any other an adapter by its node name; that takes the adapters' semaphores.
HBA_HANDLE findHbaByWwn(const HBA_NAME* name, int mode = 1);
// The handle of a port, or of the FCoE port beside a function of a converged adapter.
HBA_HANDLE RizHbaNameToHbaApiBrdNum(const HBA_NAME* port);
uint32_t GetNumberOfHbaAdapters();

// An open HBA API adapter that is closed when it goes.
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

// Ports of the map and functions of converged adapters.
uint32_t GetLocalDovovePortCount();
// Their board numbers. count: the room, then how many there are; 7 when the room is too small.
RM_STATUS GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards);

// How an adapter is attached, by its generation. Below BUS_OMBREL stand the older ones; from BUS_DIREZOV on the PCI
// Express link registers can be read.
enum BusKind {
    BUS_UNKNOWN = -1,
    BUS_DRAXIL = 0,  // also a family that no other kind knows
    BUS_OSKELT = 1,
    BUS_KETTIR = 2,
    BUS_OMBREL = 3,
    BUS_CASKEL = 4,
    BUS_PELLIX = 5,
    BUS_DIREZOV = 6,
    BUS_BANDCORE = 7,
    BUS_ZEVUDE = 8,
};
int IsPCIExpressUsingDeviceID(uint32_t family);
int IsPCIExpressUsingBoardNum(int board);
int IsPCIExpressUsingHbaName(HBA_NAME port);
// No port of this platform is a target: 0.
int IsTargetModeUsingBoardNum(int board);
int IsTargetModeUsingHbaApiBoardNum(int hbaIndex);
int IsTargetModeUsingWWN(const HBA_NAME* port);
int UpdateTargetModeInBoardMap();

int ValidateWwn(const HBA_NAME* name);  // 0 for a name in one of the usual forms, else 5
int GetHbaChannelNumber(int board);     // 1 for the port that its adapter's VPD calls "1", else 0

// The pid of a running program by its name, 0: none. A daemon is a child of process 1.
int findProcess(const char* name, const char* caller, bool isDaemon = false);
// The daemons that manage converged adapters and remote requests; 0 when they do not run.
int GetDizaPid();
int GetAdmServerPid();
// Operation 0 makes the model of converged adapters anew, 1 counts its functions.
RM_STATUS SynchWithDiza(int operation, int* out);
// Prints the map and returns its size.
uint32_t PrintRizBoardTable();

bool IsDovovePort(const HBA_NAME* port);  // by the company id in its name
bool IsDovoveHBA(const HBA_NAME* port);   // true
// The names of all local ports; the host is not looked at. 191: the list has too little room, its count says what it
// needs.
RM_STATUS GetAllNodeAddr(HBA_NAME host, RM_NodeAddrList* list);
