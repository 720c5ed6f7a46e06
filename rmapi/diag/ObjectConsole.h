// A debug command for adapters of the families 0xE200 and 0xE260. It reads and writes the objects in flash, and runs
// link diagnostics. Its output goes to standard output.
#pragma once

#include "RmTypes.h"

// Runs one of the following commands. The arguments p1 and p2 are the texts that the user has typed, or null. The other
// texts are ignored.
//
//   Command  p1     p2     Action
//   1        NAME          counts the objects of a directory
//   2        NAME          prints the size of an object
//   3                      prints the sizes of the objects that most adapters have
//   4        NAME          lists the objects of a directory
//   5        NAME   FILE   reads an object into a file
//   6        NAME   FILE   writes a file into an object
//   7        NAME          deletes an object
//   8                      makes the firmware create a dump
//   9        BITS          sets the diagnostic state of the link
//   10              STOP   starts (0) or stops (1) a D_Port test
//   11                     prints the results of the D_Port test
//
// BITS is a number from 1 to 15: 5 enters the diagnostic state, and 4 leaves it. The meaning of the other numbers is
// not known.
//
// Returns RM_STATUS_ERROR_NOT_SUPPORTED for an adapter of another family, and RM_STATUS_ERROR_INVALID_ARG for an
// unknown command or a wrong argument.
RM_API RM_STATUS CRM_DirezovTest(HBA_NAME port, int command, const char* p1, const char* p2, const char* p3,
                                 const char* p4, const char* p5, void* unused);
