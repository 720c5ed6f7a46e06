/* Virtual machines of a host that runs a hypervisor, and their virtual ports. Only other hosts tell of them: 2 for the
 * ports of this one. 186 for a null pointer, 188 for a reply that lacks what it announces.
 *
 * Wide texts are in the agent's encoding, and end with a unit of zero inside their fields. A text of bytes with zeros
 * behind it passes as one. */
#ifndef RM_VIRTUAL_MACHINES_H
#define RM_VIRTUAL_MACHINES_H

#include "RmStorage.h"

typedef struct RM_VM_HOST_INFO {
    wchar_t texts[3][64];
    uint32_t number;
} RM_VM_HOST_INFO;

typedef struct RM_VM_ID {
    wchar_t text[128];
} RM_VM_ID;

typedef struct RM_VM_LIST {
    uint32_t count;
    RM_VM_ID entries[];
} RM_VM_LIST;

typedef struct RM_VM_INFO {
    uint32_t number;
    RM_VM_HOST_INFO host;
    wchar_t name[64];
    uint32_t memory;
    uint32_t state;
    wchar_t guestOs[64];
} RM_VM_INFO;

/* The two names by which the agent knows a virtual port. */
typedef struct RM_VPORT_KEY {
    HBA_NAME names[2];
} RM_VPORT_KEY;

typedef struct RM_VM_NAME {
    char name[256];
    char text[256];
} RM_VM_NAME;

#define RM_VM_LONGEST_NAME 539

static_assert(sizeof(RM_VM_HOST_INFO) == 772 && sizeof(RM_VM_ID) == 512 && offsetof(RM_VM_LIST, entries) == 4,
              "travels between hosts");
static_assert(sizeof(RM_VM_INFO) == 1296 && offsetof(RM_VM_INFO, memory) == 1032, "travels between hosts");

RM_API RM_STATUS RM_VMGetHostInfo(HBA_NAME host, HBA_NAME port, RM_VM_HOST_INFO* info);
/* 7: the list has too little room, its count says what it needs. */
RM_API RM_STATUS RM_ListVM(HBA_NAME host, HBA_NAME port, RM_VM_LIST* list);
/* 4 for an identifier that no RM_VM_ID holds. */
RM_API RM_STATUS RM_GetVMInfo(HBA_NAME host, HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info);
RM_API RM_STATUS RM_GetVMFromVPort(HBA_NAME host, HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine);
/* The count is the room, then the number of entries; with 7 what is needed, if the agent tells it. The numbers of the
 * entries stay as it sent them. 4 for a name above RM_VM_LONGEST_NAME characters. */
RM_API RM_STATUS RM_GetVPortFromVM(HBA_NAME host, HBA_NAME port, const char* name, RM_VPORT_LIST* list);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_VMGetHostInfo(HBA_NAME port, RM_VM_HOST_INFO* info);
RM_API RM_STATUS LRM_ListVM(HBA_NAME port, RM_VM_LIST* list);
RM_API RM_STATUS LRM_GetVMInfo(HBA_NAME port, const wchar_t* identifier, RM_VM_INFO* info);
RM_API RM_STATUS LRM_GetVMFromVPort(HBA_NAME port, const RM_VPORT_KEY* key, RM_VM_NAME* machine);
RM_API RM_STATUS LRM_GetVPortFromVM(HBA_NAME port, const char* name, RM_VPORT_LIST* list);

#endif
