/**
 * @file
 * Batch jobs: writing one firmware file, or one file of driver parameters, to many ports on many hosts. The library is
 * libzedozidizor.
 *
 * Before a firmware job, read about downloads at RM_DownloadFirmwareA(): they reset adapters, so that disks cannot be
 * reached for a while, and the process must not be killed meanwhile.
 *
 * How to use a job:
 * 1. Start the management library with RM_InitLib() (see RmLibrary.h). If the remote hosts demand a login (see
 *    RmHost.h), also call RM_AuthenticateUser().
 * 2. Create the job with BOE_CreateBatchJob().
 * 3. Add its ports with BOE_AddBatchArg(). To write firmware to a newer adapter (see RmHost.h) or to an FCoE chip, add
 *    only one port of the adapter: RmAttributes.h describes which ports belong to the same adapter (see SerialNumber).
 *    On an older adapter, each port has its own firmware, so add all ports.
 * 4. Register a callback with BOE_RegisterCallBack(). Only the callback receives the result of each port.
 * 5. Start the job with BOE_ExecuteBatchJob(), and wait until the callback receives BOE_CB_JOB_DONE.
 * 6. Close the job with BOE_CloseBatchJob().
 *
 * A job works on up to 15 hosts at the same time, and on the ports of each host one after the other. A firmware job
 * writes to this host after all other hosts, because they may be reached through the adapters of this host.
 *
 * A firmware job has two phases: it first copies its file to the remote hosts, and then writes the file to the ports. A
 * parameter job has only the second phase.
 */
#ifndef BOE_H
#define BOE_H

#include "RmTypes.h"

/* The result of a call. It says nothing about the ports: their results go to the callback. */
typedef uint32_t BOE_RESULT;
enum {
    BOE_RSLT_SUCCESS = 6000,        /* the call has done its work, or the job has started its work in the background */
    BOE_RSLT_BAD_JOB_TYPE = 6001,   /* the type is not a BoeJobType */
    BOE_RSLT_NO_HOSTS = 6002,       /* the job has no ports */
    BOE_RSLT_ADD_JOB_FAILED = 6003, /* a pointer is null, or the system has no thread for the job */
    /* The job is closed, or was created before this process was forked. Also the result of starting a cancelled job. */
    BOE_RSLT_NO_SUCH_JOB = 6004,
    /* The job is running. Or another firmware job is running whose file has the same name, but is in another directory:
     * hosts store firmware files under their names only. Wait until the other job has ended, or rename the file. */
    BOE_RSLT_BUSY = 6006
};

/* What a job writes to its ports. */
enum BoeJobType {
    BOE_JOB_FIRMWARE = 1,      /* firmware for the adapters */
    BOE_JOB_DRIVER_PARAMS = 2, /* driver parameters */
    BOE_JOB_CHIP_FIRMWARE = 3  /* firmware for the FCoE chip of some adapters (see RmChip.h) */
};

#define BOE_LOCAL_HOST "LocalHost" /* the hostName of this host */

/* A port of a job. */
typedef struct BOE_BATCH_ARG {
    HBA_NAME hbaAddress;   /* the WWPN of the port */
    HBA_NAME proxyAddress; /* the address of the port's host (see RmHost.h); all zeros mean this host */
    /* Only for driver parameters: any value except 0 sets them for all adapters of the host, but skips parameters that
     * this port does not have. So add one port of each model. 0 sets them for the port, which drivers from version 8 on
     * do not support: each parameter then fails with RM_STATUS_ERROR_NOT_SUPPORTED. */
    int32_t globalFlag;
    /* A name by which the callback recognises the host: BOE_LOCAL_HOST for this host, and any other name for a remote
     * host. Use the same name for all ports of a host, and different names for different hosts. */
    char hostName[128];
} BOE_BATCH_ARG;

static_assert(sizeof(BOE_BATCH_ARG) == 148 && offsetof(BOE_BATCH_ARG, hostName) == 20, "a caller's format");

