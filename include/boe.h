/* Batch jobs (zedozidizor): one firmware file or one file of driver parameters for many ports of many hosts, up to 15
 * hosts at a time. Call RM_InitLib first. Create a job, add its ports, register a callback, execute it, follow the
 * callback until BOE_CB_JOB_DONE, and close it. What becomes of a port is only told to the callback. */
#ifndef BOE_H
#define BOE_H

#include "RmTypes.h"

typedef uint32_t BOE_RESULT;
enum {
    BOE_RSLT_SUCCESS = 6000, /* done, or started */
    BOE_RSLT_BAD_JOB_TYPE = 6001,
    BOE_RSLT_NO_HOSTS = 6002,
    BOE_RSLT_ADD_JOB_FAILED = 6003,
    BOE_RSLT_NO_SUCH_JOB = 6004, /* from every call that takes an id; a forked child has none of its parent's jobs */
    BOE_RSLT_BUSY = 6006         /* a phase of the job is running, or one of a job with another firmware file of the
                                  * same name: hosts know a file by its name alone. Try again after its end */
};

enum BoeJobType {
    BOE_JOB_FIRMWARE = 1,
    BOE_JOB_DRIVER_PARAMS = 2,
    BOE_JOB_CHIP_FIRMWARE = 3 /* for the converged FCoE chip */
};

#define BOE_LOCAL_HOST "LocalHost" /* as hostName: firmware is not copied there, and written there last */

/* One port of a job. Ports with one hostName are worked on one after the other. */
typedef struct BOE_BATCH_ARG {
    HBA_NAME hbaAddress;
    HBA_NAME proxyAddress; /* the host's address, as the management calls take it */
    int32_t globalFlag;    /* not 0: driver parameters are set for all adapters of the host */
    char hostName[128];
} BOE_BATCH_ARG;

static_assert(sizeof(BOE_BATCH_ARG) == 148 && offsetof(BOE_BATCH_ARG, hostName) == 20, "a caller's format");

typedef uint32_t BOE_CALLBACK_REASON;
enum {
    /* The end of a phase, without a record. */
    BOE_CB_JOB_DONE = 100,
    BOE_CB_PREEXEC_DONE = 101,
    /* Firmware for a port: the start, then one result with the download's status. */
    BOE_CB_FWDL_START = 102,
    BOE_CB_FWDL_SUCCESS = 103,
    BOE_CB_FWDL_REBOOT_REQUIRED = 104,
    BOE_CB_FWDL_FAILED = 105,
    BOE_CB_FWDL_DOWNLOAD_TWICE = 115, /* once more after a reboot */
    BOE_CB_FWDL_RESET_PENDING = 116,  /* changes of the configuration wait for a reset */
    /* The firmware file for a host; hbaAddress is zero. After a failure nothing is told of the host's ports. */
    BOE_CB_COPY_START = 106,
    BOE_CB_COPY_SUCCESS = 107,
    BOE_CB_COPY_FAILED = 108,
    /* Driver parameters for a port: the start, each one that was refused, and the result with status 0 or 1. */
    BOE_CB_DPDL_START = 109,
    BOE_CB_DPDL_PARAM_FAILED = 110,
    BOE_CB_DPDL_SUCCESS = 111,
    BOE_CB_DPDL_FAILED = 112
};

typedef struct BOE_PARAM_RESULT {
    char paramEntry[32]; /* "name=value" of the refused one; not necessarily terminated */
    int32_t status;
} BOE_PARAM_RESULT;

/* A firmware job's record ends with status (152 bytes), that of a parameter job with param (184 bytes). */
typedef struct BOE_CALLBACK_RECORD {
    HBA_NAME hbaAddress;
    uint8_t reserved[12];
    char hostName[128];
    union {
        int32_t status;
        BOE_PARAM_RESULT param;
    };
} BOE_CALLBACK_RECORD;

static_assert(sizeof(BOE_CALLBACK_RECORD) == 184 && offsetof(BOE_CALLBACK_RECORD, hostName) == 20 &&
                  offsetof(BOE_CALLBACK_RECORD, status) == 148,
              "a caller's format");

/* Runs on threads of the library, on several at once; the record is valid until it returns. It may make any of these
 * calls but a pre-execute that waits. */
typedef void (*BOE_CALLBACK)(uint32_t jobId, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData);

/* A file of driver parameters (".dpv") begins with this. Its entries follow: "name=value", joined by commas. */
typedef struct BOE_PARAM_FILE_HEADER {
    char magic[4]; /* "DPV" */
    char firstText[16];
    char secondText[16];
    char thirdText[20];
    char count[8]; /* of the entries, as decimal text */
} BOE_PARAM_FILE_HEADER;

static_assert(sizeof(BOE_PARAM_FILE_HEADER) == 64 && offsetof(BOE_PARAM_FILE_HEADER, count) == 56, "in files");

/* type: a BoeJobType. The file is read, or imported into the repository, now; if that fails, every port fails later.
 * Firmware is imported again when another job has used a file of the same name since. */
RM_API BOE_RESULT BOE_CreateBatchJob(int type, const char* fileName, uint32_t* jobId);
RM_API BOE_RESULT BOE_RegisterCallBack(uint32_t jobId, BOE_CALLBACK callback, void* userData);
RM_API BOE_RESULT BOE_AddBatchArg(uint32_t jobId, const BOE_BATCH_ARG* port); /* one that is there already is dropped */

/* Copies the firmware file to the other hosts, and ends with BOE_CB_PREEXEC_DONE. With wait it returns at that end, and
 * tells the callback nothing. Parameter jobs have no such phase. */
RM_API BOE_RESULT BOE_PreExecuteBatchJob(uint32_t jobId, int wait);
/* Starts the work on the ports, which ends with BOE_CB_JOB_DONE; a file that was never copied is copied first. Later
 * runs copy it to the hosts that lack it, and tell the callback only of the ports. */
RM_API BOE_RESULT BOE_ExecuteBatchJob(uint32_t jobId);

/* What is being written to a port is finished first; its result is told after the job was resumed. */
RM_API BOE_RESULT BOE_PauseBatchJob(uint32_t jobId);
RM_API BOE_RESULT BOE_ResumeBatchJob(uint32_t jobId);
/* For good: later phases give BOE_RSLT_NO_SUCH_JOB. Waits, unless a callback calls it, until what is being written to
 * ports is finished; no result of that and no end is told. */
RM_API BOE_RESULT BOE_CancelBatchJob(uint32_t jobId);
RM_API BOE_RESULT BOE_CloseBatchJob(uint32_t jobId); /* cancels it too; its id is never given again */

#endif
