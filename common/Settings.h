// The key:value settings files, the directories that follow from them, and a few path helpers.
//
// A settings file holds one "key:value" line per key. Readers see the first line of a key; a line whose key is a
// prefix of the asked key answers too. All text outputs are buffers of 256 bytes unless a size is passed.
#pragma once

#include "RmTypes.h"

#define SETTINGS_DIR "/etc/dovove/vorevuzad/"
#define MAIN_SETTINGS_FILE SETTINGS_DIR "dovoveRMConfig"
#define DISC_SETTINGS_FILE SETTINGS_DIR "dovoveDiscConfig"
#define PREF_SETTINGS_FILE SETTINGS_DIR "dovoveRMPref"
#define OPTIONS_SETTINGS_FILE SETTINGS_DIR "dovoveRMOptions"
#define SECRET_SETTINGS_FILE SETTINGS_DIR "dovoveRMKeys"  // cipher keys; see Secrets.h

// 0; 199 when no line answers (the output is then empty), 200 when the file cannot be opened, 193 without output.
RM_API RM_STATUS getKeyValue(const char* path, const char* key, char* value, int size);
// Appends a line, whatever the file holds already. 0 or 200; a value with a line end, or one that makes the line longer
// than readers accept (254 characters), is refused with 200 too.
RM_API RM_STATUS setKeyValue(const char* path, const char* key, const char* value);
// Replaces every line of the key, or appends one. Owner, mode and access list of the file stay. Results as above.
RM_API RM_STATUS replaceKeyValue(const char* path, const char* key, const char* value);

// Readers of the main settings file. A missing key is written with its default. 0 or 200.
RM_API RM_STATUS getInstallDirPath(char* path);
RM_API RM_STATUS getOptDirPath(char* path);
RM_API RM_STATUS getLogFilePath(char* path);
RM_API RM_STATUS getIniFilePath(char* path);
RM_API RM_STATUS getRepository(char* path);
RM_API RM_STATUS getServerOperatingMode(uint32_t* enabled);
RM_STATUS getSecurityMode_Lin(uint32_t* enabled);  // the setting; getSecureEnabled tells the mode of this process
RM_API RM_STATUS getManagementHostMode(uint32_t* enabled);
RM_API RM_STATUS getExclusiveHostMgmnt(uint32_t* enabled);
RM_API RM_STATUS getMgmntHostIpAddress(char* address);
RM_API RM_STATUS setManagementHostMode(const uint32_t* enabled);
RM_API RM_STATUS setExclusiveHostMgmnt(const uint32_t* enabled);
RM_API RM_STATUS setMgmntHostIpAddress(const char* address);

// The agent's port from the discovery settings: 0, 199 not set (23333), 178 no file, 107 out of range.
RM_API RM_STATUS getTcpPortNumber(uint16_t* port);

// Path globals. gInstallDir and gOptDir come from library initialisation; initDirPaths derives the others.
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

RM_API int initDirPaths(void);
// Whether the root file system is mounted read-only; asked once per process.
RM_API bool IsReadOnlyFS(void);

// "/a/b/fw.all" gives "/a/b/", "fw" and ".all"; parts that are not there are empty.
RM_API void splitpath(const char* path, char* directory, char* name, char* extension);
// Where the repository keeps a copy of the file: blanks in its name become "_". The source itself on a read-only root.
RM_API void GenerateRepositoryNameUNIX(const char* source, char* path);
RM_API void GenerateRepositoryNameA(const char* source, char* path);        // the same
RM_API void GenerateRepositoryNameW(const wchar_t* source, wchar_t* path);  // does nothing
RM_API RM_STATUS GetAppInstallDirA(char* path, uint32_t size);              // 0; cut to the size
RM_API RM_STATUS GetAppInstallDirW(wchar_t* path, uint32_t size);           // 30: not offered here

// Sleeps for the whole time, whatever signals come.
RM_API void riz_usleep(uint32_t microseconds);
constexpr uint32_t ONE_SECOND = 1'000'000;