/* What a callback reports. Unless noted otherwise, the callback receives a record. */
typedef uint32_t BOE_CALLBACK_REASON;
enum {
    /* The end of the whole job, and the end of copying the firmware file. The record is null. */
    BOE_CB_JOB_DONE = 100,     /* all ports have been processed, successfully or not */
    BOE_CB_PREEXEC_DONE = 101, /* the firmware file has been copied to the remote hosts, or could not be copied */

    /* Writing firmware to a port: the start, then one result. In the result, status is the status of the download (see
     * RM_DownloadFirmwareA()), or of the earlier copy if that has failed. */
    BOE_CB_FWDL_START = 102,
    BOE_CB_FWDL_SUCCESS = 103,         /* the new firmware is running */
    BOE_CB_FWDL_REBOOT_REQUIRED = 104, /* the new firmware is written, and runs after a restart of the host */
    BOE_CB_FWDL_FAILED = 105,
    BOE_CB_FWDL_DOWNLOAD_TWICE = 115, /* restart the host, then write the same file again */
    /* The new firmware is running. But some settings of the adapter, which were changed earlier, take effect only after
     * a reset (see RM_ResetHBA()). */
    BOE_CB_FWDL_RESET_PENDING = 116,

    /* Copying the firmware file to a remote host: the start, then one result. hbaAddress is all zeros. */
    BOE_CB_COPY_START = 106,
    BOE_CB_COPY_SUCCESS = 107,
    /* The job skips this host from now on, even if a later copy succeeds. The callback receives no results of its
     * ports. */
    BOE_CB_COPY_FAILED = 108,

    /* Setting driver parameters for a port: the start, each parameter that could not be set, then one result. In the
     * result, param.status is RM_STATUS_OK or RM_STATUS_ERROR. */
    BOE_CB_DPDL_START = 109,
    BOE_CB_DPDL_PARAM_FAILED = 110, /* param contains the parameter and its status */
    /* All parameters that the port has are set, and are kept when the host restarts. Unknown names are skipped, also
     * misspelled ones. The field `activation` of RM_DriverParam says when a parameter takes effect. */
    BOE_CB_DPDL_SUCCESS = 111,
    BOE_CB_DPDL_FAILED = 112 /* a parameter could not be set, or the parameter file could not be read */
};

/* A driver parameter that could not be set. */
typedef struct BOE_PARAM_RESULT {
    char paramEntry[32]; /* "name=value", cut after 32 characters; a text of this length has no terminating NUL */
    int32_t status;      /* the status of RM_SetDriverParam() */
} BOE_PARAM_RESULT;

/* The record that a callback receives. */
typedef struct BOE_CALLBACK_RECORD {
    HBA_NAME hbaAddress; /* the WWPN of the port */
    uint8_t reserved[12];
    char hostName[128]; /* as in the BOE_BATCH_ARG of the port */
    union {
        int32_t status;         /* in a firmware job: an RM_STATUS */
        BOE_PARAM_RESULT param; /* in a parameter job */
    };
} BOE_CALLBACK_RECORD;

static_assert(sizeof(BOE_CALLBACK_RECORD) == 184 && offsetof(BOE_CALLBACK_RECORD, hostName) == 20 &&
                  offsetof(BOE_CALLBACK_RECORD, status) == 148,
              "a caller's format");

/**
 * Receives the progress of a job.
 *
 * The library calls the function on its own threads, on several of them at the same time. The function may call all
 * functions of this header. But in a call of BOE_PreExecuteBatchJob(), `wait` must be 0.
 *
 * @param reason What has happened, for example BOE_CB_FWDL_SUCCESS.
 * @param record The port or host that is concerned. It is valid only until the function returns. It is null for
 *        BOE_CB_JOB_DONE and BOE_CB_PREEXEC_DONE, which concern the whole job.
 * @param userData The pointer that was passed to BOE_RegisterCallBack().
 */
