// Composing messages: text, argument, the path to the value, the position in the input.
#include "core/errors/errors.h"

#include <charconv>
#include <cinttypes>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string>
#include <utility>

#include "core/application_call.h"
#include "core/call.h"
#include "core/frame.h"
#include "core/world.h"
#include "model/fields.h"
#include "model/names.h"

namespace qorvun {

namespace {

// The size comes from the array member itself, so the limits below follow when messageBuffer
// changes.
constexpr size_t kRecordBuffer = sizeof(ZeqGlobal::messageBuffer);

// A new message makes the one before it invalid, so the long text is released here, before
// anything is written. Outside of a call messageOf keeps its value; zeq_apiError sets it itself
// once it has opened a service for printing.
void begin_message(World& world) {
    free_ext_errMsg(world);
    if (world.in_call()) world.messageOf = MessageOf::ThisCall;
}

// A text that begins in the world's message buffer and moves to memory of its own when it outgrows it.
class MessageText {
public:
    // The text starts in memory that belongs to the record. Once it has grown it has no owner
    // until keep() hands it to the world, as there is no destructor, so every use has to end with
    // keep().
    explicit MessageText(World& world) : world_(world), text_(world.record->messageBuffer) {
        begin_message(world);
        text_[0] = 0;
    }

    [[gnu::format(printf, 2, 3)]] void add(const char* format, ...) {
        va_list arguments;
        va_start(arguments, format);
        va_list again;
        // Formatting uses up an argument list, and the text may be formatted twice, so the second
        // pass needs a copy taken before the first.
        va_copy(again, arguments);
        // The first pass mainly measures: it may write a cut text, but length_ doesn't move. After
        // make_room the second pass writes the whole piece at the same offset, perhaps in other
        // memory. An empty or failed result adds nothing.
        const int needed = vsnprintf(text_ + length_, capacity_ - length_, format, arguments);
        if (needed > 0 && make_room(static_cast<size_t>(needed))) {
            vsnprintf(text_ + length_, capacity_ - length_, format, again);
            length_ += static_cast<size_t>(needed);
        }
        va_end(again);
        va_end(arguments);
    }

    // Like "%f", which would write the decimal mark of the process's locale.
    void add_real(double number) {
        // Room for the longest double in fixed notation: a sign, 309 digits, the point and 6
        // decimals are 317 characters, and the array has 324.
        char digits[std::numeric_limits<double>::max_exponent10 + 16];
        // to_chars writes no terminator, so the length goes along as the precision of "%.*s".
        const auto [end, _] = std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, 6);
        add("%.*s", static_cast<int>(end - digits), digits);
    }

    // At most `limit` characters; a longer text shows its first 40.
    void add_quoted(const char* text, size_t limit, const char* open, const char* close) {
        // With a limit of 127, a text of 127 characters is shown whole, while one of 128 becomes
        // its first 40 and "...", still between the marks.
        const bool whole = strlen(text) <= limit;
        add(whole ? "%s%s%s" : "%s%.40s...%s", open, text, close);
    }

    void drop(size_t count) { text_[length_ -= count] = 0; }

    const char* text() const { return text_; }

    // Leaves the text where zeqGetErrMsg finds it.
    void keep() {
        // A text that never grew is already in place. Otherwise the world takes over the memory,
        // which free_ext_errMsg gives back later, and the record's buffer gets the beginning for
        // those who read it directly.
        if (text_ == world_.record->messageBuffer) return;
        world_.longMessage = text_;
        constexpr char cut[] = "...\n";
        char* buffer = world_.record->messageBuffer;
        // A text moves only when it doesn't fit into the record's buffer, so there are enough
        // characters to copy. The size of `cut` includes its terminator, which ends the shortened
        // text.
        memcpy(buffer, text_, kRecordBuffer - sizeof cut);
        memcpy(buffer + kRecordBuffer - sizeof cut, cut, sizeof cut);
    }

private:
    bool make_room(size_t more) {
        // Strictly less, since the terminator needs a character too.
        if (length_ + more < capacity_) return true;
        if (exhausted_) return false;
        // Rounds up to a multiple of 512 that is always greater than the length: 520 gives 1024,
        // and 1024 gives 1536, so the terminator fits.
        const size_t capacity = (length_ + more) / 512 * 512 + 512;
        auto* grown = static_cast<char*>(world_.internalMalloc(capacity));
        if (!grown) {
            exhausted_ = true;  // what fits stays; the row's own code still ends the call
            text_[length_] = 0;
            return false;
        }
        memcpy(grown, text_, length_);
        // Only memory from an earlier growth is freed; the first buffer is part of the record.
        if (text_ != world_.record->messageBuffer) world_.internalFree(text_);
        text_ = grown;
        capacity_ = capacity;
        return true;
    }

