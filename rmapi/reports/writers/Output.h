// Where a document goes: into a file, or to standard output.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "RmTypes.h"
#include "common/Files.h"

namespace report {

class Output {
public:
    Output() = default;  // standard output
    explicit Output(std::string fileName) : m_fileName(std::move(fileName)) {}

    bool open();  // creates or empties the file
    void useStandardOutput() { m_fileName.reset(); }
    void write(std::string_view text);
    void close();

    // The first failure: 200 when the file did not open, 179 when a write or the close failed.
    RM_STATUS status() const { return m_status; }

private:
    void flush();
    void setFailureStatus(RM_STATUS status);

    std::optional<std::string> m_fileName;
    Descriptor m_file;
    std::string m_pending;
    RM_STATUS m_status = RM_STATUS_OK;
};

}  // namespace report
