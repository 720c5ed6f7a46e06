/* The converged FCoE chip that sits on one family of Fibre Channel adapters. Its DCB and FIP records stand in RmCna.h.
 *
 * The records are the caller's; 4 without one. Unless told otherwise: 251 for an adapter without the chip; 1 when the
 * chip fails or the port stays busy; 188 for a reply of another host that is cut short; 2 for a CIM host. */
#ifndef RM_CHIP_H
#define RM_CHIP_H

#include "RmCna.h"

/* ---- Parameters ---- */

#define ZOZOVI_FW_OPERATIONAL 0xABCD0001u
#define ZOZOVI_FW_GOLDEN 0xABCD0002u
#define ZOZOVI_FW_DIAGNOSTIC 0xABCD0003u

/* Of the chip and of one port's channel. "Current" is what is in force. */
typedef struct ZozoviParams {
    uint32_t FwVersion; /* its last byte is the major number or 'n'; 0 there in the first generation */
    uint32_t ResetStatus;
    uint32_t MaintStatus; /* 0 normal, 1 maintenance */
    uint32_t FwType;      /* ZOZOVI_FW_* */
    uint32_t DcxPresent;
    uint32_t LogConfigSize;
    uint32_t PanicLogSize;
    uint32_t FcoeFormatSupported;
    uint32_t ConfigPauseType;   /* 1 standard pause, else by priority */
    uint32_t ConfigPPPPriority; /* a bit for each priority */
    uint32_t ConfigFCoEPriority;
    uint32_t ConfigUifPortType; /* 1 access, else trunk */
    uint32_t FcoeFormat;
    uint32_t CurrentPauseType;
    uint32_t CurrentPPPPriority;
    uint32_t CurrentFCoEPriority;
    uint32_t CurrentUifPortType;
    uint32_t FcoeFormatCurrent;
} ZozoviParams;

static_assert(sizeof(ZozoviParams) == 72, "travels between hosts");

enum RM_ZozoviParam {
    ZOZOVI_PAUSE_TYPE = 1,
    ZOZOVI_PPP_PRIORITY = 2,
    ZOZOVI_FCOE_PRIORITY = 3,
    ZOZOVI_PORT_TYPE = 4,
    ZOZOVI_FCOE_FORMAT = 5,
    ZOZOVI_PFC_FLAG = 6
};

RM_API RM_STATUS RM_GetZozoviParams(HBA_NAME host, HBA_NAME port, ZozoviParams* params);
/* parameter: RM_ZozoviParam, else 21. The value is not checked. */
RM_API RM_STATUS RM_SetZozoviParam(HBA_NAME host, HBA_NAME port, uint32_t parameter, uint32_t value);

/* ---- DCB and FIP. 248 with firmware of the first generation, for the PFC flag too; 3 for a converged function. ----
 */

#define RM_CHIP_MOST_FCFS 128

RM_API RM_STATUS RM_CEE_GetAddlParams(HBA_NAME host, HBA_NAME port, RM_CEE_ADDL_PARAMS* params);
RM_API RM_STATUS RM_GetEtsPgInfo(HBA_NAME host, HBA_NAME port, RM_ETS_PG_INFO* info);
/* 4 unless there are three groups, their shares give 100 and no priority is in all of them. */
RM_API RM_STATUS RM_SetEtsPgInfo(HBA_NAME host, HBA_NAME port, const RM_ETS_PG* groups);
RM_API RM_STATUS RM_GetFcoeFipParams(HBA_NAME host, HBA_NAME port, RM_CHIP_FIP_PARAMS* params);
/* An addressing mode of 0 means FPMA. */
RM_API RM_STATUS RM_SetFcoeFipParams(HBA_NAME host, HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);
/* 4: the room is not between 1 and RM_CHIP_MOST_FCFS; 7: the count says what is needed. */
RM_API RM_STATUS RM_GetFcfList(HBA_NAME host, HBA_NAME port, RM_CHIP_FCF_LIST* list);

/* ---- Firmware ---- */

