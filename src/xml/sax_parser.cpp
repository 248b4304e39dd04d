// The SAX parser: the items and events of the XML reader, as calls of an application's handlers.
//
// What a handler gets is a copy on the application's stack memory, so no piece of the document need outlive
// its reading. Text is gathered until another event comes.
#include <csetjmp>

#include "core/application_call.h"
#include "core/call.h"
#include "core/memory/stack_memory.h"
#include "model/name_index.h"
#include "qorvun/sax.h"
#include "xml/name_checks.h"
#include "xml/reader.h"

namespace qorvun {

namespace {

struct SaxRequest {
    DataBuffer& input;
    void* userData;
    const SaxHandlerTable& handlers;
    StackMemory& stack;
    const NamespaceRestriction* rootRestriction;
    const ExdStreamTable* streams;
    uint32_t flags;
};

// Thrown by call() with a handler's nonzero result and caught in parse(), so that it passes
// through the reader's frames without being taken for an error.
struct Stopped {
    int value;
};

// The pieces that the application gives.
class Stream final : public PieceSupply {
public:
    Stream(World& world, const SaxRequest& request)
        : table_(request.streams),
          context_{world.record, nullptr, nullptr, request.input.value, request.input.length} {}

    // An open function takes precedence over the input buffer. No value means that there is no
    // first piece; parse() then reads an empty document and asks for no further pieces.
    std::optional<std::string_view> open() {
        if (table_ && table_->open) return piece_from(table_->open);
        if (!context_.input) return std::nullopt;
        return std::string_view(static_cast<const char*>(context_.input), context_.inputLength);
    }
    bool has_pieces() const { return table_ && table_->swap; }
    std::optional<std::string_view> swap() override { return piece_from(table_->swap); }
    // What the application's close function returns counts as the amount consumed; without one it
    // is the reader's own position.
    uint64_t close(size_t position) {
        return table_ && table_->close ? table_->close(&context_, static_cast<uint32_t>(position)) : position;
    }

private:
    // The function writes the piece's length to length_, which still holds that of the piece
    // before when it is called. A null piece means that no more follow, whatever the length.
    std::optional<std::string_view> piece_from(void* (*function)(ExdContext*, uint32_t*)) {
        const auto* const piece = static_cast<const char*>(function(&context_, &length_));
        return piece ? std::optional(std::string_view(piece, length_)) : std::nullopt;
    }

    const ExdStreamTable* table_;
    ExdContext context_;
    uint32_t length_ = 0;  // of the last piece
};

class SaxState final : ParserEventTable {
public:
    SaxState(World& world, const SaxRequest& request, std::string_view piece, PieceSupply* pieces)
        : world_(world),
          handlers_(request.handlers),
          userData_(request.userData),
          stack_(request.stack),
          rootRestriction_(request.rootRestriction),
          flags_(request.flags),
          reader_(world, piece, {.readerOptions = request.flags, .events = this, .pieces = pieces}),
          positions_(world, *this) {}

    // Each round handles one item. A start tag leaves its element open and goes straight on; an
    // empty-element tag and an end tag both close one. Text only collects, and is handed over
    // before a tag is handled and once more at the end.
    void parse() {
        void* const mark = stack_.current;
        text_ = take<char>(kLongestText + 1);
        for (XmlItem item = reader_.zeqEXDReadProlog(); item != XmlItem::End; item = reader_.zeqEXDGetLex()) {
            if (item == XmlItem::Text) {
                add_text();
                continue;
            }
            output_buffer();
            if (item == XmlItem::EndTag) {
                check_end_tag();
            } else {
                startTag();
                if (item == XmlItem::EmptyTag) endTag();
                // Comes behind the handler calls, so the application has already seen the element,
                // and the end of an empty one, when a repeated attribute is reported.
                check_repeats();
                if (item == XmlItem::StartTag) continue;
            }
            if (item == XmlItem::EndTag) endTag();
            // Must follow endTag(), which still walks the bindings of the tag that closes here.
            reader_.zeqEXDCloseNamespaces();
            // With the root closed, what follows in the input is left unread, unless
            // SAX_MANY_ROOTS asks to go on until the reader reports the end.
            if (!element_ && !(flags_ & SAX_MANY_ROOTS)) break;
        }
        output_buffer();
        give_back(mark);
    }

