/**
 * @file
 * The virtual machines of a remote host with a hypervisor, and the virtual ports that they use (see RmVirtualPorts.h).
 *
 * The functions only read. They do not support ports of this host: then they return RM_STATUS_ERROR_NOT_SUPPORTED.
 * Whether a remote host supports them depends on its agent.
 *
 * The library does not convert texts of type wchar_t: it passes on what the remote host has sent. Some hosts send 4
 * bytes for each character, others 2 bytes or 1 byte. With 1 byte, the second byte of a name is usually not 0. With 2
 * bytes, the second byte is usually 0, but the third is not. The last wchar_t of each field is always 0.
 */
#ifndef RM_VIRTUAL_MACHINES_H
#define RM_VIRTUAL_MACHINES_H

#include "RmStorage.h"

/* Describes a host that runs virtual machines. Only the documentation of its management agent explains the fields.
 * Programs usually just display them. */
typedef struct RM_VM_HOST_INFO {
    wchar_t texts[3][64];
    uint32_t number;
} RM_VM_HOST_INFO;

/* The identifier of a virtual machine. */
typedef struct RM_VM_ID {
    wchar_t text[128];
} RM_VM_ID;

/* The virtual machines of a host. */
typedef struct RM_VM_LIST {
    uint32_t count; /* before the call the capacity of `entries`, after it the number of virtual machines */
    RM_VM_ID entries[];
} RM_VM_LIST;

/* A virtual machine. */
typedef struct RM_VM_INFO {
    uint32_t number; /* only the documentation of the remote host's agent explains it */
    RM_VM_HOST_INFO host;
    wchar_t name[64];
    uint32_t memory; /* size of the memory; only the documentation of the remote host's agent says in which unit */
    /* 1 turned off, 2 saved, 3 turning on, 4 restoring, 5 running, 6 paused, 7 saving, 8 turning off, 9 merging drives,
     * 10 being deleted, 0 or 11 unknown */
    uint32_t state;
    wchar_t guestOs[64];
} RM_VM_INFO;

/* Identifies a virtual port by two WWPNs: first that of the physical port, then that of the virtual port. */
typedef struct RM_VPORT_KEY {
    HBA_NAME names[2];
} RM_VPORT_KEY;

/* The virtual machine that uses a virtual port. */
typedef struct RM_VM_NAME {
    char name[256];
    char text[256]; /* only the documentation of the remote host's agent explains it */
} RM_VM_NAME;

/* The longest name of a virtual machine that RM_GetVPortFromVM() accepts, in bytes, without the terminating NUL. */
#define RM_VM_LONGEST_NAME 539

static_assert(sizeof(RM_VM_HOST_INFO) == 772 && sizeof(RM_VM_ID) == 512 && offsetof(RM_VM_LIST, entries) == 4,
              "travels between hosts");
static_assert(sizeof(RM_VM_INFO) == 1296 && offsetof(RM_VM_INFO, memory) == 1032, "travels between hosts");

/**
 * Reads a description of a remote host that runs virtual machines.
 *
 * The description consists of three texts and a number. The management agent of the remote host chooses them, and only
 * its documentation says what they mean. Programs usually just display them.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param info Receives the description.
 * @return RM_STATUS_OK if `info` has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request, for example because it has no hypervisor;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_VMGetHostInfo(HBA_NAME port, RM_VM_HOST_INFO* info);

/**
 * Lists the identifiers of the virtual machines on a remote host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param list Receives the identifiers. Before the call, set `count` to the capacity. After the call, it is the number
 *        of virtual machines.
 * @return RM_STATUS_OK if the list is complete;
 *         RM_STATUS_ERROR_MORE_DATA if the list is too small. `count` is then the capacity that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_ListVM(HBA_NAME port, RM_VM_LIST* list);

/**
 * Reads the name, the state and other data of a virtual machine on a remote host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param identifier The `text` of an entry that RM_ListVM() has listed.
 * @param info Receives the data. Only the documentation of the remote host's agent says what `number` means, and in
 *        which unit `memory` is. Without it, do not use these two fields.
 * @return RM_STATUS_OK if `info` has been read;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_INVALID_ARG if `identifier` is longer than the text of an RM_VM_ID;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetVMInfo(HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info);

/**
 * Finds the virtual machine on a remote host that uses a virtual port.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param key Set `names[0]` to the WWPN of the physical port, and `names[1]` to that of the virtual port.
 * @param machine Receives the name of the virtual machine in `name`. You can ignore `text`: only the documentation of
 *        the remote host's agent explains it.
 * @return RM_STATUS_OK if the virtual machine has been found;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         another status code if the remote host refuses the request, for example because no virtual machine uses the
 *         virtual port;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetVMFromVPort(HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine);

/**
 * Lists the virtual ports of a virtual machine on a remote host.
 *
 * @param host Address of the remote host (see RmHost.h).
 * @param port WWPN of any port of the remote host.
 * @param name The name of the virtual machine, at most RM_VM_LONGEST_NAME bytes. RM_GetVMInfo() reads it as a text of
 *        type wchar_t: convert it to char, unless the remote host has sent a text of type char.
 * @param list Receives the virtual ports. Before the call, set `count` to the capacity. After the call, it is the
 *        number of entries that have been stored. Ignore entries whose `wwpn` is zero. Do not use `fcId` either,
 *        because its byte order depends on the remote host. If you need the Fibre Channel address, RM_VPList() reads it
 *        in the byte order of this host.
 * @return RM_STATUS_OK if the virtual ports have been listed. But many remote hosts do not report that a list is too
 *         small. So if the list is full, repeat the call with a larger one;
 *         RM_STATUS_ERROR_MORE_DATA if the remote host reports that the list is too small. `count` is then the capacity
 *         that is needed;
 *         RM_STATUS_ERROR_NOT_SUPPORTED if the port belongs to this host;
 *         RM_STATUS_ERROR_INVALID_ARG if `name` is too long;
 *         another status code if the remote host refuses the request;
 *         or a common failure (see RmHost.h).
 */
RM_API RM_STATUS RM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list);

/** Not supported for ports of this host: always returns RM_STATUS_ERROR_NOT_SUPPORTED. */
RM_API RM_STATUS LRM_GetVPortFromVM(HBA_NAME port, const char* name, RM_VPORT_LIST* list);

#endif
