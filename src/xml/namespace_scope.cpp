/*
 * Keeps the namespace bindings in force as a chain of records, innermost first, with maps beside
 * it to look up prefixes and owned URIs. Binding links the caller's record into the chain, so the
 * record must live as long as it is linked. Closing needs an open binding, and brings back the one
 * it shadowed.
 */
#include "xml/namespace_scope.h"

namespace qorvun {

void NamespaceScope::bind(ExdNamespace& record, std::string_view prefix, const char* uri, bool ownsUri) {
    record = {.prefix = prefix,
              .uri = uri,
              .ownsUri = ownsUri,
              .next = innermost_,
              .shadowed = find(prefix),
              .defaultUri = prefix.empty() ? uri : default_uri(),
              .number = count_of(innermost_) + 1};
    prefixes_.put(prefix, &record);
    if (ownsUri) uris_.put(uri, uri);
    innermost_ = &record;
}

void NamespaceScope::close_innermost() {
    const ExdNamespace& binding = *innermost_;
    if (binding.shadowed)
        prefixes_.put(binding.shadowed->prefix, binding.shadowed);
    else
        prefixes_.erase(binding.prefix);
    if (binding.ownsUri) uris_.erase(binding.uri);
    innermost_ = binding.next;
}

size_t NamespaceScope::return_to(const ExdNamespace* scope) {
    const ExdNamespace* shared = scope;
    // The deeper chain steps back until both meet. With 3 bindings open and a scope 5 deep that
    // shares 2 of them, one is closed and three are put back below.
    while (shared != innermost_) {
        if (count_of(shared) > count_of(innermost_))
            shared = shared->next;
        else
            close_innermost();
    }
    size_t octets = 0;
    for (const ExdNamespace* binding = scope; binding != shared; binding = binding->next) {
        // This goes from the inside out, so an outer binding must not replace an inner one of the
        // same prefix.
        if (count_of(prefixes_.find<ExdNamespace>(binding->prefix)) < binding->number)
            prefixes_.put(binding->prefix, binding);
        const std::string_view uri = binding->ownsUri ? binding->uri : "";
        if (binding->ownsUri) uris_.put(uri, binding->uri);
        octets += sizeof "xmlns=''" + binding->prefix.size() + uri.size();
    }
    innermost_ = scope;
    return octets;
}

}  // namespace qorvun
