/* Ends with the status of the library's start or, with an argument, of opening the installation to the groups. */
#include "RmApi.h"

int main(int count, char** arguments)
{
    (void)arguments;
    RM_STATUS status = RM_InitLib();
    if (status == RM_STATUS_OK && count > 1)
        status = AddGroupPrivileges();
    RM_ExitLib();
    return (int)status;
}