    XmlReader& reader() { return reader_; }
    // Also stored in the world, where zeqEXDGetPosition() finds it when no reader is at work.
    TextPosition error_position() { return world_.saxEnd = reader_.error_position(); }

private:
    // In bytes, without the NUL, for which parse() takes one more. Longer text reaches the handler
    // in several calls.
    static constexpr size_t kLongestText = 2048;

    // Lies on the application's stack from startTag() to endTag(), with the copied name right
    // behind it. Both element handlers get the same view. The length saves measuring the name
    // again at the end tag.
    struct OpenElement {
        OpenElement* enclosing;
        SaxElement view;
        size_t nameLength;
    };

    // ---- the stack memory

    template <class T>
    T* take(size_t count = 1) {
        const size_t size = count * sizeof(T);
        auto* room = static_cast<uint8_t*>(stack_.current);
        // Rounds the distance from the stack's top up to the type's alignment: 13 bytes above it,
        // a type aligned to 8 gets 3 bytes of padding and starts at 16.
        const size_t padding = -(room - static_cast<uint8_t*>(stack_.top)) & (alignof(T) - 1);
        if (padding + size <= static_cast<size_t>(static_cast<uint8_t*>(stack_.end) - room)) [[likely]]
            room += padding;
        else
            room = add_stack_block(world_, stack_, size)->space();
        stack_.current = room + size;
        return reinterpret_cast<T*>(room);
    }
    // Releases whatever was taken since the mark, so marks must be given back in the reverse order
    // of their making. A mark in an earlier block means that the blocks taken since have to go
    // too.
    void give_back(void* mark) {
        if (top_block(stack_)->holds(mark)) [[likely]]
            stack_.current = mark;
        else
            free_stack_to(world_, stack_, mark);
    }
    // Keeps absent and empty apart: no text gives a null pointer, an empty one a copy that holds
    // just the NUL.
    const char* make_nullterm(std::optional<std::string_view> text) {
        if (!text) return nullptr;
        char* const copy = take<char>(text->size() + 1);
        *std::ranges::copy(*text, copy).out = 0;
        return copy;
    }
    // Handlers take 32-bit lengths. A longer text fails here instead of arriving with a length cut
    // short.
    uint32_t length_of(size_t size) {
        if (size > UINT32_MAX) fail(world_, Row::XmlTooComplex);
        return static_cast<uint32_t>(size);
    }

    // ---- handlers

    // What the handler gets for an argument: a text becomes a copy.
    template <class T>
    auto for_handler(T argument) {
        if constexpr (std::is_same_v<T, std::string_view> ||
                      std::is_same_v<T, std::optional<std::string_view>>)
            return make_nullterm(argument);
        else
            return argument;
    }

    // The handler is read from the table only now: the one before may have changed it.
    template <class Handler, class... Arguments>
    void call(Handler SaxHandlerTable::*slot, Arguments... arguments) {
        // A missing handler counts as one that returned 0. Any other result ends the parse at
        // once.
        const Handler handler = handlers_.*slot;
        if (!handler) return;
        if (const int value = handler(userData_, arguments...)) throw Stopped{value};
    }
    // ... behind the text so far, with copies that last for the call.
    template <class Handler, class... Arguments>
    void tell(Handler SaxHandlerTable::*slot, Arguments... arguments) {
        // The order matters: the characters handler may change the table, so the slot is looked at
        // only after the text is out. Without a handler no copies are made, but the text has been
        // cut all the same.
        output_buffer();
        if (!(handlers_.*slot)) return;
        void* const mark = stack_.current;
        call(slot, for_handler(arguments)...);
        give_back(mark);
    }

