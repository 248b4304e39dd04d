// Parses a document and writes down its events: "ns(p,u) <p:{u}a y='2'> 'hi' </p:{u}a> /ns(p)".
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "qorvun.h"

namespace qorvun::test {

// `parse` fills the input and leaves the rest to `run`, which hands zeqSAXParse the recorder
// itself as the handlers' address. The entries of `handlers` turn their arguments into text, and
// `note` appends it with a space to `events_`. The settings `flags`, `rootRestriction`, `onEvent`
// and `handlers` stay as they are between parses.
class SaxRecorder {
public:
    explicit SaxRecorder(ZeqGlobal* world) : world_(world) {}

    // The events; behind them the message of an error, or the value of a stop.
    std::string parse(std::string_view document) {
        // The copy has exactly the document's size, so no NUL and nothing else of the caller's
        // text follows the last octet.
        const std::vector<char> exact(document.begin(), document.end());
        return run({exact.size(), const_cast<char*>(exact.data())}, nullptr);
    }
    // The last size repeats. Each piece is overwritten and released when the next is asked for.
    std::string parse(std::string_view document, std::vector<size_t> sizes) {
        static constexpr ExdStreamTable kStream = {next_piece, next_piece, close};
        rest_ = document;
        sizes_ = std::move(sizes);
        // `sizes` needs at least one entry unless the document is empty. `closings` is not reset
        // here, so it adds up over the parses of one recorder.
        piecesGiven = 0;
        return run({0, this}, &kStream);
    }

    uint32_t flags = 0;
    const NamespaceRestriction* rootRestriction = nullptr;
    std::function<int(const std::string& event)> onEvent;  // gives the handler's result

    int code = 0;
    uint64_t inputLength = 0;  // afterwards; `close` tells the octets that were not read
    size_t piecesGiven = 0;
    // Calls of `close` since the recorder was made.
    int closings = 0;

    // Lambdas without captures, so that they convert to plain function pointers; `r` is the
    // recorder. Tests may replace or clear entries, even from `onEvent` during a parse.
    SaxHandlerTable handlers = {
        .reserved = {},
        .xmlDecl =
            [](void* r, Text version, Text encoding, int standalone) {
                return note(r, "xml" + list({version, encoding, std::to_string(standalone).c_str()}));
            },
        .startDoctypeDecl =
            [](void* r, Text name, Text system, Text id, int subset) {
                // The system identifier comes before the public one, as in the other declarations
                // below.
                return note(r, "doctype" + list({name, system, id, subset ? "[" : nullptr}));
            },
        .endDoctypeDecl = [](void* r, Text name) { return note(r, "/doctype" + list({name})); },
        .unparsedEntityDecl =
            [](void* r, Text name, Text system, Text id, Text notation) {
                return note(r, "unparsed" + list({name, system, id, notation}));
            },
        .notationDecl =
            [](void* r, Text name, Text system, Text id) {
                return note(r, "notation" + list({name, system, id}));
            },
        .startElement =
            [](void* r, const SaxElement* element, const SaxAttribute* attribute) {
                std::string event = "<" + name_of(*element);
                for (; attribute; attribute = attribute->next)
                    event +=
                        " " + name_of(*attribute) + "=" + quoted(attribute->value, attribute->valueLength);
                return note(r, event + ">");
            },
        .endElement = [](void* r, const SaxElement* element,
                         const SaxAttribute*) { return note(r, "</" + name_of(*element) + ">"); },
        .characters = [](void* r, Text text, uint32_t length) { return note(r, quoted(text, length)); },
        .startPrefixMapping =
            [](void* r, Text prefix, Text uri) {
                return note(r, "ns" + list({prefix, uri}));
            },
        .endPrefixMapping = [](void* r, Text prefix) { return note(r, "/ns" + list({prefix})); },
        .processingInstruction =
            [](void* r, Text target, Text data, uint32_t length) {
                return note(r, "?" + (target + quoted(data, length)));
            },
        .comment = [](void* r, Text text, uint32_t length) { return note(r, "!" + quoted(text, length)); },
        .startCDATA = [](void* r) { return note(r, "["); },
        .endCDATA = [](void* r) { return note(r, "]"); },
        .startEntity = [](void* r, Text name) { return note(r, "&" + std::string(name)); },
        .endEntity = [](void* r, Text name) { return note(r, std::string(name) + ";"); },
        .unexpEntityRef =
            [](void* r, Text name, Text system, Text id) {
                return note(r, "external" + list({name, system, id}));
            },
    };

private:
    using Text = const char*;

