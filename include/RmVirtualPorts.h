/* Virtual ports. Virtual functions are those of RmCna.h. */
#ifndef RM_VIRTUAL_PORTS_H
#define RM_VIRTUAL_PORTS_H

#include "RmCna.h"
#include "RmStorage.h"
#include "RmTypes.h"

/* 7: the list has too little room, its count says what it needs. */
RM_API RM_STATUS RM_VPList(HBA_NAME host, HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS RM_VPListTargets(HBA_NAME host, HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);

/* The same for the ports of this host. */
RM_API RM_STATUS LRM_VPList(HBA_NAME port, RM_VPORT_LIST* list);
RM_API RM_STATUS LRM_VPListTargets(HBA_NAME port, HBA_NAME virtualPort, RM_VPORT_TARGET_LIST* list);

#endif
