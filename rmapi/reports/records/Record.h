// A host, an adapter, a port, a LUN ...: the texts of its fields, and the records that hang from it.
#pragma once

#include <map>
#include <memory>
#include <ranges>
#include <vector>

#include "common/AttributeList.h"
#include "rmapi/reports/records/Fields.h"

namespace report {

class Record {
public:
    Record() = default;
    virtual ~Record() = default;
    Record(const Record&) = delete;
    Record& operator=(const Record&) = delete;

    // ---- Texts

    // Its own, else that of the nearest record above it that has one: a LUN knows its host's name. Else empty.
    const std::string& get(const Field& field) const;
    const std::string& get(const Fields& field) const { return get(field.fields.front()); }
    void set(const Fields& fields, std::string_view text);  // all of them

    // Each field takes its value from its source; what is not there leaves it as it is.
    void fill(const Fields& fields, const AttributeReader& block);
    void fill(const Fields& fields, Value record);
    template <typename Struct>
    requires std::is_trivially_copyable_v<Struct>
    void fillFrom(const Fields& fields, const Struct& record) { fill(fields, Value(&record, sizeof record)); }

    // ---- The tree

    template <typename Kind = Record>
    Kind& add(List list)
    {
        auto& records = m_lists[list];
        Record& added = *records.emplace_back(std::make_unique<Kind>());
        added.m_parent = this;
        added.m_isFirst = records.size() == 1;
        return static_cast<Kind&>(added);
    }
    void addLabelled(List list, std::string_view name, std::string_view text);
    void clear(List list) { m_lists.erase(list); }
    // Asks the function about each record, in their order. The first one has to stay.
    template <typename Kind, typename Function>
    void removeIf(List list, Function function)
    {
        std::erase_if(m_lists[list], [&](auto& record) { return function(static_cast<const Kind&>(*record)); });
    }

    // In the order in which they were added. Kind is what they were added as.
    template <typename Kind = Record>
    auto each(List list) const
    {
        return getRecords(list) | std::views::transform([](auto& record) -> Kind& { return static_cast<Kind&>(*record); });
    }
    template <typename Kind = Record>
    Kind* first(List list) const
    {
        return count(list) ? &each<Kind>(list).front() : nullptr;
    }
    size_t count(List list) const { return getRecords(list).size(); }
    bool isFirst() const { return m_isFirst; }

    // This record or the nearest above it that is of the kind. There must be one.
    template <typename Kind>
    const Kind& enclosing() const
    {
        const auto* found = dynamic_cast<const Kind*>(this);
        return found ? *found : m_parent->enclosing<Kind>();
    }

    std::string label;  // the name of its field, where that is not fixed

private:
    void setIfPresent(const Field& field, Text text);
    std::span<const std::unique_ptr<Record>> getRecords(List list) const;

    std::vector<std::pair<const Field*, std::string>> m_texts;
    std::map<List, std::vector<std::unique_ptr<Record>>> m_lists;
    const Record* m_parent = nullptr;
    bool m_isFirst = false;
};

}  // namespace report
