// Identifies the family of an adapter by its PCI ids and, for some adapters, by its chip.
//
// A family code is the PCI device id of one model of the family. Some families have additional codes for blades, and
// for adapters with two channels or several functions. 0 means that the family is unknown.
//
// The functions whose names begin with "is" or "Is" return 1 for yes. 0 means no, or that the ids cannot be read.
//
// The following table lists the families, the oldest one first. "Service" means that the management service carries out
// the commands (rmapi/cna).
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
// Bandcore is the common name of Drussel, Brondel and Morvane. Some families have special models:
//
//     Tamrel     Caskel with an additional FCoE chip for 10 Gbit/s (rmapi/fcoechip)
//     Quostin    Pellix that also has NIC ports
//     Quenor     Pellix that accepts only signed firmware
//     Gastrel    Pellix for blade servers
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

// Finds the family of an adapter, or sets family to 0. The board number must be less than 256. Prefer AdapterFamily()
// (BoardMap.h), which stores the result, because this function can send commands to the adapter.
RM_STATUS readFamily(int board, uint32_t& family);
// Returns the family code, or 0 if the family is unknown or cannot be read.
uint32_t GetAdapterFamily(int board);
// Reads the id of the adapter's chip. Returns 0 if it cannot be read.
uint16_t ReadJedecID(int board);
// Reads the size of the adapter's memory, and the next 32-bit word, whose meaning is not known. Returns 0, or the
// status of DumpMemory().
int GetMaxSramSize(int board, uint32_t* size, uint32_t* second);

// Reads the PCI ids of a board from its configuration space. Returns KDL_OK, or the status of the driver library.
int readPciIds(int board, PciIds& ids);
// Like readPciIds(). Returns -1 for an invalid board number or a null pointer. Writes the ids only after a success.
int ReadHbaPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
                  uint8_t* revision, uint8_t* singleFunction);
// Returns the PCI ids from the inventory, also for functions of converged adapters. If the inventory does not have
// them, reads the configuration space. Returns 0 after a success.
int GetPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
              uint8_t* revision, uint8_t* singleFunction);
// Like GetPciIds(). Returns true if the ids are known.
bool getOrReadPciIds(int board, PciIds& ids);

// Selected parts of an adapter's PCI configuration space,
// in the format that the diagnostic functions of the API return.
struct PcieConfigRecord {
    uint8_t bytes[316];
};
// Fills the record from the first `length` bytes of a board's configuration space: a multiple of 4 from 64 to 4096. PCI
// capabilities need at least 256 bytes, and extended capabilities at least the size of the record. Returns
// RM_STATUS_ERROR if there is no list of capabilities.
int CopyToPcieConfig(int board, PcieConfigRecord* record, const uint8_t* config, uint32_t length);
// Reads the PCI Express link control register (lower 16 bits) and the link status register (upper 16 bits). Returns
// RM_STATUS_OK, or RM_STATUS_ERROR if they cannot be read.
int ReadPCIELinkStatusCtl(int board, uint32_t* linkStatus);

// Returns HAS_EXPANSION_ROM if adapters of this family have an expansion ROM, otherwise HAS_NO_EXPANSION_ROM. Compare
// the result with these constants, because 0 means yes.
int HasExpansionRom(uint32_t family);
enum { HAS_EXPANSION_ROM = 0, HAS_NO_EXPANSION_ROM = -1 };
// Returns the SLI level of an adapter with this device id: 3 or 4.
// Use this function if the driver does not report the level.
uint32_t getSliLevelOfDevice(uint16_t device);
// Returns the number of the PCI domain to which the adapter of a port belongs, or -1 if the driver does not list the
// port.
int GetDomainNumber(HBA_NAME port);
// Always returns -1, because Linux does not have the library that this function needs.
int GetDomainNumUsingLibSysFS(HBA_NAME port);
// Finds the PCI domain of a port in the folders of the driver in /sys.
int GetDomainNumUsingSysDir(HBA_NAME port);
// Copies the short model name of a family into a buffer of 16 bytes. Ignores the upper byte of the family code. Returns
// RM_STATUS_ERROR_INVALID_ARG and an empty text for an unknown family.
int GetAdapterType(uint32_t family, char* name);

// ---- Checks by family code or device id

int isDraxilBoard(uint32_t family);
int isOskeltBoard(uint32_t family);
int isKettirBoard(uint32_t family);
int isOmbrelBoard(uint32_t family);
int isCaskelBoard(uint32_t family);
int isPellixBoard(uint32_t family);
int isSilvarBoard(uint32_t family);
int isTamrelBoard(uint32_t family);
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

// ---- Checks by all PCI ids
//
// A "dual dual channel" adapter has two chips with two ports each. isDrusselZJxAVBoard() recognizes the Drussel models
// of the server manufacturer OEM_VENDOR_ZJ.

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
// Returns the family code of a Silvar adapter, or 0 for other adapters.
uint32_t findSilvarFamily(const PciIds& ids);

// ---- Checks by board number

// Returns 1 for the numbers 0 to 255. The driver library uses them for FC and FCoE ports. Larger numbers are NIC and
// iSCSI functions of converged adapters.
int isFCorFCoEAdapterByBoardNum(int board);
// In spite of its name, returns 1 for all ports in the list of converged adapters (CRizCNAMgmt), and for all Bandcore
// adapters.
int IsDrusselUsingBoardNum(int board);
// Returns 1 for the ports of all converged adapters, and not only for the family Drussel.
int IsDrusselUsingHbaName(HBA_NAME port);

int isPellixBlade(int board);
int isDirezovFCBlade(int board);
int isBeaconableBlade(int board);
int isGastrelBlade(int board);
int isQuostin(int board);
int isQuenor(int board);
int IsTamrel(int board);
int IsPellixEnterprise(int board);
int IsSilvar(int board, uint32_t* family);  // also stores the family code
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

// Reads a part of a port's PCI configuration space. Returns the status of AdapterLock if the semaphore of the port
// cannot be acquired, and RM_STATUS_ERROR if the bytes cannot be read.
RM_API RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int unused, int offset, int count);
