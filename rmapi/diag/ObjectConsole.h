// A console for the flash objects and the link diagnostics of a Direzov adapter. It prints on standard output.
#pragma once

#include "RmTypes.h"

// The arguments are texts as typed, or null.
//
//   1 NAME   count the objects of a directory     7 NAME    delete an object
//   2 NAME   size of an object                    8         force a firmware dump
//   3        sizes of the usual objects           9 BITS    set the link diagnostic state
//   4 NAME   list a directory                    10 - STOP  start (0) or stop (1) D_Port mode
//   5 NAME FILE   read an object into a file     11         results of the D_Port test
//   6 NAME FILE   write a file into an object
//
// 2 for another adapter, 4 for a bad command or argument, 1 and 179 when the file cannot be opened or written; else the
// status of the adapter's command.
RM_API RM_STATUS CRM_DirezovTest(HBA_NAME port, int command, const char* p1, const char* p2, const char* p3,
                                 const char* p4, const char* p5, void* unused);
