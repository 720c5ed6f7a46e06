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

// Folders that are empty when the host starts. Their files exist only in memory.
static constexpr struct {
    const char* path;
    mode_t mode;
} EMPTY_FOLDERS[] = {
    {"/run", 0755},        {"/tmp", 01777}, {"/dev/shm", 01777}, {"/sys/class", 0755}, {"/sys/bus/pci/drivers", 0755},
    {"/kernel/drv", 0755},
};

// Folders that contain the files of the real machine when the simulated host starts. The simulated host can change
// these files, but the changes exist only in memory.
static constexpr const char* OVERLAY_FOLDERS[] = {"/etc", "/opt", "/sbin", "/usr/local", "/var/opt"};

// In this folder, the simulated host mounts the unchanged OVERLAY_FOLDERS of the real machine. Hosts inside this host
// create their overlays from them, because the kernel allows at most two overlays on top of each other.
static const fs::path ORIGINAL_FOLDERS = "/run/simhost/machine";

static std::string descriptorPath(int fd)
{
    return "/proc/self/fd/" + std::to_string(fd);
}

static int openFolder(const fs::path& path)
{
    int fd = open(path.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC);
    if (fd < 0)
        exitWithError("cannot open " + path.string());
    return fd;
}

static void createFolder(const fs::path& path)
{
    std::error_code error;
    fs::create_directories(path, error);
    if (error)
        exitWithError("cannot create " + path.string() + ": " + error.message());
}

static void mountTmpfs(const char* path, mode_t mode)
{
    if (mount("simhost", path, "tmpfs", MS_NOSUID | MS_NODEV, nullptr) || chmod(path, mode))
        exitWithError(std::string("cannot mount a file system in memory on ") + path);
}

// Makes an open folder also visible at the path `target`.
static void mountOpenFolderAt(int folderDescriptor, const fs::path& target, unsigned long flags = 0)
{
    createFolder(target);
    if (mount(descriptorPath(folderDescriptor).c_str(), target.c_str(), nullptr, MS_BIND | flags, nullptr))
        exitWithError("cannot mount " + target.string());
}

static void changeMountAttributes(const char* path, unsigned int flags, mount_attr changes)
{
    if (mount_setattr(AT_FDCWD, path, flags, &changes, sizeof changes))
        exitWithError(std::string("cannot make this folder read-only: ") + path);
}

// Makes all folders of the real machine read-only for the simulated host, except /proc. A user of the host cannot
// change this by unmounting a folder.
static void makeFoldersOfRealMachineReadOnly()
{
    constexpr unsigned int ONLY_THIS_MOUNT = 0;
    changeMountAttributes("/", AT_RECURSIVE, {.attr_set = MOUNT_ATTR_RDONLY});
    // /proc becomes writable again, for changes to the network settings.
    changeMountAttributes("/proc", ONLY_THIS_MOUNT, {.attr_clr = MOUNT_ATTR_RDONLY});
}

// Mounts a folder whose changes exist only in memory. `original` is a descriptor of the original folder.
static void mountOverlay(const char* path, int original)
{
    fs::path name = fs::path(path).relative_path();
    fs::path lower = ORIGINAL_FOLDERS / name;
    fs::path upper = "/run/simhost/changes" / name;
    fs::path work = "/run/simhost/work" / name;
    mountOpenFolderAt(original, lower);
    createFolder(upper);
    createFolder(work);
    std::string options = "lowerdir=" + lower.string() + ",upperdir=" + upper.string() + ",workdir=" + work.string();
    if (mount("simhost", path, "overlay", 0, options.c_str()))
        exitWithError(std::string("cannot mount an overlay on ") + path);
}

// Creates a new folder /dev with the devices of the real machine, but without its system log (/dev/log). So the
// simulated host can have its own system log.
static void createDevFolder()
{
    const int folderDescriptor = openFolder("/dev");
    mountTmpfs("/dev", 0755);
    for (const fs::directory_entry& entry : fs::directory_iterator(descriptorPath(folderDescriptor))) {
        const fs::path target = "/dev" / entry.path().filename();
        if (target == "/dev/log")
            continue;
        if (entry.is_symlink()) {
            fs::copy_symlink(entry, target);
            continue;
        }
        if (entry.is_directory())
            createFolder(target);
        else
            writeFile(target, "", 0600);
        if (mount(entry.path().c_str(), target.c_str(), nullptr, MS_BIND | MS_REC, nullptr))
            exitWithError("cannot mount " + target.string());
    }
    close(folderDescriptor);
}

// Moves the new root to "/". Otherwise, programs would find the prefix /tmp in some of their paths.
static void enterRootFolder(const fs::path& newRoot, const fs::path& currentFolder)
{
    // Programs could reach the folders of the real machine through links in the old /proc. So it is unmounted first.
    if (umount2("/proc", MNT_DETACH) || chdir(newRoot.c_str()) || mount(".", "/", nullptr, MS_MOVE, nullptr) ||
        chroot(".") || chdir(currentFolder.c_str()))
        exitWithError("cannot enter the new root folder");
}

// A folder or a link in the root folder of the machine.
struct RootEntry {
    fs::path path;
    int folderDescriptor;  // NO_FOLDER for a link
};
static constexpr int NO_FOLDER = -1;

