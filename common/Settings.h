// Reads and writes the settings files, and provides the paths of the installed files.
//
// A settings file contains lines "key:value". If a key has several lines, the first one is used.
//
// A line also sets all longer keys that begin with its key: "Log:x" also sets "LogFilePath". Keep this unusual rule,
// because existing files may depend on it.
#pragma once

#include "RmTypes.h"

#define SETTINGS_DIR "/etc/dovove/vorevuzad/"
#define MAIN_SETTINGS_FILE SETTINGS_DIR "dovoveRMConfig"
#define DISC_SETTINGS_FILE SETTINGS_DIR "dovoveDiscConfig"
#define PREF_SETTINGS_FILE SETTINGS_DIR "dovoveRMPref"
#define OPTIONS_SETTINGS_FILE SETTINGS_DIR "dovoveRMOptions"
#define SECRET_SETTINGS_FILE SETTINGS_DIR "dovoveRMKeys"  // keys for encryption, see Secrets.h

// The size of all buffers for texts that callers pass, unless the function has a parameter for the size.
constexpr int TEXT_BUFFER_SIZE = 256;

// Reads the value of a key, or an empty text if this fails. Returns
//   RM_STATUS_OK,
//   RM_STATUS_ERROR_READING_RESOURCE if the key is missing,
//   RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be read,
//   RM_STATUS_ERROR_BUFFER_ALLOC if there is no buffer.
RM_API RM_STATUS getKeyValue(const char* path, const char* key, char* value, int size);
// Appends a line for a key. An existing value remains in effect (see replaceKeyValue()). Returns
// RM_STATUS_ERROR_OPENING_RESOURCE if the file cannot be changed, or if the line would contain a line end or more than
// 254 characters.
RM_API RM_STATUS setKeyValue(const char* path, const char* key, const char* value);
// Replaces all lines of a key, or appends a line if there is none. Keeps the owner, the mode and the access list of the
// file. Returns the same codes as setKeyValue().
RM_API RM_STATUS replaceKeyValue(const char* path, const char* key, const char* value);

// These functions read and write the main settings file. A missing setting is set to its default. If the functions
// fail, they return RM_STATUS_ERROR_OPENING_RESOURCE.
RM_API RM_STATUS getInstallDirPath(char* path);
RM_API RM_STATUS getOptDirPath(char* path);
RM_API RM_STATUS getLogFilePath(char* path);
RM_API RM_STATUS getIniFilePath(char* path);
RM_API RM_STATUS getRepository(char* path);
RM_API RM_STATUS getServerOperatingMode(uint32_t* enabled);
// Reads whether secure management is enabled in the settings. This process may still use an older setting, which it
// read when the library was started: see getSecureEnabled().
RM_STATUS getSecurityMode_Lin(uint32_t* enabled);
RM_API RM_STATUS getManagementHostMode(uint32_t* enabled);
RM_API RM_STATUS getExclusiveHostMgmnt(uint32_t* enabled);
RM_API RM_STATUS getMgmntHostIpAddress(char* address);
RM_API RM_STATUS setManagementHostMode(const uint32_t* enabled);
RM_API RM_STATUS setExclusiveHostMgmnt(const uint32_t* enabled);
RM_API RM_STATUS setMgmntHostIpAddress(const char* address);

// Reads the TCP port of the agents. *port is DEFAULT_OOB_PORT if no valid port is set. Returns
//   RM_STATUS_OK,
//   RM_STATUS_ERROR_READING_RESOURCE if the port is not set,
//   RM_STATUS_ERROR_FILE_NOT_FOUND if the file cannot be read,
//   RM_STATUS_ERROR_CNA_MAXIMUM if the number is not allowed.
RM_API RM_STATUS getTcpPortNumber(uint16_t* port);

// The paths of the installed files. The start of the library sets gInstallDir and gOptDir. After that, initDirPaths()
// sets the other paths.
RM_API_DATA char gInstallDir[256];
RM_API_DATA char gOptDir[256];
RM_API_DATA char DIREZE_INSTALL_DIR[256];
RM_API_DATA char VAR_OPT_PATH[256];
RM_API_DATA char DIREZE_JRE_DIR[256];
RM_API_DATA char DIREZE_CONFIG_DIR[256];
RM_API_DATA char DIREZE_MISC_DIR[256];
RM_API_DATA char FLOCK_SEMAPHORE_DIRECTORY[256];
RM_API_DATA char START_VOREVUZAD_GUI[256];
RM_API_DATA char DIREZE_BIN_DIR[256];
RM_API_DATA char DIREZE_SCRIPTS_DIR[256];
RM_API_DATA char FRFC_SCRIPTS_DIR[256];
RM_API_DATA char START_VOREVUZAD[256];
RM_API_DATA char STOP_VOREVUZAD[256];
RM_API_DATA char START_VAREZUDEROZUV[256];
RM_API_DATA char LOG_DIR_DEFAULT[256];
RM_API_DATA char DUMP_PATH_DEFAULT[256];
RM_API_DATA char LOG_FILE_PATH_DEFAULT[256];
RM_API_DATA char CNABOARDMGMT_FILE_DEFAULT[256];
RM_API_DATA char FEATUREMGMT_FILE_DEFAULT[256];
RM_API_DATA char WWNMGMT_FILE_DEFAULT[256];
RM_API_DATA char LOCKFILE_SEM[64];
RM_API_DATA char HBAHOST_LOCK_SEM[64];
RM_API_DATA char CONVERT_CONF_FILE_SH[64];
RM_API_DATA char INI_FILE_PATH_ROFS[256];
RM_API_DATA char LOG_FILE_PATH_ROFS[256];
RM_API_DATA char DUMP_PATH_ROFS[256];
RM_API_DATA char clientRepository[256];
RM_API_DATA char REP_DIR_DEFAULT[256];

RM_API int initDirPaths(void);  // always returns 0
// Returns whether the root file system is mounted read-only. The process checks this only once.
RM_API bool IsReadOnlyFS(void);

// Splits a path: "/a/b/fw.all" into "/a/b/", "fw" and ".all". Parts that are missing are empty.
RM_API void splitpath(const char* path, char* directory, char* name, char* extension);
// Returns the path of a firmware file in the repository. Blanks in its name are replaced by "_". If the root file
// system is read-only, the function returns the path of the source.
RM_API void GenerateRepositoryNameUNIX(const char* source, char* path);
RM_API void GenerateRepositoryNameA(const char* source, char* path);        // calls GenerateRepositoryNameUNIX()
RM_API void GenerateRepositoryNameW(const wchar_t* source, wchar_t* path);  // not supported: does nothing
RM_API RM_STATUS GetAppInstallDirA(char* path, uint32_t size);              // always returns RM_STATUS_OK
RM_API RM_STATUS GetAppInstallDirW(wchar_t* path, uint32_t size);  // always returns RM_STATUS_ERROR_NO_INSTALL_DIR

// Sleeps for the whole time, even if the program receives signals.
RM_API void riz_usleep(uint32_t microseconds);
constexpr uint32_t ONE_SECOND = 1'000'000;