    // ---- text

    void add_text() {
        // Fills the buffer and empties it until the rest of the run fits. A cut never falls inside
        // a UTF-8 character: with 2047 bytes gathered and a two-byte character next, fitting goes
        // from 1 to 0, the buffer goes out as it is, and the character opens the next one.
        while (reader_.run().size() > kLongestText - textLength_) {
            size_t fitting = kLongestText - textLength_;
            while (fitting && (reader_.run()[fitting] & 0xC0) == 0x80) --fitting;
            textLength_ += reader_.run().copy(text_ + textLength_, fitting);
            reader_.take(fitting);
            output_buffer();
        }
        textLength_ += reader_.run().copy(text_ + textLength_, kLongestText);
    }
    void output_buffer() {
        if (!textLength_) return;
        text_[textLength_] = 0;
        // The length is reset before the handler runs, so the same text can't go out twice, even
        // if the handler stops the parse.
        call(&SaxHandlerTable::characters, text_, static_cast<uint32_t>(std::exchange(textLength_, 0)));
    }

    // ---- elements

    void check_name(std::string_view name) {
        if (const auto fault = zeqEXDCheckName(name)) reader_.fail_quoting(*fault, name);
    }
    // One copy serves both names: for "a:item" the local name points 2 bytes into it. The URI is
    // handed on as the reader's own pointer.
    SaxElement copy_of(const ExdQName& qname) {
        const char* const name = make_nullterm(qname.name);
        return {qname.namespaceUri, name + (qname.name.size() - qname.local.size()), name};
    }

    void startTag() {
        const ExdTag& tag = reader_.tag();
        // Only the first element is checked, as the exchange clears the restriction; later roots
        // under SAX_MANY_ROOTS pass. No namespace is checked as an empty URI.
        if (rootRestriction_) {
            const char* const uri = tag.qname.namespaceUri ? tag.qname.namespaceUri : "";
            if (!zeqEXCheckAnyUri(std::exchange(rootRestriction_, nullptr), uri))
                fail(world_, Row::XmlInvalidUri, uri);
        }
        // The reader has already vouched for a simple name, which saves a second look at most
        // tags.
        if (!tag.hasSimpleName) check_name(tag.qname.name);
        OpenElement* const element = take<OpenElement>();
        *element = {element_, copy_of(tag.qname), tag.qname.name.size()};
        element_ = element;

        // The element's record and name lie below this mark and stay until its end tag; the
        // attributles lie above it and last for the call only.
        void* const mark = stack_.current;
        SaxAttribute* last = nullptr;
        for (const ExdAttribute& attribute : tag.attributes) {
            check_name(attribute.qname.name);
            const SaxElement names = copy_of(attribute.qname);
            // The value as written gives enough room, since replacing references never makes it
            // longer.
            char* const value = take<char>(attribute.value.size() + 1);
            char* const end = zeqEXDResolveCharrefs(attribute, value);
            *end = 0;
            // Each attribute links to the one before it, so the handler gets the last of the tag
            // and walks back to the first. A tag without attributes passes null.
            last = new (take<SaxAttribute>()) SaxAttribute{names.namespaceUri,     names.localName,
                                                           names.qualifiedName,    value,
                                                           length_of(end - value), last};
        }
        call(&SaxHandlerTable::startElement, &element->view, last);
        give_back(mark);
    }

    void check_repeats() {
        for (const ExdAttribute& attribute : reader_.tag().attributes) {
            if (attribute.isRepeated && !attribute.qname.namespaceUri)
                reader_.zeqEXDenError(Row::XmlAttributeRepeated, attribute.qname.name);
        }
    }

    // Compares with the copied name on the stack, since the piece that held the start tag may be
    // gone by now. The first check also keeps an end tag outside of every element from reaching a
    // null element_.
    void check_end_tag() {
        if (!element_) fail(world_, Row::XmlStartOrEmptyTagExpected);
        const std::string_view name = reader_.end_tag().name;
        if (name != std::string_view(element_->view.qualifiedName, element_->nameLength))
            reader_.zeqEXDenError(Row::XmlEndTagMismatch, name);
    }

