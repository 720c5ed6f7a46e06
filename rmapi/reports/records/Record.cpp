#include "rmapi/reports/records/Record.h"

namespace report {

const std::string& Record::get(const Field& field) const
{
    static const std::string emptyText;
    for (const auto& [storedField, text] : m_texts)
        if (storedField == &field)
            return text;
    return m_parent ? m_parent->get(field) : emptyText;  // a record also has the fields of its parents
}

void Record::setFieldIfTextExists(const Field& field, Text text)
{
    if (!text)
        return;
    for (auto& [storedField, storedText] : m_texts)
        if (storedField == &field)
            return storedText.swap(*text);
    m_texts.emplace_back(&field, std::move(*text));
}

// Sets all these fields to the same text.
void Record::set(const Fields& fields, std::string_view text)
{
    for (const Field& field : fields.fields)
        setFieldIfTextExists(field, std::string(text));
}

// Sets each field from its attribute in the block, or from its fallback attribute if the first is missing.
void Record::fillFromAttributes(const Fields& fields, const AttributeReader& block)
{
    for (const Field& field : fields.fields) {
        Attribute entry;
        const auto findEntry = [&](uint16_t tag) { return tag && block.find(tag, entry); };
        if (findEntry(field.source.tag) || findEntry(field.source.fallbackTag))
            setFieldIfTextExists(field, field.format(Value(entry.value, entry.length)));
        else if (field.missingText)
            setFieldIfTextExists(field, field.missingText);
    }
}

void Record::fillFromBytes(const Fields& fields, Value record)
{
    for (const Field& field : fields.fields) {
        const Source& source = field.source;
        if (source.size && source.offset + source.size <= record.bytes().size())
            setFieldIfTextExists(field, field.format(Value(&record.bytes()[source.offset], source.size)));
    }
}

void Record::addRecordWithLabelAndText(List list, std::string_view newLabel, std::string_view text)
{
    Record& added = add(list);
    added.label = newLabel;
    added.set(LABELLED, text);
}

std::span<const std::unique_ptr<Record>> Record::getRecords(List list) const
{
    const auto found = m_lists.find(list);
    if (found == m_lists.end())
        return {};
    return found->second;
}

}  // namespace report
