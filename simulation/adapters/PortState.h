// The part of a simulated port that nearly every subject needs.
#pragma once

#include <pthread.h>

#include <cstdint>

namespace sim {

enum class Protocol : uint8_t { Fc, Fcoe, Nic, Iscsi };
enum class LinkState : uint8_t { Up, Down, Loopback, Unplugged };
enum class AdapterState : uint8_t { Online, Offline, WarmStart, Restarting, Dead };

struct PortState {
    pthread_mutex_t mutex;  // robust, shared between processes

    // What it is. The texts are terminated.
    uint16_t vendorId;
    uint16_t deviceId;
    uint16_t subsystemVendorId;
    uint16_t subsystemId;
    uint16_t pciDomain;
    uint8_t pciBus;
    uint8_t pciDevice;
    uint8_t pciFunction;
    uint8_t pciRevision;
    uint8_t portNumber;  // on its adapter, from 0
    Protocol protocol;
    uint8_t sliMode;  // 2, 3 or 4
    uint32_t chipId;
    uint32_t familyFlags;  // flags word of the enumeration entry beyond 0x200 (0x20000: variant)
    uint64_t features;     // of the driver information record
    uint8_t wwpn[8];       // in use; most significant byte first
    uint8_t wwnn[8];
    uint8_t factoryWwpn[8];
    uint8_t factoryWwnn[8];
    char serialNumber[64];
    char model[64];
    char modelDescription[128];
    char firmwareVersion[64];
    char optionRomVersion[64];
    char driverName[32];
    char driverVersion[64];

    // Where it shows: -1 = not there.
    int32_t board;     // driver-library board number
    int32_t hbaIndex;  // position in the HBA API's list
    int32_t scsiHost;  // N of hostN in sysfs

    // What it does.
    LinkState link;
    AdapterState adapter;
    uint8_t overheated;
    uint8_t persistLinkDown;
    uint32_t fcId;           // D_ID while the link is up
    uint32_t speed;          // Gbit/s
    int32_t temperature;     // degrees Celsius
    uint64_t restartDoneNs;  // CLOCK_MONOTONIC at which a restart is over
};

}  // namespace sim
