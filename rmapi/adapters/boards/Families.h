// What kind of adapter is at hand: PCI ids, family codes and the predicates that the rest of the library tests.
//
// A family code is the PCI device id that names a generation; for some it stands for a blade, a dual-channel or a
// multi-function board. 0 means unknown. Predicates answer 1 or 0, 0 when the ids cannot be read.
//
// The families, eldest first, with their fastest speed and how they are spoken to. SLI-3: mailbox commands, SLI-4:
// configuration commands as well (rmapi/adapters/commands), service: that of converged adapters (rmapi/cna).
//
//     Draxil, Oskelt          Fibre Channel    2 Gbit/s         SLI-3
//     Kettir, Ombrel          Fibre Channel                     SLI-3
//     Caskel                  Fibre Channel    4 Gbit/s         SLI-3
//     Pellix, Silvar          Fibre Channel    8 Gbit/s         SLI-3
//     Drussel, Brondel        converged        10 Gbit/s        service, for FCoE also SLI-4
//     Morvane                 converged        40 Gbit/s        service, for FCoE also SLI-4
//     Direzov G5, G6          Fibre Channel    16, 32 Gbit/s    SLI-4
//     Direzov FCoE, NIC       converged        10 Gbit/s        service, for FCoE also SLI-4
//     Zevude, Zevude Plus     Fibre Channel    32, 64 Gbit/s    SLI-4
//
// Bandcore stands for Drussel, Brondel and Morvane. Tamrel is a Caskel with an FCoE chip of 10 Gbit/s
// (rmapi/fcoechip). Of Pellix, Quostin has NIC ports besides, Quenor takes signed firmware only, and Gastrel is a
// blade's.
#pragma once

#include "RmTypes.h"

constexpr uint8_t MULTI_FUNCTION_HEADER = 0x80;  // PCI header type of a device with several functions

struct PciIds {
    uint16_t device;
    uint16_t vendor;
    uint16_t subsystem;
    uint16_t subsystemVendor;
    uint8_t revision;
    uint8_t singleFunction;
};

// The family of a board of the driver library's table, found out by asking the adapter where its device id does not
// tell; AdapterFamily (BoardMap.h) remembers it. 0 for one of no family.
RM_STATUS readFamily(int board, uint32_t& family);
uint32_t GetAdapterFamily(int board);  // 0 also when it cannot be read
// The id of the adapter's chip, 0 when it does not answer.
uint16_t ReadJedecID(int board);
// Size of the adapter's memory and the word behind it. 0, or what DumpMemory answers.
int GetMaxSramSize(int board, uint32_t* size, uint32_t* second);

// The ids in a board's configuration space: 0 or a status of the driver library.
int readPciIds(int board, PciIds& ids);
// The same; -1 for a board that is none or a missing output. Outputs are written on success only.
int ReadHbaPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
                  uint8_t* revision, uint8_t* singleFunction);
// The same as the inventory knows them, for functions of converged adapters too; while it does not know the board, from
// the configuration space.
int GetPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
              uint8_t* revision, uint8_t* singleFunction);
bool getOrReadPciIds(int board, PciIds& ids);

// Selected parts of an adapter's configuration space, as diagnostics hand them out.
struct PcieConfigRecord {
    uint8_t bytes[316];
};
// length: 64 to 4096 bytes of the board's configuration space. 0, 1 without a list of capabilities, 4 for arguments
// that are none. Extended capabilities are there only with the whole space.
int CopyToPcieConfig(int board, PcieConfigRecord* record, const uint8_t* config, uint32_t length);
// The link control and status registers (16 bits each). 0 or 1.
int ReadPCIELinkStatusCtl(int board, uint32_t* linkStatus);

int HasExpansionRom(uint32_t family);  // 0: it has one; -1: it has none
// How a board with this device id is spoken to, where its driver does not say: 4 for the newer ones, else 3.
uint32_t sliLevelOfDevice(uint16_t device);
// The PCI domain of a port, -1 when the driver does not list it. The two others are the ways to find it.
int GetDomainNumber(HBA_NAME port);
int GetDomainNumUsingLibSysFS(HBA_NAME port);  // not on this platform: -1
int GetDomainNumUsingSysDir(HBA_NAME port);
// Short model name (16 bytes) of a family: 0, or 4 with an empty text. The upper byte of the code does not count.
int GetAdapterType(uint32_t family, char* name);

