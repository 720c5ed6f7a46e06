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

// A path variable of Settings.h. Its value is the path `base`, followed by the suffix.
struct DerivedPath {
    char* path;
    size_t size;
    const char* base;
    const char* suffix;
};

template <size_t N>
static constexpr DerivedPath definePathWithBaseAndSuffix(char (&path)[N], const char* base, const char* suffix)
{
    return {path, N, base, suffix};
}

// initDirPaths() computes the paths in this order. So if a path begins with another path of this table, the other path
// must stand first.
static constexpr DerivedPath DERIVED_PATHS[] = {
    definePathWithBaseAndSuffix(DIREZE_INSTALL_DIR, gInstallDir, "/"),
    definePathWithBaseAndSuffix(VAR_OPT_PATH, gOptDir, ""),
    definePathWithBaseAndSuffix(DIREZE_JRE_DIR, DIREZE_INSTALL_DIR, "jre"),
    definePathWithBaseAndSuffix(DIREZE_CONFIG_DIR, DIREZE_INSTALL_DIR, "config"),
    definePathWithBaseAndSuffix(DIREZE_MISC_DIR, DIREZE_INSTALL_DIR, "misc"),
    definePathWithBaseAndSuffix(FLOCK_SEMAPHORE_DIRECTORY, DIREZE_INSTALL_DIR, "misc/"),
    definePathWithBaseAndSuffix(START_VOREVUZAD_GUI, DIREZE_INSTALL_DIR, "vorevuzad"),
    definePathWithBaseAndSuffix(DIREZE_BIN_DIR, DIREZE_INSTALL_DIR, "bin/"),
    definePathWithBaseAndSuffix(DIREZE_SCRIPTS_DIR, DIREZE_INSTALL_DIR, "scripts/"),
    definePathWithBaseAndSuffix(FRFC_SCRIPTS_DIR, DIREZE_SCRIPTS_DIR, "frfc"),
    definePathWithBaseAndSuffix(START_VOREVUZAD, DIREZE_SCRIPTS_DIR, "start_vorevuzad.sh"),
    definePathWithBaseAndSuffix(STOP_VOREVUZAD, DIREZE_SCRIPTS_DIR, "stop_vorevuzad.sh"),
    definePathWithBaseAndSuffix(START_VAREZUDEROZUV, DIREZE_SCRIPTS_DIR, "start_tvxdiscovery.sh"),
    definePathWithBaseAndSuffix(LOG_DIR_DEFAULT, VAR_OPT_PATH, "/logs"),
    definePathWithBaseAndSuffix(DUMP_PATH_DEFAULT, VAR_OPT_PATH, "/Dump"),
    definePathWithBaseAndSuffix(LOG_FILE_PATH_DEFAULT, LOG_DIR_DEFAULT, "/rm.log"),
    definePathWithBaseAndSuffix(CNABOARDMGMT_FILE_DEFAULT, LOG_DIR_DEFAULT, "/cnaboardmgmt.log"),
    definePathWithBaseAndSuffix(FEATUREMGMT_FILE_DEFAULT, LOG_DIR_DEFAULT, "/featuremgmt.log"),
    definePathWithBaseAndSuffix(WWNMGMT_FILE_DEFAULT, LOG_DIR_DEFAULT, "/wwnmgmt.log"),
    definePathWithBaseAndSuffix(LOCKFILE_SEM, DISC_SETTINGS_LOCK, ".sem"),
    definePathWithBaseAndSuffix(HBAHOST_LOCK_SEM, HOST_LIST_LOCK, ".sem"),
    definePathWithBaseAndSuffix(CONVERT_CONF_FILE_SH, "", "convert_conf_file.sh"),
    definePathWithBaseAndSuffix(INI_FILE_PATH_ROFS, SETTINGS_DIR, "rm.conf"),
    definePathWithBaseAndSuffix(LOG_FILE_PATH_ROFS, LOG_FILE_PATH_DEFAULT, ""),
    definePathWithBaseAndSuffix(DUMP_PATH_ROFS, DUMP_PATH_DEFAULT, ""),
};

