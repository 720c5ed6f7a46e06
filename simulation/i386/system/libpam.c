// Replaces the 32-bit libpam, which is not installed on machines that run the tests. All logins fail.
#include <security/pam_appl.h>

int pam_start(const char* service, const char* user, const struct pam_conv* conversation, pam_handle_t** pam)
{
    (void)service, (void)user, (void)conversation, (void)pam;
    return PAM_SYSTEM_ERR;
}

int pam_authenticate(pam_handle_t* pam, int flags)
{
    (void)pam, (void)flags;
    return PAM_SYSTEM_ERR;
}

int pam_acct_mgmt(pam_handle_t* pam, int flags)
{
    (void)pam, (void)flags;
    return PAM_SYSTEM_ERR;
}

int pam_end(pam_handle_t* pam, int status)
{
    (void)pam, (void)status;
    return PAM_SUCCESS;
}
