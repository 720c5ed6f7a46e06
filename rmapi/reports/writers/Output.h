// Writes the CSV or XML document of a report to a file or to standard output.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "RmTypes.h"
#include "common/Files.h"

namespace report {

class Output {
public:
    Output() = default;  // writes to standard output
    explicit Output(std::string fileName) : m_fileName(std::move(fileName)) {}

    bool open();  // creates or empties the file; returns false if this fails
    void useStandardOutput() { m_fileName.reset(); }
    void write(std::string_view text);
    void close();

    // Returns the status of the first failure:
    // - RM_STATUS_ERROR_OPENING_RESOURCE if the file could not be opened
    // - RM_STATUS_ERROR_WRITING_FILE if the document could not be written completely
    // - RM_STATUS_OK if nothing has failed
    RM_STATUS status() const { return m_status; }

private:
    void flush();
    void keepFirstFailure(RM_STATUS status);

    std::optional<std::string> m_fileName;
    Descriptor m_file;
    std::string m_pending;
    RM_STATUS m_status = RM_STATUS_OK;
};

}  // namespace report