typedef void (*BOE_CALLBACK)(uint32_t jobId, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData);

/* The beginning of a file of driver parameters, whose name usually ends in ".dpv". The parameters follow as text:
 * "name=value,name=value". */
typedef struct BOE_PARAM_FILE_HEADER {
    char magic[4];      /* "DPV" */
    char firstText[16]; /* the library does not use these three texts */
    char secondText[16];
    char thirdText[20];
    char count[8]; /* the number of parameters, as decimal text */
} BOE_PARAM_FILE_HEADER;

static_assert(sizeof(BOE_PARAM_FILE_HEADER) == 64 && offsetof(BOE_PARAM_FILE_HEADER, count) == 56, "in files");

/* ---- Preparing a job ---- */

/**
 * Creates a batch job, which writes one file of firmware or driver parameters to many ports. BOE_AddBatchArg() adds the
 * ports, and BOE_ExecuteBatchJob() starts the job.
 *
 * The library reads the file during this call, and copies a firmware file into the repository of this host, the
 * directory in which it keeps firmware files. If the file cannot be read, the call succeeds all the same, and the
 * callback receives the failures later. Do not change or remove a firmware file before the job is closed, because the
 * library can read it again.
 *
 * @param type BOE_JOB_FIRMWARE, BOE_JOB_DRIVER_PARAMS, or BOE_JOB_CHIP_FIRMWARE for the FCoE chip that some adapters
 *        have.
 * @param fileName Path of the file, depending on `type`:
 *        - Firmware: the call replaces a file of the same name in the repository. A name without a directory means a
 *          file in the working directory, or if there is none, a file that is already in the repository.
 *        - Driver parameters: the file must contain a BOE_PARAM_FILE_HEADER, and then the parameters as text, such as
 *          "lun-queue-depth=30,nodev-tmo=30", without spaces and line breaks. In the header, set `magic` to "DPV", and
 *          `count` to the number of parameters, here "2": the job ignores further ones. The other texts can be empty.
 * @param jobId Receives the id of the job, which all other calls need.
 * @return BOE_RSLT_SUCCESS if the job has been created;
 *         BOE_RSLT_BAD_JOB_TYPE if `type` is unknown;
 *         BOE_RSLT_ADD_JOB_FAILED if a pointer is null, or if the system has no thread for the job.
 */
RM_API BOE_RESULT BOE_CreateBatchJob(int type, const char* fileName, uint32_t* jobId);

/**
 * Sets the callback that receives the progress of a batch job. It replaces the former callback.
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @param callback Null switches the reports off.
 * @param userData Passed to each call of `callback`.
 * @return BOE_RSLT_SUCCESS if the callback has been set;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist.
 */
RM_API BOE_RESULT BOE_RegisterCallBack(uint32_t jobId, BOE_CALLBACK callback, void* userData);

/**
 * Adds a port to a batch job. After BOE_ExecuteBatchJob(), the job writes its firmware or its driver parameters to this
 * port. A port that the job already has is not added again.
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @param port The port with its host: set all fields of the record. The library copies it.
 * @return BOE_RSLT_SUCCESS if the job has the port now;
 *         BOE_RSLT_BUSY if the job is running;
 *         BOE_RSLT_ADD_JOB_FAILED if `port` is null;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist.
 */
RM_API BOE_RESULT BOE_AddBatchArg(uint32_t jobId, const BOE_BATCH_ARG* port);

/* ---- Running a job ---- */