    World& world_;
    char* text_;
    size_t length_ = 0;
    size_t capacity_ = kRecordBuffer;
    bool exhausted_ = false;
};

// The name of the child at which a frame stands, or null when it has none; callers then fall back
// to its number.
const char* child_name(const World& world, const ContextFrame& frame) {
    static constexpr const char* _DURnamearray[] = {
        "number-of-digits", "fractional-value", "years",          "months", "weeks", "days", "hours",
        "minutes",          "seconds",          "fractional-part"};
    if (frame.kind == FrameKind::Duration || frame.kind == FrameKind::Fraction) {
        // Both kinds share one list. A fraction's number 1 gives index 0, "number-of-digits"; a
        // duration's number 1 gives index 2, "years", and its 8 gives index 9, "fractional-part".
        // Number 0 and indexes past the end go on to the schema's name.
        const auto i = static_cast<size_t>(frame.number - 1 + (frame.kind == FrameKind::Duration ? 2 : 0));
        if (frame.number && i < std::size(_DURnamearray)) return _DURnamearray[i];
    }
    return frame.child ? component_name(world.schema, *frame.child) : nullptr;
}

// A walk can bring its own way of naming types; without one the schema's display name is used.
const char* type_name(const World& world, const TypeRecord& type) {
    return world.mode.typeName ? world.mode.typeName(world, type) : display_name(type);
}

// The upper two bits of a tag are its class, the lower 14 its number: 0x4005 is written as
// "[APPLICATION 5]" and 0x8003 as "[3]", as ASN.1 notation names no class for context-specific
// tags.
void add_tag(MessageText& out, uint16_t tag) {
    constexpr const char* classes[] = {"UNIVERSAL ", "APPLICATION ", "", "PRIVATE "};
    out.add("[%s%d]", classes[tag >> 14], tag & 0x3FFF);
}

void add_character(MessageText& out, uint64_t code) {
    // Printable ASCII is shown as itself. Anything else is shown as four octets, highest first:
    // 0x20AC becomes {0,0,32,172}.
    if (code < 0x7F && code >= 0x20)
        out.add("'%c'", static_cast<char>(code));
    else
        out.add("{%u,%u,%u,%u}", static_cast<unsigned>(code >> 24 & 0xFF),
                static_cast<unsigned>(code >> 16 & 0xFF), static_cast<unsigned>(code >> 8 & 0xFF),
                static_cast<unsigned>(code & 0xFF));
}

// The kind alone decides how the address is read, so the argument must have the type that the
// row's entry announces.
void add_argument(MessageText& out, const World& world, ArgumentKind kind, const void* argument) {
    const auto* text = static_cast<const char*>(argument);
    switch (kind) {
        case ArgumentKind::Name: {
            // Prefers the name of the component at which the innermost frame stands; the number
            // passed as the argument serves only when there is no name.
            const ContextFrame* frame = world.call.errorContext;
            if (const char* name = frame ? child_name(world, *frame) : nullptr)
                out.add_quoted(name, 509, "\"", "\"");
            else
                out.add("#%" PRId64, load<int64_t>(argument));
            break;
        }
        case ArgumentKind::TagPair: {
            const auto tags = load<TagPair>(argument);
            add_tag(out, tags.found);
            if (tags.expected) {
                out.add(" (expected tag ");
                add_tag(out, tags.expected);
                out.add(")");
            }
            break;
        }
        case ArgumentKind::Signed:
            out.add("%" PRId64, load<int64_t>(argument));
            break;
        case ArgumentKind::Unsigned:
            out.add("%" PRIu64, load<uint64_t>(argument));
            break;
        case ArgumentKind::Double:
            out.add_real(load<double>(argument));
            break;
        case ArgumentKind::Quoted:
        case ArgumentKind::QuotedNumber:
            out.add_quoted(text, 127, "'", "'");
            break;
        case ArgumentKind::Character:
            add_character(out, load<uint64_t>(argument));
            break;
        case ArgumentKind::Plain:
            out.add_quoted(text, 129, "", "");
            break;
        case ArgumentKind::None:
            break;
    }
}

// "; check field 'b' (type: INTEGER) of element #2 (type: Rec) PDU #1 'List'"
void add_path(MessageText& out, const World& world, Row row) {
    out.add("; check");
    const ContextFrame* inner = world.call.errorContext;
    // A root frame has something around it worth describing only when its call is nested in
    // another.
    const bool hasPath = inner && inner->parent && (inner->kind != FrameKind::Root || world.mode.nestedCall);
    const bool namesPdus = world.mode.isDecoder || world.mode.checking;
    int64_t pdu = world.record->pduNumber;
    if (hasPath) {
        if (row == Row::PaddingNotZero)
            out.add(" the data before");
        else if (inner->parent->number < 0)
            out.add(" the data after");

        bool passedUnnamed = false;
        bool described = false;
        // A frame tells which child it stands at, and the child's own frame tells the type, so
        // `inner` stays one step behind `frame`. In the example above, the frame of Rec gives
        // "field 'b'" and the one below it "INTEGER"; then the frame of List gives "element #2"
        // and that of Rec its type.
        for (const ContextFrame* frame = inner->parent; frame; frame = frame->parent) {
            if (frame->kind == FrameKind::Root) {
                // The number of an outer root replaces the record's, so the message ends with the
                // PDU that the whole path starts from.
                if (frame->number) pdu = frame->number;
                // The value of a nested call is part of the value of the outer one.
                if (!frame->parent || frame->parent->kind == FrameKind::Root) break;
                // `inner` stays as it is, so the type of the nested value goes with the outer
                // field that contains it.
                continue;
            }
            const char* name = child_name(world, *frame);
            if (frame->kind == FrameKind::Pdu) {
                if (namesPdus) out.add(" PDU #%" PRId64, frame->number);
            } else if (frame->number == 0 && !name && !passedUnnamed) {
                // The first frame with neither number nor name is left out, and its type stands in
                // for that of its child. A further one is described as "#0".
                passedUnnamed = true;
                inner = frame;
                continue;
            } else {
                out.add(frame->kind == FrameKind::Elements ? " element" : " field");
                if (name)
                    out.add(" '%s'", name);
                else
                    out.add(" #%" PRId64, std::abs(frame->number));
            }
            if (inner->type) out.add(" (type: %s)", type_name(world, *inner->type));
            out.add(" of");
            described = true;
            inner = frame;
        }
        // Each step ends in " of" for the next one; the last has none, as the PDU follows
        // directly.
        if (described) out.drop(sizeof " of" - 1);
    }
    out.add(" PDU #%d", static_cast<int>(pdu));
    // After the loop `inner` is the outermost frame below the root, so this is the type of the PDU
    // itself.
    if (inner && inner->type) out.add(" '%s'", type_name(world, *inner->type));
}

void add_numbers(MessageText& out, const ContextFrame& frame) {
    // Recursion to the parent first puts the numbers in order from the outside in. It stops at the
    // nearest root and doesn't test for null, so the chain must have one.
    if (frame.kind == FrameKind::Root) return out.add("%" PRId64, frame.number);
    add_numbers(out, *frame.parent);
    if (frame.kind != FrameKind::Pdu && frame.number) out.add(".%" PRId64, frame.number);
}

void add_position(MessageText& out, const World& world) {
    const PositionSource& source = world.mode.positions;
    const auto [line, column] = source.find ? source.find(source.reader) : TextPosition{};
    if (!line && !column) return;
    // Without a PDU number zeqDenError adds no path, so the position needs an introduction of its
    // own.
    if (!world.record->pduNumber) out.add("; check PDU");
    if (line)
        out.add(" at line %u position %u", line, column);
    else
        out.add(" at position %u (0x%x)", column, column);
}

}  // namespace

