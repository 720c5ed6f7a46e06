#include "rmapi/reports/writers/Output.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "common/FilesLinks.h"

namespace report {

// Only the first failure decides the status of the document.
void Output::keepFirstFailure(RM_STATUS status)
{
    if (m_status == RM_STATUS_OK)
        m_status = status;
}

bool Output::open()
{
    constexpr mode_t MODE = 0666;
    if (!m_fileName)
        return true;
    // Refuse links of other users (neither root nor the current user), who could make root overwrite another file.
    m_file = openUnlessLinkOfOtherUser(*m_fileName, O_WRONLY | O_CREAT | O_TRUNC, MODE);
    if (!m_file)
        keepFirstFailure(RM_STATUS_ERROR_OPENING_RESOURCE);
    return bool(m_file);
}

void Output::write(std::string_view text)
{
    constexpr size_t FLUSH_SIZE = 64 << 10;  // in bytes
    m_pending += text;
    if (m_pending.size() >= FLUSH_SIZE)
        flush();
}

void Output::flush()
{
    bool isWritten;
    if (m_fileName) {
        // If open() has failed, there is no file, and the text is discarded.
        isWritten = !m_file || writeAll(m_file.get(), m_pending);
    } else {
        // Write to the stream, and not to its descriptor: the stream can still contain earlier output of the program.
        isWritten = fwrite(m_pending.data(), 1, m_pending.size(), stdout) == m_pending.size() && fflush(stdout) == 0;
    }
    if (!isWritten)
        keepFirstFailure(RM_STATUS_ERROR_WRITING_FILE);
    m_pending.clear();
}

void Output::close()
{
    flush();
    if (m_file && ::close(m_file.release()) != 0)
        keepFirstFailure(RM_STATUS_ERROR_WRITING_FILE);
}

}  // namespace report