/**
 * Copies the firmware file to the remote hosts of a batch job, but writes nothing to the ports yet.
 *
 * This call is optional, because BOE_ExecuteBatchJob() copies the file if necessary. Parameter jobs copy nothing: for
 * them the call does nothing and returns BOE_RSLT_SUCCESS.
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @param wait Whether the call waits for the end of the copies:
 *        - 0: the call returns at once. The callback receives BOE_CB_COPY_SUCCESS or BOE_CB_COPY_FAILED for each remote
 *          host, and BOE_CB_PREEXEC_DONE at the end. BOE_ExecuteBatchJob() then skips the hosts whose copy has failed.
 *        - Any other value: the call returns when all copies have ended, which can take minutes. If the job is paused,
 *          the call also waits for the end of the pause. The callback receives nothing. If a copy has failed,
 *          BOE_ExecuteBatchJob() later reports BOE_CB_FWDL_FAILED for each port of that host.
 * @return BOE_RSLT_SUCCESS if the copies have started, or if the call has waited for their end. Some copies can have
 *         failed;
 *         BOE_RSLT_NO_HOSTS if the job has no ports;
 *         BOE_RSLT_BUSY if the job is running, or if another firmware job is running whose file has the same name, but
 *         is in another directory. Try again after that job has ended;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist or has been cancelled.
 */
RM_API BOE_RESULT BOE_PreExecuteBatchJob(uint32_t jobId, int wait);

/**
 * Starts to write the firmware or the driver parameters to the ports of a batch job, and returns at once.
 *
 * The callback that BOE_RegisterCallBack() has set for the job receives the result of each port, and BOE_CB_JOB_DONE at
 * the end. The first run of a firmware job also copies the firmware file to the remote hosts, unless
 * BOE_PreExecuteBatchJob() has done so. The job can run again after its end.
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @return BOE_RSLT_SUCCESS if the job has started;
 *         BOE_RSLT_NO_HOSTS if the job has no ports;
 *         BOE_RSLT_BUSY if the job is running, or if another firmware job is running whose file has the same name, but
 *         is in another directory. Try again after that job has ended;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist or has been cancelled.
 */
RM_API BOE_RESULT BOE_ExecuteBatchJob(uint32_t jobId);

/* ---- Interrupting and ending a job ---- */

/**
 * Pauses a batch job, which writes firmware or driver parameters to many ports. BOE_ResumeBatchJob() ends the pause.
 *
 * The call returns at once. The job still finishes the ports that it has begun to write to, but the callback receives
 * their results only after the pause. If the job is not running, you can start it during the pause, but it writes
 * nothing until the pause ends.
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @return BOE_RSLT_SUCCESS if the job is paused;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist.
 */
RM_API BOE_RESULT BOE_PauseBatchJob(uint32_t jobId);

/**
 * Continues a batch job after BOE_PauseBatchJob().
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @return BOE_RSLT_SUCCESS if the job is not paused any more;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist.
 */
RM_API BOE_RESULT BOE_ResumeBatchJob(uint32_t jobId);

/**
 * Cancels a batch job, which writes firmware or driver parameters to many ports. The job cannot run again.
 *
 * The job still finishes the ports that it has begun to write to. The call waits for this, which can take minutes. But
 * if the callback of any job makes the call, it returns at once. To wait for the ports then, call BOE_CloseBatchJob()
 * on another thread.
 *
 * The callback of the cancelled job receives neither the results of these ports nor BOE_CB_JOB_DONE. To be sure that
 * such a port is up to date, write to it again with a new job. On newer adapters, FirmwareVersionOnFlash and
 * ResetNeededState show whether new firmware is written, and waits for a restart (see RmAttributes.h).
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @return BOE_RSLT_SUCCESS if the job has been cancelled;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist.
 */
RM_API BOE_RESULT BOE_CancelBatchJob(uint32_t jobId);

/**
 * Releases a batch job. Call the function for each job, also for a cancelled job. If the job is still running, the call
 * first cancels it like BOE_CancelBatchJob(). The id of the job becomes invalid, and is not used for another job.
 *
 * @param jobId Id of the job, from BOE_CreateBatchJob().
 * @return BOE_RSLT_SUCCESS if the job has been closed;
 *         BOE_RSLT_NO_SUCH_JOB if the job does not exist.
 */
RM_API BOE_RESULT BOE_CloseBatchJob(uint32_t jobId);

#endif
