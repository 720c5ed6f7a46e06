// The state of a simulated port. It contains only what several parts of the simulation use. Each part has more data of
// its own, see Port::record().
#pragma once

#include <pthread.h>

#include <cstdint>

namespace sim {

enum class Protocol : uint8_t { Fc, Fcoe, Nic, Iscsi };
enum class LinkState : uint8_t { Up, Down, Loopback, Unplugged };
enum class AdapterState : uint8_t { Online, Offline, WarmStart, Restarting, Dead };

struct PortState {
    pthread_mutex_t mutex;  // robust, because several processes share it and can be killed

    // The identity of the port. All texts end with a zero byte.
    uint16_t vendorId;
    uint16_t deviceId;
    uint16_t subsystemVendorId;
    uint16_t subsystemId;
    uint16_t pciDomain;
    uint8_t pciBus;
    uint8_t pciDevice;
    uint8_t pciFunction;
    uint8_t pciRevision;
    uint8_t portNumber;  // index on its adapter
    Protocol protocol;
    uint8_t sliMode;  // 2, 3 or 4, for SLI-2, SLI-3 and SLI-4
    uint32_t chipId;
    // Additional flags that the driver library reports for the port. For example, 0x20000 marks a variant of the
    // adapter family.
    uint32_t familyFlags;
    uint64_t features;  // the feature bits that the driver library reports for the port
    uint8_t wwpn[8];    // the port name that the port uses now; all names are big-endian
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

    // The numbers of the port in different lists, or -1 if a list does not contain the port.
    int32_t board;     // board number of the driver library
    int32_t hbaIndex;  // index in the HBA API
    int32_t scsiHost;  // the N of hostN in sysfs

    // The current state.
    LinkState link;
    AdapterState adapter;
    uint8_t overheated;
    uint8_t persistLinkDown;  // a setting that takes effect at the next start of the adapter
    uint8_t isLinkHeldDown;   // persistLinkDown was set at the last start, so the port does not bring up its link
    uint32_t fcId;            // address in the fabric while the link is up
    uint32_t speed;           // Gbit/s
    int32_t temperature;      // degrees Celsius
    uint64_t restartDoneNs;   // time at which a restart ends, see steadyTimeNs()
};

}  // namespace sim
