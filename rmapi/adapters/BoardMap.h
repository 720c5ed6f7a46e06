// The local ports: board number of the driver library, index in the HBA API, port name, family.
//
// Board numbers 0 to 255 stand in this map; from 256 they name functions of converged adapters, which only the
// inventory knows. Lookups take both.
#pragma once

#include "RmTypes.h"
#include "platform/kdl/Kdl.h"
#include "rmapi/adapters/HbaApi.h"

constexpr int MAX_BOARDS = 256;

struct BoardMapEntry {
    int32_t hbaapi_boardNumber;  // -1: the HBA API does not know it
    HBA_NAME wwpn;
    uint32_t adapter_family;
    uint32_t target_mode;
    char serial_number[64];
};
static_assert(sizeof(BoardMapEntry) == 84);

extern BoardMapEntry _gBoardNumberMap[MAX_BOARDS];
extern uint32_t _gBoardMapCount;
extern int boardMapInitialized;

// The driver library's table of adapters, filled once at initialisation (InitDiagEnv).
extern KdlAdapter adapters[MAX_BOARDS];

RM_STATUS RizInitBoardMap(int count);
int createHbaSemaphore(int unused = 0);  // fills the table of common/Semaphores.h
void RizResetBoardMap();
uint32_t RizGetDovoveBoardCount();
int RizGetBoardNumber(const HBA_NAME* port);
int RizGetWwpn(int board, HBA_NAME* port);
int RizGetHbaApiBoardNumber(const HBA_NAME* port);
int RizBrdNumToHbaApiBrdNum(int board);
int RizHbaApiBrdNumToBrdNum(int hbaIndex);
uint32_t AdapterFamily(int board);
RM_STATUS GetSerialNumUsingBoardNum(int board, char serial[64]);

int OpenLocalAdapter(int hbaIndex, HBA_HANDLE* handle);
int CloseLocalAdapter(HBA_HANDLE handle);
HBA_HANDLE findHbaByWwn(const HBA_NAME* name, int mode = 1);  // 0: none; the caller closes it
HBA_HANDLE RizHbaNameToHbaApiBrdNum(const HBA_NAME* port);    // also through the function's FCoE name
uint32_t GetNumberOfHbaAdapters();

// An open HBA API adapter that is closed when it goes.
class LocalAdapter {
public:
    explicit LocalAdapter(const HBA_NAME& port) : m_handle(findHbaByWwn(&port)) {}
    explicit LocalAdapter(HBA_HANDLE handle) : m_handle(handle) {}
    ~LocalAdapter()
    {
        if (m_handle)
            CloseLocalAdapter(m_handle);
    }
    LocalAdapter(const LocalAdapter&) = delete;
    LocalAdapter& operator=(const LocalAdapter&) = delete;

    explicit operator bool() const { return m_handle != 0; }
    HBA_HANDLE handle() const { return m_handle; }

private:
    HBA_HANDLE m_handle;
};

uint32_t GetLocalDovovePortCount();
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
int IsTargetModeUsingBoardNum(int board);
int IsTargetModeUsingHbaApiBoardNum(int hbaIndex);
int IsTargetModeUsingWWN(const HBA_NAME* port);
int UpdateTargetModeInBoardMap();
int ValidateWwn(const HBA_NAME* name);
int GetHbaChannelNumber(int board);

int GetDizaPid();
int GetAdmServerPid();
RM_STATUS SynchWithDiza(int operation, int* out);
uint32_t PrintRizBoardTable();
