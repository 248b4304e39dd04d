// All types that a control table needs: those of a test, and whatever they are made of.
#pragma once

#include <map>

#include "support/types.h"

namespace qorvun::test {

class TypeSet {
public:
    TypeSet(std::vector<Type> pdus, bool relaySafe, bool pdusByIndex = false);

    const std::vector<Type>& types() const { return types_; }  // by type index
    const std::vector<Type>& pdus() const { return pdus_; }    // PDU number 1 first
    const std::vector<std::shared_ptr<const ObjectSet>>& object_sets() const { return sets_; }

    unsigned index(const Type& type) const;
    unsigned pdu(const Type& type) const;
    // The type itself, or what a reference stands for.
    const TypeSpec& operator[](const Type& type) const;
    // As the table lists them: with the holder of unknown extensions, if it has those; the root of a SET in
    // the order of its tags.
    std::vector<Member> components(const TypeSpec& spec) const;

    std::vector<uint16_t> tags_of(const TypeSpec& spec) const;  // outermost first
    std::vector<uint16_t> first_tags(const Type& type) const;   // that a value can begin with

private:
    std::vector<Member> stated_components(const TypeSpec& spec) const;
    void visit(const Type& type);
    void visit_pdu(const Type& type);
    void visit(const Constraint& constraint);
    void visit(const std::shared_ptr<const ObjectSet>& set);
    void number(const Type& type);
    void put_pdus_first();
    Type target(const Type& reference) const;

    bool relaySafe_;
    std::vector<Type> pdus_;
    std::vector<Type> types_;
    std::vector<std::shared_ptr<const ObjectSet>> sets_;
    std::map<const TypeSpec*, unsigned> indexes_;
    std::map<const TypeSpec*, bool> visited_;
    std::map<const TypeSpec*, Type> references_;
    std::map<std::string, Type> named_;
    Member holder_;
    Member choiceHolder_;
};

}  // namespace qorvun::test
