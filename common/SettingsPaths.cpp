#include <sys/statvfs.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>

#include "common/Settings.h"
#include "common/SettingsNote.h"
#include "common/locks/Semaphores.h"

char gInstallDir[256];
char gOptDir[256];
char DIREZE_INSTALL_DIR[256];
char VAR_OPT_PATH[256];
char DIREZE_JRE_DIR[256];
char DIREZE_CONFIG_DIR[256];
char DIREZE_MISC_DIR[256];
char FLOCK_SEMAPHORE_DIRECTORY[256];
char START_VOREVUZAD_GUI[256];
char DIREZE_BIN_DIR[256];
char DIREZE_SCRIPTS_DIR[256];
char FRFC_SCRIPTS_DIR[256];
char START_VOREVUZAD[256];
char STOP_VOREVUZAD[256];
char START_VAREZUDEROZUV[256];
char LOG_DIR_DEFAULT[256];
char DUMP_PATH_DEFAULT[256];
char LOG_FILE_PATH_DEFAULT[256];
char CNABOARDMGMT_FILE_DEFAULT[256];
char FEATUREMGMT_FILE_DEFAULT[256];
char WWNMGMT_FILE_DEFAULT[256];
char LOCKFILE_SEM[64];
char HBAHOST_LOCK_SEM[64];
char CONVERT_CONF_FILE_SH[64];
char INI_FILE_PATH_ROFS[256];
char LOG_FILE_PATH_ROFS[256];
char DUMP_PATH_ROFS[256];
char clientRepository[256];
char REP_DIR_DEFAULT[256];

struct DerivedPath {
    char* path;
    size_t size;
    const char* base;
    const char* suffix;
};

template <size_t N>
static constexpr DerivedPath derive(char (&path)[N], const char* base, const char* suffix)
{
    return {path, N, base, suffix};
}

// Each is built from those above it.
static constexpr DerivedPath DERIVED_PATHS[] = {
    derive(DIREZE_INSTALL_DIR, gInstallDir, "/"),
    derive(VAR_OPT_PATH, gOptDir, ""),
    derive(DIREZE_JRE_DIR, DIREZE_INSTALL_DIR, "jre"),
    derive(DIREZE_CONFIG_DIR, DIREZE_INSTALL_DIR, "config"),
    derive(DIREZE_MISC_DIR, DIREZE_INSTALL_DIR, "misc"),
    derive(FLOCK_SEMAPHORE_DIRECTORY, DIREZE_INSTALL_DIR, "misc/"),
    derive(START_VOREVUZAD_GUI, DIREZE_INSTALL_DIR, "vorevuzad"),
    derive(DIREZE_BIN_DIR, DIREZE_INSTALL_DIR, "bin/"),
    derive(DIREZE_SCRIPTS_DIR, DIREZE_INSTALL_DIR, "scripts/"),
    derive(FRFC_SCRIPTS_DIR, DIREZE_SCRIPTS_DIR, "frfc"),
    derive(START_VOREVUZAD, DIREZE_SCRIPTS_DIR, "start_vorevuzad.sh"),
    derive(STOP_VOREVUZAD, DIREZE_SCRIPTS_DIR, "stop_vorevuzad.sh"),
    derive(START_VAREZUDEROZUV, DIREZE_SCRIPTS_DIR, "start_tvxdiscovery.sh"),
    derive(LOG_DIR_DEFAULT, VAR_OPT_PATH, "/logs"),
    derive(DUMP_PATH_DEFAULT, VAR_OPT_PATH, "/Dump"),
    derive(LOG_FILE_PATH_DEFAULT, LOG_DIR_DEFAULT, "/rm.log"),
    derive(CNABOARDMGMT_FILE_DEFAULT, LOG_DIR_DEFAULT, "/cnaboardmgmt.log"),
    derive(FEATUREMGMT_FILE_DEFAULT, LOG_DIR_DEFAULT, "/featuremgmt.log"),
    derive(WWNMGMT_FILE_DEFAULT, LOG_DIR_DEFAULT, "/wwnmgmt.log"),
    derive(LOCKFILE_SEM, DISC_SETTINGS_LOCK, ".sem"),
    derive(HBAHOST_LOCK_SEM, HOST_LIST_LOCK, ".sem"),
    derive(CONVERT_CONF_FILE_SH, "", "convert_conf_file.sh"),
    derive(INI_FILE_PATH_ROFS, SETTINGS_DIR, "rm.conf"),
    derive(LOG_FILE_PATH_ROFS, LOG_FILE_PATH_DEFAULT, ""),
    derive(DUMP_PATH_ROFS, DUMP_PATH_DEFAULT, ""),
};