/* Writes a file of the repository of the port's host to the chip and waits for the chip, 30 seconds here and 120 on
 * another host. 0: the new firmware runs; 195: the file is damaged; 200: it cannot be opened; 1 for all other failures.
 * With DOWNLOAD_NO_WAIT among the flags (RmFirmware.h) the status is that of RM_ZozoviDownloadUNIX. */
RM_API RM_STATUS RM_ZozoviDownloadA(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);
RM_API RM_STATUS RM_ZozoviDownloadW(HBA_NAME host, HBA_NAME port, const char* file, uint32_t flags);

/* ---- Consoles for maintenance. They print to the standard output of the process that runs them; 4: no such test. ----
 */

/* 1 reset, 2 reset to the golden image, 3 maintenance mode, 4 normal mode, 5 read and 6 write memory, 7 set FRU data,
 * 8 loopback, 9 diagnostics, 10 panic; 21 ASIC statistics, 22 configuration, 23 diagnostic log, 24 FRU data, 25 initial
 * values, 26 loopback mode, 27 LIF statistics, 28 table of logs, 29 a log (99: all), 30 panic log, 31 port statistics,
 * 32 transceiver. 4 or 21 for an argument out of range. Only the number of the test travels to another host. */
RM_API RM_STATUS RM_ZozoviTest(HBA_NAME host, HBA_NAME port, uint32_t test, uint32_t address, uint32_t count,
                               uint32_t value1, uint32_t value2, uint32_t value3, uint32_t value4);
/* Those of converged adapters and of the Direzov family, which run here whatever host is named. Texts that are numbers
 * are decimal, or hexadecimal after "0x". The second gives 5 for an unknown port and 2 for another family. */
RM_API RM_STATUS RM_MalTest(HBA_NAME host, HBA_NAME port, uint32_t command, const char* t1, const char* t2,
                            const char* t3, const char* t4, const char* t5, const char* t6);
RM_API RM_STATUS RM_DirezovTest(HBA_NAME host, HBA_NAME port, uint32_t command, const char* t1, const char* t2,
                                const char* t3, const char* t4, const char* t5, void* unused);

/* ---- The same for ports of this host. For an unknown one the parameters give 190, DCB and FIP 3. ---- */

RM_API RM_STATUS LRM_GetZozoviParams(HBA_NAME port, ZozoviParams* params);
RM_API RM_STATUS LRM_SetZozoviParam(HBA_NAME port, uint32_t parameter, uint32_t value);
RM_API RM_STATUS LRM_CEE_GetAddlParams(HBA_NAME port, RM_CEE_ADDL_PARAMS* params);
RM_API RM_STATUS LRM_GetEtsPgInfo(HBA_NAME port, RM_ETS_PG_INFO* info);
RM_API RM_STATUS LRM_SetEtsPgInfo(HBA_NAME port, const RM_ETS_PG* groups);
RM_API RM_STATUS LRM_GetFcoeFipParams(HBA_NAME port, RM_CHIP_FIP_PARAMS* params);
RM_API RM_STATUS LRM_SetFcoeFipParams(HBA_NAME port, const RM_CHIP_FIP_PARAMS* params);
RM_API RM_STATUS LRM_GetFcfList(HBA_NAME port, RM_CHIP_FCF_LIST* list);
/* By the whole path, without a wait; 400 to 409 for what is wrong with the file, 64 for a busy adapter. */
RM_API RM_STATUS LRM_ZozoviDownloadW(HBA_NAME port, const char* path, uint32_t flags);
RM_API RM_STATUS LRM_ZozoviTest(HBA_NAME port, uint32_t test, uint32_t address, uint32_t count, uint32_t value1,
                                uint32_t value2, uint32_t value3, uint32_t value4);
RM_API RM_STATUS LRM_MalTest(HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                             const char* t4, const char* t5, const char* t6);
RM_API RM_STATUS LRM_DirezovTest(HBA_NAME port, uint32_t command, const char* t1, const char* t2, const char* t3,
                                 const char* t4, const char* t5, void* unused);

#endif
