#include "rmapi/api/local/StatusTexts.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "RmLibrary.h"

struct StatusText {
    int32_t code;
    char text[256];
};

#define STATUS_TEXT(name, code, text) {code, text},
static constexpr StatusText RM_Status_Str[] = {RM_STATUS_TABLE(STATUS_TEXT)};
#undef STATUS_TEXT

RM_STATUS CRM_StatusString(RM_STATUS status, char* text, uint32_t size)
{
    if (!text || size == 0)
        return RM_STATUS_ERROR_INVALID_ARG;
    text[0] = 0;
    const auto* row = std::ranges::find(RM_Status_Str, int32_t(status), &StatusText::code);
    if (row == std::end(RM_Status_Str) || row->code == RM_STATUS_END)
        return RM_STATUS_ERROR_INVALID_ARG;
    strncpy(text, row->text, size);
    text[size - 1] = 0;
    return RM_STATUS_OK;
}

// Copies the text of a status code into the buffer.
RM_STATUS RM_StatusString(RM_STATUS status, char* text, uint32_t size)
{
    return CRM_StatusString(status, text, size);
}