static std::vector<RootEntry> openFoldersOfMachine()
{
    std::vector<RootEntry> entries;
    for (const fs::directory_entry& entry : fs::directory_iterator("/"))
        // The host gets its own folder /kernel, even if the machine has a folder with this name.
        if (entry.path() != "/kernel" && (entry.is_symlink() || entry.is_directory()))
            entries.emplace_back(entry, entry.is_symlink() ? NO_FOLDER : openFolder(entry));
    return entries;
}

// Mounts the folders in the new root, and copies the links.
static void addFoldersOfMachine(const fs::path& newRoot, const std::vector<RootEntry>& entries)
{
    for (const RootEntry& entry : entries) {
        const fs::path target = newRoot / entry.path.filename();
        if (entry.folderDescriptor == NO_FOLDER) {
            fs::copy_symlink(entry.path, target);
            continue;
        }
        mountOpenFolderAt(entry.folderDescriptor, target, MS_REC);
        close(entry.folderDescriptor);
    }
}

// Creates a new root folder for the simulated host, with the folders and links of the machine's root folder. The folder
// /kernel/drv is new, because the code for Solaris stores the settings of the driver there.
//
// Returns a descriptor of `allBuilds`, the only folder of the machine to which the simulated host can write.
int createHostRootAndOpenBuildFolder(const fs::path& allBuilds)
{
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr))
        exitWithError("cannot separate the mounts of the host from those of the machine");
    // This folder is opened before all folders become read-only. So it remains writable through the descriptor.
    const int writableBuilds =
        open_tree(AT_FDCWD, allBuilds.c_str(), OPEN_TREE_CLONE | OPEN_TREE_CLOEXEC | AT_RECURSIVE);
    if (writableBuilds < 0)
        exitWithError("cannot open " + allBuilds.string());
    makeFoldersOfRealMachineReadOnly();

    const fs::path newRoot = "/tmp";
    const fs::path currentFolder = fs::current_path();
    const std::vector<RootEntry> entries = openFoldersOfMachine();  // opened now, because the new root hides /tmp
    mountTmpfs(newRoot.c_str(), 0755);
    // The next step copies all mounts of the machine into the new root. MS_UNBINDABLE excludes the new root itself.
    if (mount(nullptr, newRoot.c_str(), nullptr, MS_UNBINDABLE, nullptr))
        exitWithError("cannot exclude the new root from other mounts");
    addFoldersOfMachine(newRoot, entries);
    createFolder(newRoot / "kernel/drv");
    enterRootFolder(newRoot, currentFolder);
    return writableBuilds;
}

void createWritableFolder(const fs::path& path)
{
    // On some machines, a part of the path is a link to a folder that the host can only read. A new folder replaces it.
    fs::path currentPath;
    for (const fs::path& name : path) {
        currentPath /= name;
        const bool leadsToReadOnlyFolder = fs::is_symlink(currentPath) && access(currentPath.c_str(), W_OK) != 0;
        if (leadsToReadOnlyFolder)
            fs::remove(currentPath);
        createFolder(currentPath);
    }
}

// Opens one of the OVERLAY_FOLDERS, without the changes of a simulated host.
static int openOriginalFolder(const char* path)
{
    // This folder exists if this host is started inside another simulated host. The folder at `path` is then an
    // overlay.
    const fs::path original = ORIGINAL_FOLDERS / fs::path(path).relative_path();
    return openFolder(fs::exists(original) ? original : fs::path(path));
}

// `allBuilds` contains all builds of the project. `writableBuilds` is an open descriptor of this folder.
void mountFoldersOfSimulatedHost(const fs::path& project, const fs::path& allBuilds, int writableBuilds)
{
    // Opens all folders first, because the mounts below can hide them.
    const int projectDescriptor = openFolder(project), thisBuildDescriptor = openFolder(getFolderOfThisBuild());
    std::vector<int> originals;
    for (const char* path : OVERLAY_FOLDERS)
        originals.push_back(openOriginalFolder(path));

    createDevFolder();
    for (const auto& folder : EMPTY_FOLDERS)
        mountTmpfs(folder.path, folder.mode);
    for (size_t i = 0; i < originals.size(); ++i)
        mountOverlay(OVERLAY_FOLDERS[i], originals[i]);
    // The simulated host has its own counter for the events of devices.
    writeFile("/run/simhost/events", "1\n", 0644);
    if (mount("/run/simhost/events", DEVICE_EVENT_COUNT_FILE, nullptr, MS_BIND, nullptr))
        exitWithError(std::string("cannot mount ") + DEVICE_EVENT_COUNT_FILE);
    // The folder of the project can be below one of the folders that have just been mounted, for example /tmp. So it
    // must be mounted after them.
    mountOpenFolderAt(projectDescriptor, project, MS_REC);
    // The folders of the real machine are now read-only. Only the descriptor `writableBuilds` still allows changes.
    createFolder(allBuilds);
    if (move_mount(writableBuilds, "", AT_FDCWD, allBuilds.c_str(), MOVE_MOUNT_F_EMPTY_PATH))
        exitWithError("cannot mount " + allBuilds.string());
    mountOpenFolderAt(thisBuildDescriptor, BUILD_DIR);

    close(writableBuilds);
    close(projectDescriptor);
    close(thisBuildDescriptor);
    for (int original : originals)
        close(original);
}

}  // namespace sim
