/* Hosts that are managed through a CIM server. */
#ifndef RM_CIM_H
#define RM_CIM_H

#include "RmTypes.h"

typedef struct CIMCredentials {
    char address[64];
    int32_t port;
    char userName[64];
    char nameSpace[64];
    char hostName[64];
    char password[64]; /* scrambled, as in the file of CIM hosts */
} CIMCredentials;

static_assert(sizeof(CIMCredentials) == 324, "a file's format");

#endif