    void endTag() {
        call(&SaxHandlerTable::endElement, &element_->view, nullptr);
        const ExdTag& tag = reader_.tag();
        // Walks only the bindings made on this tag: the list goes on into those of the parent,
        // where outer_bindings() points. A tag that declares two prefixes gets two calls, and one
        // without declarations gets none.
        for (const ExdNamespace* binding = tag.bindings; binding != tag.outer_bindings();
             binding = binding->next)
            call(&SaxHandlerTable::endPrefixMapping, binding->prefix.data());
        // The record's own address serves as the mark, so the element goes from the stack along
        // with its name, and the enclosing one becomes current.
        give_back(std::exchange(element_, element_->enclosing));
    }

    // ---- the reader's events

    void startPrefixMapping(const ExdNamespace& binding) override {
        // Both arguments are plain pointers, which for_handler() passes on without a copy.
        tell(&SaxHandlerTable::startPrefixMapping, binding.prefix.data(), binding.uri);
    }
    void startCDATA() override { tell(&SaxHandlerTable::startCDATA); }
    void endCDATA() override { tell(&SaxHandlerTable::endCDATA); }
    void startEntity(std::string_view name) override { tell(&SaxHandlerTable::startEntity, name); }
    void endEntity(std::string_view name) override { tell(&SaxHandlerTable::endEntity, name); }

    // The flag has the reader go through instructions even when no handler would hear of them.
    bool wants_remarks() const override {
        return handlers_.comment || handlers_.processingInstruction || flags_ & SAX_CHECK_INSTRUCTIONS;
    }
    // Without a handler these three don't cut the text around them.
    void comment(std::string_view text) override {
        // Tested here because tell() sends the text out before it looks for a handler. Without
        // one, "ab<!--x-->cd" can reach the characters handler as "abcd" in one call.
        if (handlers_.comment) tell(&SaxHandlerTable::comment, text, length_of(text.size()));
    }
    void processingInstruction(std::string_view target, std::string_view data) override {
        if (handlers_.processingInstruction)
            tell(&SaxHandlerTable::processingInstruction, target, data, length_of(data.size()));
    }
    // No copies: a short reference would cost the length of the identifiers.
    void unexpEntityRef(std::string_view name, const ExternalId& id) override {
        // The bare pointers rely on the NUL behind each identifier. A system identifier must be
        // present here; the public one may be missing and is then null.
        if (handlers_.unexpEntityRef)
            tell(&SaxHandlerTable::unexpEntityRef, name, id.systemLiteral->data(),
                 id.publicId ? id.publicId->data() : nullptr);
    }

    void xmlDecl(std::string_view version, std::optional<std::string_view> encoding,
                 int standalone) override {
        tell(&SaxHandlerTable::xmlDecl, version, encoding, standalone);
    }
    void startDoctypeDecl(std::string_view name, const ExternalId& id, bool hasSubset) override {
        // An identifier that the declaration doesn't have reaches the handler as null.
        tell(&SaxHandlerTable::startDoctypeDecl, name, id.systemLiteral, id.publicId, int{hasSubset});
    }
    void endDoctypeDecl(std::string_view name) override { tell(&SaxHandlerTable::endDoctypeDecl, name); }
    void unparsedEntityDecl(std::string_view name, const ExternalId& id, std::string_view notation) override {
        tell(&SaxHandlerTable::unparsedEntityDecl, name, id.systemLiteral, id.publicId, notation);
    }
    void notationDecl(std::string_view name, const ExternalId& id) override {
        tell(&SaxHandlerTable::notationDecl, name, id.systemLiteral, id.publicId);
    }

