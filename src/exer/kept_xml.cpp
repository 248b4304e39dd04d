/*
 * Turns the element or attribute that a decoder stands at into text and stores it in a string
 * value. The two entry points at the end get the text from take_kept_element() or kept_attribute()
 * and hand it to store_kept(). Both texts are built in the decoder's scratch, which is cleared
 * first, so one has to be stored before the next is taken. An element is either copied as written
 * or gets a new first tag with namespace declarations; its content is copied unchanged both ways.
 */
#include "exer/kept_xml.h"

#include "codec/string_sink.h"
#include "codec/text_checks.h"
#include "xml/name_checks.h"

namespace qorvun::exer {

namespace {

using Scratch = LooseVec<char, 256>;
using Bindings = std::span<const ExdNamespace*>;

template <class... Texts>
void add(Scratch& out, const Texts&... texts) {
    (out.append(std::string_view(texts)), ...);
}

// The quotes must come with the copied value, because nothing here adds them. The end is asked for
// after resize(), which may move the text.
void add_value(Scratch& out, const ExdAttribute& attribute) {
    add(out, "=");
    const size_t size = zeqEXDSmartGetLength(attribute);
    out.resize(out.size() + size);
    zeqEXDSmartCopy(attribute, out.end() - size);
}

// A null URI gives an empty value. The three characters that would end or break the quoted value
// are escaped, so a&b becomes a&amp;b.
void add_declaration(Scratch& out, const ExdNamespace& binding) {
    add(out, binding.prefix.empty() ? " xmlns" : " xmlns:", binding.prefix, "=\"");
    for (const char* at = binding.uri; at && *at; ++at)
        add(out, *at == '&'   ? "&amp;"
                 : *at == '<' ? "&lt;"
                 : *at == '"' ? "&quot;"
                              : std::string_view(at, 1));
    add(out, "\"");
}

void check_name(XmlReader& reader, std::string_view name) {
    if (const std::optional<Row> fault = zeqEXDCheckName(name)) reader.fail_quoting(*fault, name);
}

// Of the DOCTYPE, which the kept text won't have.
bool refers_to_entity(std::string_view tag) {
    // Character references and predefined entities need no DOCTYPE, so in "&#65;&lt;&x;" the
    // search passes the first two and stops at x. Without a semicolon the whole rest is taken for
    // the name.
    for (size_t at; (at = tag.find('&')) != tag.npos;) {
        tag.remove_prefix(at + 1);
        if (!tag.starts_with('#') && !predefined_entity(tag.substr(0, tag.find(';')))) return true;
    }
    return false;
}

// Any word in front of a colon may be the prefix of a name, or of a QName in a value.
void note_prefixes(const XmlReader& reader, std::string_view text, WorkVec<const ExdNamespace*>& bindings) {
    // In "a:b:c" this looks up a and then b, as the scan backwards can't go past a colon that was
    // cut off. A word that isn't bound is passed over.
    for (size_t colon; (colon = text.find(':')) != text.npos; text.remove_prefix(colon + 1)) {
        size_t start = colon;
        while (start > 0 && is_of(kNameOctet, text[start - 1])) --start;
        const ExdNamespace* const binding =
            start < colon ? reader.binding_of(text.substr(start, colon - start)) : nullptr;
        // Drops only a repetition of the last one, which keeps the list short where one prefix is
        // used again and again; needed_bindings() removes the others.
        if (binding && (bindings.empty() || bindings.back() != binding)) bindings.push_back(binding);
    }
}

// Oldest first, in work memory.
Bindings needed_bindings(Decoder& decoder, const ExdTag& tag, std::string_view content) {
    XmlReader& reader = decoder.reader;
    if (!tag.bindings) return {};
    const Bindings own = reader.bindings_inside(tag.outer_bindings());
    WorkVec<const ExdNamespace*> bindings(decoder.world);
    bindings.append(own.data(), own.size());
    // An inherited default without a URI is not carried over; must_leave_default() decides whether
    // the tag has to say so.
    if (const ExdNamespace* const unprefixed = reader.binding_of(""); unprefixed && unprefixed->uri)
        bindings.push_back(unprefixed);
    note_prefixes(reader, tag.qname.name, bindings);
    for (const ExdAttribute& attribute : tag.attributes) {
        note_prefixes(reader, attribute.qname.name, bindings);
        note_prefixes(reader, attribute.value, bindings);
    }
    note_prefixes(reader, content, bindings);
    // Brings repetitions together, as unique() removes only neighbours. A tag that declared the
    // same prefix twice would not be well-formed.
    std::ranges::sort(bindings, {}, &ExdNamespace::number);
    return {bindings.begin(), std::unique(bindings.begin(), bindings.end())};
}

// An encoder may give the document around it a default namespace, although this one has none.
bool must_leave_default(const Decoder& decoder, Bindings bindings) {
    // A binding with an empty prefix writes xmlns itself, and a tag can't have that attribute
    // twice.
    return decoder.plans.description().may_have_default_namespace() &&
           std::ranges::none_of(bindings, [](const ExdNamespace* b) { return b->prefix.empty(); });
}

// The first tag.
void zeqEXDEncodeAnyElTag(Scratch& out, const ExdTag& tag, Bindings bindings, bool leavesDefault) {
    add(out, "<", tag.qname.name, leavesDefault ? " xmlns=\"\"" : "");
    for (const ExdNamespace* binding : bindings) add_declaration(out, *binding);
    for (const ExdAttribute& attribute : tag.attributes) {
        add(out, " ", attribute.qname.name);
        add_value(out, attribute);
    }
    add(out, tag.isEmpty ? "/>" : ">");
}

// Every copy is charged. A few bindings go into many elements, each trial copies the same tag, and an open
// type that waits is copied again by each one inside it.
std::string_view charged_scratch(Decoder& decoder) {
    decoder.reader.charge(decoder.scratch.size());
    return decoder.scratch.text();
}

}  // namespace

std::string_view take_kept_element(Decoder& decoder, KeptAs as) {
    XmlReader& reader = decoder.reader;
    const ExdTag& tag = reader.tag();
    // Compared by address, so this means the very same tag and not one that reads alike.
    if (tag.text.data() == decoder.givenUp) reader.pass_unknown();
    if (!tag.hasSimpleName && as != KeptAs::Encoding) check_name(reader, tag.qname.name);
    for (ExdAttribute& attribute : tag.attributes) {
        if (attribute.isRepeated) reader.zeqEXDenError(Row::XmlAttributeRepeated, attribute.qname.name);
        reader.consume(attribute);
    }
    const std::string_view content = tag.isEmpty ? "" : reader.zeqEXDGetElement();

    Scratch& out = decoder.scratch;
    out.clear();
    // A tag that refers to an entity of the DOCTYPE can't stand alone, so it goes on to be
    // rebuilt, with the bindings in scope.
    if (as == KeptAs::Verbatim && !refers_to_entity(tag.text)) {
        add(out, tag.text, content, tag.isEmpty ? "" : reader.end_tag().text);
        return charged_scratch(decoder);
    }
    // The bindings may lie in work memory, so the release has to wait until the tag has been
    // written from them.
    const WorkMark mark = decoder.world.work.mark;
    const Bindings bindings =
        as == KeptAs::Encoding ? needed_bindings(decoder, tag, content) : reader.bindings_inside(nullptr);
    zeqEXDEncodeAnyElTag(out, tag, bindings, must_leave_default(decoder, bindings));
    release_work(decoder.world, mark);
    if (!tag.isEmpty) add(out, content, "</", tag.qname.name, ">");
    return charged_scratch(decoder);
}

std::string_view kept_attribute(Decoder& decoder, const ExdAttribute& attribute) {
    const ExdQName& name = attribute.qname;
    check_name(decoder.reader, name.name);
    if (attribute.isRepeated) decoder.reader.zeqEXDenError(Row::XmlAttributeRepeated, name.name);
    Scratch& out = decoder.scratch;
    out.clear();
    // Attribute a of namespace urn:x with the value 1 gives urn:x a="1". The URI takes the place
    // of the prefix; without a namespace the text begins with the name.
    if (name.namespaceUri) add(out, name.namespaceUri, " ");
    add(out, name.local);
    add_value(out, attribute);
    return charged_scratch(decoder);
}

void store_kept(ExdFrame& frame, std::string_view text) {
    World& world = frame.decoder.world;
    const ValueSlot& slot = frame.slot;
    const bool checking = frame.decoder.checking();
    const bool isWide = slot.type.traits().unit > 1;
    // Wide strings are measured by count_utf8(), others in octets. The limit is tested before
    // anything is stored, so a text that is too long ends the call.
    const uint64_t size = isWide ? count_utf8(world, as_octets(text)) : text.size();
    if (size > slot.limit(checking)) fail(world, Row::SizeViolated, size);
    if (isWide) return store_text(frame, text);
    if (checking && slot.type.family() == Family::CharString)
        check_decoded_text(world, slot.type, as_octets(text));
    std::ranges::copy(text, new_string(world, slot, size));
}

}  // namespace qorvun::exer

using namespace qorvun;
using namespace qorvun::exer;

void _zeq_dex_anyel_nlltrm_char(ExdFrame* frame) {
    // Without the flag the first tag is rebuilt even if it could have been copied.
    const KeptAs as = has(*frame->info, ZEQ_EXER_VERBATIM) ? KeptAs::Verbatim : KeptAs::Wildcard;
    store_kept(*frame, take_kept_element(frame->decoder, as));
}

void _zeq_dex_anyattr_nlltrm_char(ExdFrame* frame) {
    store_kept(*frame, kept_attribute(frame->decoder, *frame->stand.attribute));
}