    // A null text is written as "-" and an empty one as nothing, which keeps them apart: {"",
    // nullptr} gives "(,-)".
    static std::string list(std::initializer_list<Text> texts) {
        std::string all;
        for (const Text text : texts) all += (all.empty() ? "(" : ",") + std::string(text ? text : "-");
        return all + ")";
    }
    static std::string quoted(Text text, uint32_t length) {
        // Reads the character behind the text, so a handler must be given at least one readable
        // octet more than `length`.
        return "'" + std::string(text, length) + (text[length] ? "' without NUL" : "'");
    }
    template <class Named>
    static std::string name_of(const Named& named) {
        // The constructor takes a range: `localName` points into `qualifiedName`, so this is the
        // prefix with its colon, or empty. "p:a" in namespace "u" becomes "p:" + "{u}" + "a".
        std::string name(named.qualifiedName, named.localName);
        if (named.namespaceUri) name += "{" + std::string(named.namespaceUri) + "}";
        return name + named.localName;
    }
    static int note(void* address, const std::string& event) {
        SaxRecorder& recorder = *static_cast<SaxRecorder*>(address);
        // Written before `onEvent` is asked, so the event that stops a parse is still in the
        // result.
        recorder.events_ += event + " ";
        return recorder.onEvent ? recorder.onEvent(event) : 0;
    }

    static void* next_piece(ExdContext* context, uint32_t* length) {
        SaxRecorder& r = *static_cast<SaxRecorder*>(context->input);
        if (r.rest_.empty()) return nullptr;
        // Spoils the old piece before it is released, so that a reader still using it would see
        // wrong characters. On the first call the size is 0 and nothing is written.
        std::fill_n(r.piece_.get(), r.pieceSize_, '<');
        // Sizes {6, 3} on 12 octets give 6, 3 and 3. A size of 0 gives an empty piece with a
        // non-null pointer, which differs from the null that ends the input.
        r.pieceSize_ = std::min(r.sizes_[std::min(r.piecesGiven++, r.sizes_.size() - 1)], r.rest_.size());
        r.piece_ = std::make_unique<char[]>(r.pieceSize_);
        r.rest_.remove_prefix(r.rest_.copy(r.piece_.get(), r.pieceSize_));
        *length = static_cast<uint32_t>(r.pieceSize_);
        return r.piece_.get();
    }
    static uint64_t close(ExdContext* context, uint32_t position) {
        SaxRecorder& r = *static_cast<SaxRecorder*>(context->input);
        ++r.closings;
        // What is left of the current piece and what was not yet handed out: 3 - 2 + 3 = 4 if two
        // octets of the second piece above were used.
        return r.pieceSize_ - position + r.rest_.size();
    }

    std::string run(DataBuffer input, const ExdStreamTable* stream) {
        alignas(8) char block[64];
        StackMemory stack;
        zeqInitStackMem(&stack, block, sizeof block);
        // After a successful parse the stack must stand here again; otherwise the text added below
        // makes the comparison in the test fail.
        const void* const start = stack.current;
        events_.clear();
        // Without this the message of an earlier parse would be taken for that of a handler's
        // stop, which leaves none.
        world_->messageBuffer[0] = 0;
        code = zeqSAXParse(world_, &input, this, &handlers, &stack, rootRestriction, stream, flags);
        inputLength = input.length;
        if (code == 0 && stack.current != start) events_ += "and the stack was not given back ";
        zeqFreeStack(world_, &stack);
        // Either form ends in one surplus character, the message's line break or the added space,
        // which `pop_back` removes as it does the space behind the last event.
        if (code) events_ += *zeqGetErrMsg(world_) ? zeqGetErrMsg(world_) : std::to_string(code) + " ";
        if (!events_.empty()) events_.pop_back();
        return events_;
    }

    ZeqGlobal* world_;
    std::string events_;
    // Only a view: the caller's document must live until `parse` returns.
    std::string_view rest_;
    std::vector<size_t> sizes_;
    std::unique_ptr<char[]> piece_;
    size_t pieceSize_ = 0;
};

}  // namespace qorvun::test