// Computes all paths that depend on gInstallDir and gOptDir.
int initDirPaths(void)
{
    // This function can run again while other threads read the paths. So it writes only the paths that have changed.
    for (const DerivedPath& derived : DERIVED_PATHS) {
        char path[256];
        snprintf(path, derived.size, "%s%s", derived.base, derived.suffix);
        if (strcmp(path, derived.path) != 0)
            strcpy(derived.path, path);
    }
    return 0;
}

std::string computePathFromBaseDirectories(const char* global, const std::string& installDir, const std::string& optDir)
{
    // `global` is one of the path variables above. The function compares its address, and not its text.
    if (global == gInstallDir)
        return installDir;
    if (global == gOptDir)
        return optDir;
    for (const DerivedPath& derived : DERIVED_PATHS)
        if (derived.path == global)
            return computePathFromBaseDirectories(derived.base, installDir, optDir) + derived.suffix;
    return global;  // this path does not depend on the two directories
}

bool IsReadOnlyFS(void)
{
    enum : int { UNKNOWN, WRITABLE, READ_ONLY };
    static std::atomic<int> state = UNKNOWN;

    struct statvfs root;
    if (state == UNKNOWN && statvfs("/", &root) == 0)
        state = root.f_flag & ST_RDONLY ? READ_ONLY : WRITABLE;
    return state == READ_ONLY;
}

struct SplitPath {
    std::string directory, name, extension;
};

static SplitPath parsePath(const std::string& path)
{
    const size_t nameStart = path.rfind('/') + 1;  // 0 if there is no slash
    const size_t dot = path.rfind('.');
    const size_t nameEnd = dot == std::string::npos || dot < nameStart ? path.size() : dot;
    return {path.substr(0, nameStart), path.substr(nameStart, nameEnd - nameStart), path.substr(nameEnd)};
}

void splitpath(const char* path, char* directory, char* name, char* extension)
{
    const SplitPath parts = parsePath(path);
    snprintf(directory, TEXT_BUFFER_SIZE, "%s", parts.directory.c_str());
    snprintf(name, TEXT_BUFFER_SIZE, "%s", parts.name.c_str());
    snprintf(extension, TEXT_BUFFER_SIZE, "%s", parts.extension.c_str());
}

// Returns the path that a firmware file gets when it is copied to the repository.
void GenerateRepositoryNameUNIX(const char* source, char* path)
{
    if (IsReadOnlyFS()) {  // there is no repository, so the file is used in its own place
        snprintf(path, TEXT_BUFFER_SIZE, "%s", source);
        return;
    }
    SplitPath parts = parsePath(source);
    std::replace(parts.name.begin(), parts.name.end(), ' ', '_');
    snprintf(path, TEXT_BUFFER_SIZE, "%s%s%s", clientRepository, parts.name.c_str(), parts.extension.c_str());
}

void GenerateRepositoryNameA(const char* source, char* path)
{
    GenerateRepositoryNameUNIX(source, path);
}

void GenerateRepositoryNameW(const wchar_t*, wchar_t*)
{
    // Wide texts are not supported. The buffer of the caller does not change.
}

RM_STATUS GetAppInstallDirA(char* path, uint32_t size)
{
    snprintf(path, size, "%s", DIREZE_INSTALL_DIR);
    return RM_STATUS_OK;
}

RM_STATUS GetAppInstallDirW(wchar_t*, uint32_t)
{
    return RM_STATUS_ERROR_NO_INSTALL_DIR;  // wide texts are not supported
}

void riz_usleep(uint32_t microseconds)
{
    constexpr uint64_t NANOSECONDS_PER_SECOND = 1'000'000'000;
    timespec end;
    clock_gettime(CLOCK_MONOTONIC, &end);
    const uint64_t nanoseconds = end.tv_nsec + uint64_t(microseconds) * 1000;
    end.tv_sec += time_t(nanoseconds / NANOSECONDS_PER_SECOND);
    end.tv_nsec = long(nanoseconds % NANOSECONDS_PER_SECOND);
    // Each signal that the program handles interrupts the wait. Programs with a timer receive signals all the time.
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &end, nullptr) == EINTR) {
    }
}
