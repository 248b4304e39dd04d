// Declarations of namespaces, and the namespace of a name (Namespaces in XML 1.0).
#include "qorvun/sax.h"
#include "xml/name_checks.h"
#include "xml/reader.h"

namespace qorvun {

// The one copy of a URI, when there is one already.
const char* XmlReader::find_new_uri(std::string_view uri) const {
    const KnownUris& known = setup_.knownUris;
    if (const char* const users = known.find ? known.find(known.table, uri) : nullptr) return users;
    return uri == kXmlNamespace ? kXmlNamespace.data() : scope_.owned_uri(uri);
}

// The new binding enters scope_ only when the checks have passed. The order of the attributes in
// the tag does not matter, as names are resolved after the last one.
void XmlReader::declare_namespace(const ExdAttribute& declaration) {
    const ExdQName& qname = declaration.qname;
    const std::string_view prefix = qname.has_prefix() ? qname.local : qname.name.substr(0, 0);
    if (qname.has_prefix()) {
        if (const auto fault = zeqEXDCheckName(prefix, NameForm::NoColon)) zeqEXDenError(*fault, qname.name);
        if (declaration.value.empty()) fail_quoting(Row::XmlWrongUri, declaration.value);
    }
    // Bindings are numbered inwards and open_ is still the parent here, so a higher number means
    // that this very tag has bound the prefix already. With 3 bindings at the parent, one numbered
    // 4 is a repeat; one numbered 2 is merely shadowed.
    if (count_of(scope_.find(prefix)) > count_of(open_ ? open_->bindings : nullptr)) {
        if (prefix.empty()) fail(world_, Row::XmlDefaultNamespaceRedefined);
        zeqEXDenError(Row::XmlPrefixRedefined, prefix);
    }

    std::string_view text = declaration.value;
    if (text.find('&') != text.npos) {
        // No reference grows when it is resolved (&#128; has six octets and gives two), so the
        // value's own size is enough.
        char* const resolved = records_.take<char>(text.size());
        text = {resolved, zeqEXDResolveCharrefs(declaration, resolved)};
    }
    const char* uri = text.empty() ? nullptr : find_new_uri(text);
    const bool isNew = !uri && !text.empty();
    if (isNew && !zeqEXValidateAnyUri(text)) fail_quoting(Row::XmlWrongUri, text);
    if (prefix == "xml" && text != kXmlNamespace) fail_quoting(Row::XmlReservedPrefix, text);
    if (prefix != "xml" && text == kXmlNamespace) zeqEXDenError(Row::XmlReservedPrefix, prefix);
    if (isNew) uri = records_.copy(text).data();

    ExdNamespace& binding = *records_.take<ExdNamespace>();
    scope_.bind(binding, records_.copy(prefix), uri, isNew);
    if (setup_.events) setup_.events->startPrefixMapping(binding);
}

// `binding` is the one in force for the name's prefix.
const char* XmlReader::process_name(const ExdQName& qname, const ExdNamespace* binding) {
    if (binding) return binding->uri;
    // The prefix xml needs no declaration; a kept xmlns attribute stays without a namespace.
    if (qname.prefix() == "xml") return find_new_uri(kXmlNamespace);
    const bool isKept = setup_.readerOptions & SAX_KEEP_DECLARATIONS && qname.prefix() == "xmlns";
    if (qname.has_prefix() && !isKept) zeqEXDenError(Row::XmlUndefinedPrefix, qname.name);
    return nullptr;
}

std::span<const ExdNamespace*> XmlReader::bindings_inside(const ExdNamespace* outer) {
    const size_t count = count_of(scope_.innermost()) - count_of(outer);
    charge(count);
    // The chain runs from the newest binding back, so the array is filled from its end and comes
    // out in order of declaration. If one of three is shadowed, the result starts at the second
    // slot.
    auto** const end = static_cast<const ExdNamespace**>(work_room(world_, count * sizeof(void*))) + count;
    const ExdNamespace** first = end;
    for (const ExdNamespace* binding = scope_.innermost(); binding != outer; binding = binding->next) {
        if (scope_.find(binding->prefix) == binding) *--first = binding;
    }
    return {first, end};
}

}  // namespace qorvun
