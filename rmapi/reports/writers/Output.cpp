#include "rmapi/reports/writers/Output.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "common/FilesLinks.h"

namespace report {

void Output::setFailureStatus(RM_STATUS status)
{
    if (m_status == RM_STATUS_OK)
        m_status = status;
}

bool Output::open()
{
    constexpr mode_t MODE = 0666;
    if (!m_fileName)
        return true;
    m_file = openWithoutForeignLinks(*m_fileName, O_WRONLY | O_CREAT | O_TRUNC, MODE);
    if (!m_file)
        setFailureStatus(RM_STATUS_ERROR_OPENING_RESOURCE);
    return bool(m_file);
}

void Output::write(std::string_view text)
{
    constexpr size_t PIECE = 64 << 10;
    m_pending += text;
    if (m_pending.size() >= PIECE)
        flush();
}

void Output::flush()
{
    // The console is written through its stream, so that the document stays in order with what the caller prints.
    const bool written =
        m_fileName ? !m_file || writeAll(m_file.get(), m_pending)
                   : fwrite(m_pending.data(), 1, m_pending.size(), stdout) == m_pending.size() && fflush(stdout) == 0;
    if (!written)
        setFailureStatus(RM_STATUS_ERROR_WRITING_FILE);
    m_pending.clear();
}

void Output::close()
{
    flush();
    if (m_file && ::close(m_file.release()) != 0)
        setFailureStatus(RM_STATUS_ERROR_WRITING_FILE);
}

}  // namespace report
