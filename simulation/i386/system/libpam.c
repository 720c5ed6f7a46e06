// Replaces the 32-bit libpam, which our 32-bit library needs. The build uses this file only if it cannot download the
// real libpam. The 32-bit tests do not log in, so all logins fail.
#include <security/pam_appl.h>

int pam_start(const char* service, const char* user, const struct pam_conv* conversation, pam_handle_t** pam)
{
    (void)service, (void)user, (void)conversation, (void)pam;
    return PAM_SYSTEM_ERR;  // this replacement of libpam accepts no login
}

int pam_authenticate(pam_handle_t* pam, int flags)
{
    (void)pam, (void)flags;
    return PAM_SYSTEM_ERR;  // this replacement of libpam accepts no login
}

int pam_acct_mgmt(pam_handle_t* pam, int flags)
{
    (void)pam, (void)flags;
    return PAM_SYSTEM_ERR;  // this replacement of libpam accepts no login
}

int pam_end(pam_handle_t* pam, int status)
{
    (void)pam, (void)status;
    return PAM_SUCCESS;
}