void free_ext_errMsg(World& world) {
    // The pointer is cleared before the memory goes, and a second call finds nothing to free.
    if (char* const message = std::exchange(world.longMessage, nullptr)) world.internalFree(message);
}

Verdict verdict_on(const World& world, Row row) {
    const bool goesOn = world.is_ber() && world.mode.isDecoder && world.mode.printErrors &&
                        !world.mode.checking && !(message(row).flags & kSevere);
    return goesOn ? Verdict::GoOn : Verdict::End;
}

Verdict zeqDenError(World& world, Row row, const void* argument) {
    ZeqGlobal* record = world.record;
    // This hook gets the row and the raw argument before the message is begun, so the buffer
    // doesn't hold this error's text yet.
    if (record->userHookTable && record->userHookTable->error) {
        const ApplicationTurn turn(world);
        record->userHookTable->error(record, static_cast<int>(row), argument);
    }

    const MessageEntry& entry = message(row);
    MessageText out(world);
    if (entry.text[0] == '0') out.add("%c", world.mode.isDecoder ? 'D' : 'E');
    out.add("%s", entry.text);
    if (argument) add_argument(out, world, argument_kind(entry), argument);
    if (!(entry.flags & kNoContext)) {
        if (record->pduNumber) add_path(out, world, row);
        // The checker looks at a complete value; where the decoder stands by then says nothing.
        if (!(world.mode.checking && world.mode.isDecoder)) add_position(out, world);
    }
    out.add(".\n");
    // The message must be in its final place before printing and before errorHook, both of which
    // can lead to application code that asks for it.
    out.keep();
    if (world.mode.printErrors) zeqPrint(record, "%s", out.text());

    if (!world.mode.firstError) world.mode.firstError = entry.returnCode;
    // Unlike the first code, the row is replaced by each further error.
    world.lastErrorRow = row;
    if (world.errorHook) {
        const ApplicationTurn turn(world);
        world.errorHook(record);
    }
    return verdict_on(world, row);
}

