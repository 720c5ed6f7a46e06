/* Starts the library, and returns the status of the start as the exit status. With any argument, the program then gives
 * the management groups access to the installed files, and returns the status of this call. */
#include "RmApi.h"

int main(int count, char** arguments)
{
    (void)arguments;
    const int givesAccess = count > 1;
    RM_STATUS status = RM_InitLib();
    if (status == RM_STATUS_OK && givesAccess)
        status = AddGroupPrivileges();
    RM_ExitLib();
    return (int)status;
}
