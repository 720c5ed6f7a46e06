#include <fcntl.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "platform/simhost/Setup.h"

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

// Where a host keeps the machine's own directories of that kind, which nobody can change there: a host started inside
// this one begins with them, too. Overlays cannot be stacked deeper than two.
static const fs::path MACHINE = "/run/simhost/machine";

static std::string descriptorPath(int fd)
{
    return "/proc/self/fd/" + std::to_string(fd);
}

static int openPlace(const fs::path& path)
{
    int fd = open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (fd < 0)
        fail("opening " + path.string());
    return fd;
}

static void makeDirectory(const fs::path& path)
{
    std::error_code error;
    fs::create_directories(path, error);
    if (error)
        fail("making " + path.string() + ": " + error.message());
}

static void mountMemory(const char* path, mode_t mode)
{
    if (mount("simhost", path, "tmpfs", MS_NOSUID | MS_NODEV, nullptr) || chmod(path, mode))
        fail(std::string("mounting memory on ") + path);
}

static void bind(int place, const fs::path& target, unsigned long flags = 0)
{
    makeDirectory(target);
    if (mount(descriptorPath(place).c_str(), target.c_str(), nullptr, MS_BIND | flags, nullptr))
        fail("binding " + target.string());
}

static void mountChangeable(const char* path, int original)
{
    fs::path name = fs::path(path).relative_path();
    fs::path lower = MACHINE / name;
    fs::path upper = "/run/simhost/changes" / name;
    fs::path work = "/run/simhost/work" / name;
    bind(original, lower);
    if (mount(nullptr, lower.c_str(), nullptr, MS_REMOUNT | MS_BIND | MS_RDONLY, nullptr))
        fail("protecting " + lower.string());
    makeDirectory(upper);
    makeDirectory(work);
    std::string options = "lowerdir=" + lower.string() + ",upperdir=" + upper.string() + ",workdir=" + work.string();
    if (mount("simhost", path, "overlay", 0, options.c_str()))
        fail(std::string("mounting an overlay on ") + path);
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
            fail("binding " + target.string());
    }
    close(place);
}

// The host's root is a directory of its own, with the directories and links of the machine's. So /kernel is made in
// memory; one that the machine has is left out.
void makeRoot()
{
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr))
        fail("making the mounts private");
    if (fs::exists("/kernel/drv"))  // this host is started inside another
        return;

    const fs::path stage = "/tmp";
    const fs::path folder = fs::current_path();
    std::vector<std::pair<fs::directory_entry, int>> entries;
    for (const fs::directory_entry& entry : fs::directory_iterator("/"))
        if (entry.path() != "/kernel" && (entry.is_symlink() || entry.is_directory()))
            entries.emplace_back(entry, entry.is_symlink() ? -1 : openPlace(entry));

    mountMemory(stage.c_str(), 0755);
    if (mount(nullptr, stage.c_str(), nullptr, MS_UNBINDABLE, nullptr))  // or it would cover what lies below it
        fail("keeping the new root to itself");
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
    // It is laid over the old root, or programs would find their own paths below the stage.
    if (chdir(stage.c_str()) || mount(".", "/", nullptr, MS_MOVE, nullptr) || chroot(".") || chdir(folder.c_str()))
        fail("entering the new root");
}

static bool isBelow(const fs::path& path, const fs::path& directory)
{
    return std::mismatch(directory.begin(), directory.end(), path.begin(), path.end()).first == directory.end();
}

static bool isHidden(const fs::path& path)
{
    for (const auto& own : OWN)
        if (isBelow(path, own.path))
            return true;
    for (const char* changeable : CHANGEABLE)
        if (isBelow(path, changeable))
            return true;
    return false;
}

void makeOwnDirectory(const fs::path& path)
{
    if (const fs::path real = fs::weakly_canonical(path); !isHidden(real)) {
        errno = 0;
        fail(path.string() + " leads to " + real.string() + ", which is the machine's");
    }
    makeDirectory(path);
}

void makeDirectories(const fs::path& project)
{
    int projectPlace = openPlace(project);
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
    if (isHidden(project))
        bind(projectPlace, project, MS_REC);

    close(projectPlace);
    for (int original : originals)
        close(original);
}

}  // namespace sim
