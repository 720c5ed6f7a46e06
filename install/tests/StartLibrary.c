/* installation.sh runs this program as different users, to test which users can start the library. The argument
 * "and-give-access" also gives the management groups access to the installed files. */
#include "RmApi.h"

int main(int count, char** arguments)
{
    (void)arguments;
    const int givesAccess = count > 1; /* the argument is always "and-give-access" */
    RM_STATUS status = RM_InitLib();
    if (status == RM_STATUS_OK && givesAccess)
        status = AddGroupPrivileges();
    RM_ExitLib();
    return (int)status;
}
