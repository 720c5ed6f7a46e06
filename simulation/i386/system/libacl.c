// Replaces the 32-bit libacl, which our 32-bit library needs. The build uses this file only if it cannot download the
// real libacl. The functions do only what the 32-bit tests need.
#include <acl/libacl.h>
#include <stddef.h>
#include <sys/acl.h>
#include <sys/stat.h>
#include <sys/xattr.h>

int acl_extended_file(const char* path)
{
    return getxattr(path, "system.posix_acl_access", NULL, 0) > 0 ||
           getxattr(path, "system.posix_acl_default", NULL, 0) > 0;
}

int acl_extended_fd(int file)
{
    return fgetxattr(file, "system.posix_acl_access", NULL, 0) > 0;
}

int perm_copy_fd(const char* path, int from, const char* newPath, int to, struct error_context* errors)
{
    (void)path, (void)newPath, (void)errors;
    struct stat state;
    char list[4096];
    if (fstat(from, &state) != 0 || fchmod(to, state.st_mode) != 0)
        return -1;
    const ssize_t length = fgetxattr(from, "system.posix_acl_access", list, sizeof(list));
    return length > 0 ? fsetxattr(to, "system.posix_acl_access", list, length, 0) : 0;
}

// The 32-bit tests need no access control lists. So this function always reports a failure.
acl_t acl_get_file(const char* path, acl_type_t type)
{
    (void)path, (void)type;
    return NULL;
}

char* acl_to_text(acl_t list, ssize_t* length)
{
    (void)list, (void)length;
    return NULL;  // a failure: acl_get_file() above never returns a list
}

int acl_free(void* object)
{
    (void)object;  // the functions above never allocate an object
    return 0;
}