    World& world_;
    const SaxHandlerTable& handlers_;
    void* const userData_;
    StackMemory& stack_;
    const NamespaceRestriction* rootRestriction_;
    const uint32_t flags_;
    char* text_ = nullptr;
    size_t textLength_ = 0;
    // The innermost open element, linked to those around it; null outside of the root, by which
    // parse() knows that a root has ended.
    OpenElement* element_ = nullptr;
    // Declared behind the text and element fields, because it gets this object for its events
    // while it is built; by then those fields have their initial values.
    XmlReader reader_;
    PositionsFrom positions_;
};

// Answers from the running reader if there is one, else with the place stored last. The caller may
// pass null for a number it doesn't want.
int zeqEXDGetPosition(ZeqGlobal* record, uint32_t* line, uint32_t* column) {
    World* const world = world_of(record);
    if (!world) return ZEQ_BAD_ARGUMENT;
    const TextPosition position = world->call.exerReader ? world->call.exerReader->position() : world->saxEnd;
    if (line) *line = position.line;
    if (column) *column = position.column;
    return 0;
}

// Returns what a handler stopped it with. The application is called throughout, so the whole parse is one
// call of it: a jump out of a handler passes only frames that own nothing.
int parse(World& world, const SaxRequest& request) {
    Stream stream(world, request);
    // Opened ahead of the parser state, because the reader needs its first piece when it is built.
    // The application's function runs here, so this call has a jump target of its own.
    const auto first = with_jump_target(world, [&] { return stream.open(); });
    SaxState state(world, request, first.value_or(""), first && stream.has_pieces() ? &stream : nullptr);
    const Restore unhook(world.saxPositionFunction);
    if (request.flags & SAX_POSITIONS) world.saxPositionFunction = zeqEXDGetPosition;
    try {
        const uint64_t consumed = with_jump_target(world, [&] {
            state.parse();
            return stream.close(state.reader().consumed());
        });
        // The caller's length changes only on request, and only after a parse that noted no error.
        if (request.flags & SAX_STORE_CONSUMED && !world.mode.firstError) request.input.length = consumed;
        return 0;
    } catch (const Stopped& stopped) {
        // The reader goes away on return, so the place of the stop is kept for later questions
        // about the position.
        world.saxEnd = state.reader().position();
        return stopped.value;
    } catch (const Raised&) {
        if (!world.saxEnd.line) state.error_position();  // the message has named none
        throw;
    }
}

}  // namespace

}  // namespace qorvun

using namespace qorvun;

// Record, input, handlers and stack are required; the user data, root restriction and streams may
// be null.
int zeqSAXParse(ZeqGlobal* record, DataBuffer* input, void* userData, const SaxHandlerTable* handlers,
                StackMemory* stack, const void* rootRestriction, const void* streams, uint32_t flags) {
    World* const world = world_of(record);
    if (!world || !input || !handlers || !stack) return ZEQ_BAD_ARGUMENT;
    // Kept apart from the code: the inner function returns 0 even when a handler stopped the
    // parse, so run_call() doesn't take the handler's value for an error.
    int stop = 0;
    const int code = run_call(*world, {.operation = ZEQ_DECODING, .isService = true}, [&](World&) {
        world->mode.isDecoder = true;
        world->mode.avoidsPools = true;
        world->mode.relaxed = record->decodingFlags & ZEQ_RELAXED;
        world->saxEnd = {};
        record->pduNumber = 0;
        stop = parse(*world, {*input, userData, *handlers, *stack,
                              static_cast<const NamespaceRestriction*>(rootRestriction),
                              static_cast<const ExdStreamTable*>(streams), flags});
        return 0;
    });
    // A handler's own value goes straight back to the caller, without the jump that an error code
    // can cause.
    if (stop) return stop;
    // No jump may pass a call that waits for this one.
    if (code && record->jumpTarget && !world->in_call())
        longjmp(*static_cast<jmp_buf*>(record->jumpTarget), code);
    // An error arrives here as a plain result if no jump target is set or if this call runs inside
    // another one.
    return code;
}