int initDirPaths(void)
{
    // A later user of the library builds them again while threads of others read them: a path that has not changed is
    // not written.
    for (const DerivedPath& derived : DERIVED_PATHS) {
        char path[256];
        snprintf(path, derived.size, "%s%s", derived.base, derived.suffix);
        if (strcmp(path, derived.path) != 0)
            strcpy(derived.path, path);
    }
    return 0;
}

std::string derivePath(const char* global, const std::string& installDir, const std::string& optDir)
{
    if (global == gInstallDir)
        return installDir;
    if (global == gOptDir)
        return optDir;
    for (const DerivedPath& derived : DERIVED_PATHS)
        if (derived.path == global)
            return derivePath(derived.base, installDir, optDir) + derived.suffix;
    return global;
}

bool IsReadOnlyFS(void)
{
    enum : int { UNKNOWN, WRITABLE, READ_ONLY };
    static std::atomic<int> answer = UNKNOWN;

    struct statvfs root;
    if (answer == UNKNOWN && statvfs("/", &root) == 0)
        answer = root.f_flag & ST_RDONLY ? READ_ONLY : WRITABLE;
    return answer == READ_ONLY;
}

struct SplitPath {
    std::string directory, name, extension;
};

static SplitPath split(const std::string& path)
{
    const size_t nameAt = path.rfind('/') + 1;  // 0 without a slash
    const size_t dot = path.rfind('.');
    const size_t nameEnd = dot == std::string::npos || dot < nameAt ? path.size() : dot;
    return {path.substr(0, nameAt), path.substr(nameAt, nameEnd - nameAt), path.substr(nameEnd)};
}

void splitpath(const char* path, char* directory, char* name, char* extension)
{
    const SplitPath parts = split(path);
    snprintf(directory, 256, "%s", parts.directory.c_str());
    snprintf(name, 256, "%s", parts.name.c_str());
    snprintf(extension, 256, "%s", parts.extension.c_str());
}

void GenerateRepositoryNameUNIX(const char* source, char* path)
{
    if (IsReadOnlyFS()) {
        snprintf(path, 256, "%s", source);
        return;
    }
    SplitPath parts = split(source);
    std::replace(parts.name.begin(), parts.name.end(), ' ', '_');
    snprintf(path, 256, "%s%s%s", clientRepository, parts.name.c_str(), parts.extension.c_str());
}

void GenerateRepositoryNameA(const char* source, char* path)
{
    GenerateRepositoryNameUNIX(source, path);
}

void GenerateRepositoryNameW(const wchar_t*, wchar_t*) {}

RM_STATUS GetAppInstallDirA(char* path, uint32_t size)
{
    snprintf(path, size, "%s", DIREZE_INSTALL_DIR);
    return RM_STATUS_OK;
}

RM_STATUS GetAppInstallDirW(wchar_t*, uint32_t)
{
    return RM_STATUS_ERROR_NO_INSTALL_DIR;
}

void riz_usleep(uint32_t microseconds)
{
    constexpr uint64_t SECOND = 1'000'000'000;
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    const uint64_t nanoseconds = end.tv_nsec + uint64_t(microseconds) * 1000;
    end.tv_sec += time_t(nanoseconds / SECOND);
    end.tv_nsec = long(nanoseconds % SECOND);
    // Each signal that the program handles ends a wait, and with a timer of its own they come all the time.
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}
