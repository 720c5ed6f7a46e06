#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "simulation/simhost/Host.h"
#include "simulation/simhost/Setup.h"

namespace fs = std::filesystem;

namespace sim {

// Empty at first, in memory.
static constexpr struct {
    const char* path;
    mode_t mode;
} OWN[] = {
    {"/run", 0755},        {"/tmp", 01777}, {"/dev/shm", 01777}, {"/sys/class", 0755}, {"/sys/bus/pci/drivers", 0755},
    {"/kernel/drv", 0755},
};

// As on the machine at first; changes stay in the host's memory.
static constexpr const char* CHANGEABLE[] = {"/etc", "/opt", "/sbin", "/usr/local", "/var/opt"};

// Where a host keeps the machine's own directories of that kind: a host started inside this one begins with them, too.
// Overlays cannot be stacked deeper than two.
static const fs::path MACHINE = "/run/simhost/machine";

static std::string descriptorPath(int fd)
{
    return "/proc/self/fd/" + std::to_string(fd);
}

static int openPlace(const fs::path& path)
{
    int fd = open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (fd < 0)
        exitWithError("opening " + path.string());
    return fd;
}

static void makeDirectory(const fs::path& path)
{
    std::error_code error;
    fs::create_directories(path, error);
    if (error)
        exitWithError("making " + path.string() + ": " + error.message());
}

static void mountMemory(const char* path, mode_t mode)
{
    if (mount("simhost", path, "tmpfs", MS_NOSUID | MS_NODEV, nullptr) || chmod(path, mode))
        exitWithError(std::string("mounting memory on ") + path);
}

static void bind(int place, const fs::path& target, unsigned long flags = 0)
{
    makeDirectory(target);
    if (mount(descriptorPath(place).c_str(), target.c_str(), nullptr, MS_BIND | flags, nullptr))
        exitWithError("binding " + target.string());
}

static void setAttributes(const char* path, unsigned int reach, uint64_t set, uint64_t clear)
{
    mount_attr attributes{.attr_set = set, .attr_clr = clear};
    if (mount_setattr(AT_FDCWD, path, reach, &attributes, sizeof attributes))
        exitWithError(std::string("protecting ") + path);
}

static void mountChangeable(const char* path, int original)
{
    fs::path name = fs::path(path).relative_path();
    fs::path lower = MACHINE / name;
    fs::path upper = "/run/simhost/changes" / name;
    fs::path work = "/run/simhost/work" / name;
    bind(original, lower);
    makeDirectory(upper);
    makeDirectory(work);
    std::string options = "lowerdir=" + lower.string() + ",upperdir=" + upper.string() + ",workdir=" + work.string();
    if (mount("simhost", path, "overlay", 0, options.c_str()))
        exitWithError(std::string("mounting an overlay on ") + path);
}

// The machine's devices, in a directory of the host's own: so the host can have its own system log, /dev/log.
static void mountDevices()
{
    const int place = openPlace("/dev");
    mountMemory("/dev", 0755);
    for (const fs::directory_entry& entry : fs::directory_iterator(descriptorPath(place))) {
        const fs::path target = "/dev" / entry.path().filename();
        if (target == "/dev/log")
            continue;
        if (entry.is_symlink()) {
            fs::copy_symlink(entry, target);
            continue;
        }
        if (entry.is_directory())
            makeDirectory(target);
        else
            writeFile(target, "", 0600);
        if (mount(entry.path().c_str(), target.c_str(), nullptr, MS_BIND | MS_REC, nullptr))
            exitWithError("binding " + target.string());
    }
    close(place);
}

// The host's root is a directory of its own, with the directories and links of the machine's. So /kernel is made in
// memory; one that the machine has is left out.
int createRoot(const fs::path& builds)
{
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr))
        exitWithError("making the mounts private");
    const int writable = open_tree(AT_FDCWD, builds.c_str(), OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_RECURSIVE);
    if (writable < 0)
        exitWithError("opening " + builds.string());
    // What is bound from here on cannot be changed either, and whoever takes a mount away finds nothing else below it.
    setAttributes("/", AT_RECURSIVE, MOUNT_ATTR_RDONLY, 0);
    setAttributes("/proc", 0, 0, MOUNT_ATTR_RDONLY);  // for the settings of the network

    const fs::path stage = "/tmp";
    const fs::path folder = fs::current_path();
    std::vector<std::pair<fs::directory_entry, int>> entries;
    for (const fs::directory_entry& entry : fs::directory_iterator("/"))
        if (entry.path() != "/kernel" && (entry.is_symlink() || entry.is_directory()))
            entries.emplace_back(entry, entry.is_symlink() ? -1 : openPlace(entry));

    mountMemory(stage.c_str(), 0755);
    if (mount(nullptr, stage.c_str(), nullptr, MS_UNBINDABLE, nullptr))  // or it would cover what lies below it
        exitWithError("keeping the new root to itself");
    for (const auto& [entry, place] : entries) {
        const fs::path target = stage / entry.path().filename();
        if (place < 0) {
            fs::copy_symlink(entry, target);
            continue;
        }
        bind(place, target, MS_REC);
        close(place);
    }
    makeDirectory(stage / "kernel/drv");
    // It is laid over the old root, or programs would find their own paths below the stage. Through /proc a way would
    // lead from there to the machine's own mounts.
    if (umount2("/proc", MNT_DETACH) || chdir(stage.c_str()) || mount(".", "/", nullptr, MS_MOVE, nullptr) ||
        chroot(".") || chdir(folder.c_str()))
        exitWithError("entering the new root");
    return writable;
}

void createOwnDirectory(const fs::path& path)
{
    fs::path place;
    for (const fs::path& name : path) {
        place /= name;
        if (fs::is_symlink(place) && access(place.c_str(), W_OK))  // to the machine's, or to nothing
            fs::remove(place);
        makeDirectory(place);
    }
}

void createDirectories(const fs::path& project, const fs::path& builds, int writable)
{
    const int projectPlace = openPlace(project), buildPlace = openPlace(buildFolder());
    std::vector<int> originals;
    for (const char* path : CHANGEABLE) {
        fs::path kept = MACHINE / fs::path(path).relative_path();
        originals.push_back(openPlace(fs::exists(kept) ? kept : fs::path(path)));
    }

    mountDevices();
    for (const auto& own : OWN)
        mountMemory(own.path, own.mode);
    for (size_t i = 0; i < originals.size(); ++i)
        mountChangeable(CHANGEABLE[i], originals[i]);
    writeFile("/run/simhost/events", "1\n", 0644);
    if (mount("/run/simhost/events", DEVICE_EVENT_COUNT_FILE, nullptr, MS_BIND, nullptr))
        exitWithError(std::string("binding ") + DEVICE_EVENT_COUNT_FILE);
    // Last, since the directories above may have hidden them.
    bind(projectPlace, project, MS_REC);
    makeDirectory(builds);
    if (move_mount(writable, "", AT_FDCWD, builds.c_str(), MOVE_MOUNT_F_EMPTY_PATH))
        exitWithError("mounting " + builds.string());

    bind(buildPlace, BUILD_DIR);  // as all else it was made read-only

    close(writable);
    close(projectPlace);
    close(buildPlace);
    for (int original : originals)
        close(original);
}

}  // namespace sim