void compose_numbered_path(World& world) {
    const ContextFrame* const inner = world.call.errorContext;
    // Returns before a MessageText is made, so the message that is there stays when there is no
    // path to tell.
    if (!inner || inner->kind == FrameKind::Root) return;
    MessageText out(world);
    // Starts at the parent, because the number of the innermost frame would name a child of the
    // value, not the value.
    add_numbers(out, *inner->parent);
    out.keep();
}

int zeq_apiError(ZeqGlobal* record, Row row, char prefix, const char* argument) {
    World* world = world_of(record);
    if (world) begin_message(*world);
    const MessageEntry& entry = message(row);
    const char* quote = argument_kind(entry) == ArgumentKind::Quoted ? "'" : "";
    // Writes to the record's buffer only, and a text that is too long is cut. With a world,
    // begin_message has released any long message, so zeqGetErrMsg finds this one.
    snprintf(record->messageBuffer, kRecordBuffer, "%c%s%s%s%s.\n", prefix, entry.text, quote, argument,
             quote);
    const uint64_t flags = prefix == 'D' ? record->decodingFlags : record->encodingFlags;
    const bool prints = flags & DEBUGPDU || (world && world->debugFlags & ZEQ_DEBUG_ERRORS);
    if (prints && world && !world->in_call()) {
        // For a print hook the call still runs.
        run_call(*world, {.operation = record->runningOperation, .isService = true}, [&](World& w) {
            // begin_message ran outside of a call and left this unset.
            w.messageOf = MessageOf::ThisCall;
            zeqPrint(record, "%s", record->messageBuffer);
            return 0;
        });
    } else if (prints) {
        zeqPrint(record, "%s", record->messageBuffer);
    }
    return static_cast<int>(entry.returnCode);
}

int zeq_apiError(ZeqGlobal* record, Row row, char prefix, int64_t argument) {
    return zeq_apiError(record, row, prefix, std::to_string(argument).c_str());
}

void detail::raise(World& world, Row row, const void* argument) {
    // The code thrown is that of this row, even when an earlier error has set firstError.
    if (world.mode.errorRoutine(world, row, argument) == Verdict::End)
        throw Raised{row, static_cast<int>(message(row).returnCode)};
}

void detail::raise_for_good(World& world, Row row, const void* argument) {
    // The routine still composes and reports the message; only its verdict is ignored, since the
    // caller can't go on.
    world.mode.errorRoutine(world, row, argument);
    throw Raised{row, static_cast<int>(message(row).returnCode)};
}

}  // namespace qorvun

using namespace qorvun;

char* zeqGetErrMsg(ZeqGlobal* record) {
    if (!record) return nullptr;
    const World* world = world_of(record);
    // The start of an outer zeqEncode or zeqDecode empties the buffer but leaves the long message
    // allocated. Without the test of the first character, its old text would be returned for the
    // new call. The result belongs to the record or the world, and a long one lasts only until the
    // next message begins.
    const bool isLong = world && world->longMessage && record->messageBuffer[0];
    return isLong ? world->longMessage : record->messageBuffer;
}