// By family code or device id.
int isDraxilBoard(uint32_t family);
int isOskeltBoard(uint32_t family);
int isKettirBoard(uint32_t family);
int isOmbrelBoard(uint32_t family);
int isCaskelBoard(uint32_t family);
int isPellixBoard(uint32_t family);
int isSilvarBoard(uint32_t family);
int isTamrelBoard(uint32_t family);  // it has the FCoE chip
int isDrusselFCoEBoard(uint32_t family);
int isDrusseliSCSIBoard(uint32_t family);
int isDrusselNICBoard(uint32_t family);
int isDrusselBoard(uint32_t family);
int isDrusselBoardPhase1(uint32_t family);
int isBrondelFCoEBoard(uint32_t family);
int isBrondeliSCSIBoard(uint32_t family);
int isBrondelNICBoard(uint32_t family);
int isBrondelBoard(uint32_t family);
int isMorvaneFCoEBoard(uint32_t family);
int isMorvaneiSCSIBoard(uint32_t family);
int isMorvaneNICBoard(uint32_t family);
int isMorvaneBoard(uint32_t family);
int isBandcoreFCoEBoard(uint32_t family);
int isBandcoreiSCSIBoard(uint32_t family);
int isBandcoreNICBoard(uint32_t family);
int isBandcoreBoard(uint32_t family);
int isDirezovFCoEBoard(uint32_t family);
int isDirezoviSCSIBoard(uint32_t family);
int isDirezovNICBoard(uint32_t family);
int isDirezovCNABoard(uint32_t family);
int isDirezovG5Board(uint32_t family);
int isDirezovG6Board(uint32_t family);
int isDirezovFCBoard(uint32_t family);
int isDirezovBoard(uint32_t family);
int isZevudePlusBoard(uint32_t family);
int isZevudeBoard(uint32_t family);
int isZevudeFCBladeBoard(uint32_t family);

// By all PCI ids.
int isPellixBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezovFCBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezov8GbFCBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezov16GbFCBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezov32GbFCBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezovFCoEBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezovNICBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezovCNABladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isBeaconableBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isPellixGastrelBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isKettirBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isOmbrelBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isCaskelBladeBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDualDualChannelPellix(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDualDualChannelCaskel(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isBandcoreCopperPhyBoard(uint16_t device, uint16_t subsystem);
int isDrusselZJxAVBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);
int isDirezovFCNICBoard(uint16_t device, uint16_t vendor, uint16_t subsystem, uint16_t subsystemVendor);

bool isQuostin(const PciIds& ids);
bool isQuenor(const PciIds& ids);
uint32_t findSilvarFamily(const PciIds& ids);  // 0: of none

// By board number.
int isFCorFCoEAdapterByBoardNum(int board);  // a board of the map, no function of a converged adapter
int IsDrusselUsingBoardNum(int board);       // a function of any converged adapter
int IsDrusselUsingHbaName(HBA_NAME port);
int isPellixBlade(int board);
int isDirezovFCBlade(int board);
int isBeaconableBlade(int board);
int isGastrelBlade(int board);
int isQuostin(int board);
int isQuenor(int board);
int IsTamrel(int board);
int IsPellixEnterprise(int board);
int IsSilvar(int board, uint32_t* family);  // tells which one
int isDrussel(int board);
int isBrondel(int board);
int isMorvane(int board);
int isDirezovG6(int board);
int isDirezovFC(int board);
int isDirezov(int board);
int isZevude(int board);
int isZevudePlus(int board);
int isDirezovCnaUsingBoardNum(int board);
int isDirezovFCoEUsingBoardNum(int board);

// Bytes of the configuration space; the buffer has room for count. Takes the port's semaphore, and gives its status
// when it does not get it: 3 for a port that is not here. 1: they cannot be read.
RM_API RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int unused, int offset, int count);
