#include "rmapi/cna/VNTagFile.h"

#include <fcntl.h>
#include <unistd.h>

#include "common/Files.h"

RM_STATUS checkVNTagConfigPathAndSize(rmvntagconfigInfo* info)
{
    constexpr off_t MIN_SIZE = 120, MAX_SIZE = 16320;  // of a VN-Tag configuration, in bytes
    if (!info)
        return RM_STATUS_ERROR_INVALID_ARG;
    info->path[sizeof info->path - 1] = 0;  // the caller may have filled the array without a final zero
    if (info->kind != RM_VNTAG_CONFIG_FILE || !info->path[0])
        return RM_STATUS_ERROR_INVALID_ARG;
    // O_NONBLOCK prevents open() from waiting for a writer if the path belongs to a named pipe.
    const Descriptor file(open(info->path, O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!file)
        return RM_STATUS_ERROR_OPENING_RESOURCE;
    const off_t size = lseek(file.get(), 0, SEEK_END);
    return size < MIN_SIZE || size > MAX_SIZE ? RM_STATUS_ERROR_INVALID_FILE : RM_STATUS_OK;
}
