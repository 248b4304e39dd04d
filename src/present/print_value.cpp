// Values in ASN.1 value notation (X.680 17), for people to read. Values are printed because something is
// wrong with them, so bad data is shown where it stands, and the rest follows.
#include <memory>

#include "core/application_call.h"
#include "core/call.h"
#include "core/inner_call.h"
#include "core/process_wide.h"
#include "core/restore.h"
#include "core/user_functions.h"
#include "model/named_numbers.h"
#include "model/names.h"
#include "present/display_text.h"
#include "present/notation.h"
#include "present/value_out.h"
#include "qorvun/present.h"
#include "qorvun/variables.h"

namespace qorvun {

// Prints a PDU by walking its value recursively. printPDU puts the control table in force,
// print_pdu finds the type and has run_call execute print_all, and ValuePrinter::print then picks
// a method by the family of each value, which calls print again for what lies inside. Text gathers
// in one ValueOut, and whatever prints by itself needs that flushed first. Nesting is kept in the
// World: print() counts printDepth, and line ends take their indentation from it less an
// adjustment, keeping the last printLevel when that would be negative.
int line_level(World& world, int adjust) {
    const int level = world.printDepth - adjust;
    if (level >= 0) world.printLevel = level;
    return world.printLevel;
}

// At printDepth 1, an adjustment of 1 gives no indentation, for braces, and 0 gives two blanks,
// for the items between them.
void new_line(ValueOut& out, int adjust) {
    constexpr size_t kStep = 2;
    out.add('\n');
    out.add_indent(static_cast<size_t>(line_level(out.world, adjust)), kStep);
}

void print_time(ValueOut& out, const TimeStruct& time, bool isUtcTime) {
    // In a UTCTime the difference 0 itself means Z. Other times need the utc flag, and with
    // neither flag nor difference they print no zone.
    add_time(out, time, isUtcTime, isUtcTime ? time.difference == 0 : time.utc != 0);
}

namespace {

using DisplayFunction = void (*)(ZeqGlobal*, char* text);

// Where the braces of a structured value open.
enum class Opening : bool { OnNewLine, Here };

class ValuePrinter {
public:
    explicit ValuePrinter(ValueOut& out) : out_(out), world_(out.world) {}

    void print(const ValueRef& stored, Opening opening = Opening::OnNewLine) {
        ++world_.printDepth;
        const ValueRef value = with_nul(stored.follow());
        // The display function is looked up before the NULL test, so it is also called for a value
        // that has no place.
        if (const DisplayFunction display = display_function(value.type))
            show(value, display);
        else if (!value.place)
            out_.add("<<<<<<NULL>>>>>>");
        else
            print_contents(value, opening);
        --world_.printDepth;
    }

    // The value of another PDU, inside of this one.
    void print_inner(const TypeRef& type, uint8_t* value) {
        out_.add(named_by_kind(type.record()) ? zeq_typename(type.record()) : name_of(type->name));
        out_.add(" : ");
        print({type, value});
    }

private:
    // A REAL text may fill its place, and those who show it look for its end.
    ValueRef with_nul(const ValueRef& value) {
        // Only a text stored inside its parent can lack room for the NUL. With valueSize 8, a
        // count of 7 is used as it is, and a count of 8 is copied to 9 octets; the last is not
        // written here, so allcWork has to supply it as zero.
        if (value.type.kind() != Kind::RealText || !value.inParent) return value;
        const uint64_t size = string_of(value).count;
        if (size < value.type->valueSize) return value;
        return {value.type, static_cast<uint8_t*>(memcpy(allcWork(world_, size + 1), value.place, size))};
    }

    // Needs a place that is not NULL, which print() has made sure of: the cases read it without
    // asking. The opening matters only to families that may put a brace on a new line.
    void print_contents(const ValueRef& value, Opening opening) {
        switch (value.type.family()) {
            case Family::Integer:
            case Family::Enumerated:
                return print_number(value);
            case Family::Boolean:
                return out_.add(*value.place ? "TRUE" : "FALSE");
            case Family::Null:
                return out_.add("NULL");
            case Family::Real:
                return print_real(value);
            case Family::BitString:
                return print_bits(out_, value);
            case Family::OctetString:
            case Family::HugeInteger:
            case Family::Any:
                return print_octets(out_, value);
            case Family::CharString:
            case Family::IsoTime:
                return print_characters(out_, value);
            case Family::Arcs:
            case Family::EncodedOid:
                return print_oid(out_, value);
            case Family::UsefulTime:
                return print_time(out_, load<TimeStruct>(value.place), value.type.kind() == Kind::UtcTime);
            case Family::Components:
                return print_components(value, opening);
            case Family::Choice:
                return print_choice(value);
            case Family::SetOf:
            case Family::SequenceOf:
                return print_elements(value, opening);
            case Family::OpenType:
                return print_open_type(value);
            case Family::Contained:
                return print_contained(value, opening);
            case Family::Unused:
                return;
        }
    }

    // ---- functions of the application that show values of a type

    DisplayFunction display_function(const TypeRef& type) const {
        constexpr unsigned kDisplay = 4;  // flag in name records
        if (!type.schema().has_display_functions()) return nullptr;
        return zeqGetUserFunction<DisplayFunction>(world_, type->name, kDisplay);
    }

    void show(const ValueRef& value, DisplayFunction display) {
        // The application's function prints on its own, so text still held here would otherwise
        // come out behind its text.
        out_.finish();
        char* const text = display_text(value);
        call_application(world_, [&] { return display(world_.record, text), 0; });
    }

    // The function may not come back, and then only work memory is released.
    char* display_text(const ValueRef& value) {
        const auto release = [this](char* text) { zeqFree(world_.record, text); };
        const std::unique_ptr<char, decltype(release)> text(new_display_text(world_, value), release);
        if (!text) return nullptr;
        const size_t size = strlen(text.get()) + 1;
        // The text moves to work memory, and the first copy is freed on return, before the
        // application's function is called.
        return static_cast<char*>(memcpy(work_room(world_, size), text.get(), size));
    }

    // ---- simple values

    void print_number(const ValueRef& value) {
        const TypeRef& type = value.type;
        if (const char* name = name_of_number(type, number_of(value))) return out_.add(name);
        add_number(out_, value);
        // Without names in the schema, each enumerator would be called unknown, so the remark is
        // left out then.
        if (type.family() == Family::Enumerated && type.schema().has_names())
            out_.add(" -- unknown enumerator --");
    }

    void print_real(const ValueRef& value) {
        if (!process_wide(zeqPrintRealFp)) return out_.add("<REAL code not linked>");
        // The REAL printer gets the record and not out_, so the line so far has to go out ahead of
        // it.
        out_.finish();
        process_wide(zeqPrintRealFp)(world_.record, const_cast<TypeRecord*>(&value.type.record()),
                                     value.place);
    }

    // ---- structured values

    // "{", the items with commas behind them, each on a line of its own, "}".
    class Items {
    public:
        // Opening::Here leaves out only the line end before the brace, for a caller that has just
        // begun a line.
        Items(ValueOut& out, Opening opening) : out_(out) {
            if (opening == Opening::OnNewLine) new_line(out_, 1);
        }
        void next() {
            // The separator is '{' for the first item and ',' from then on, so the opening brace
            // is written by the first next(). Two items give "{", "a 1,", "b 2" and "}" on four
            // lines.
            out_.add(separator_);
            separator_ = ',';
            new_line(out_, 0);
        }
        void close() {
            // Without items, no next() has written the opening brace.
            if (separator_ == '{') out_.add('{');
            new_line(out_, 1);
            out_.add('}');
        }

    private:
        ValueOut& out_;
        char separator_ = '{';
    };

    void print_name(const Schema& schema, const FieldRecord& field) {
        const char* name = component_name(schema, field);
        out_.add(name ? name : name_of(nullptr));
    }

    void print_components(const ValueRef& value, Opening opening) {
        const FieldRecord* const holder = relay_holder(value.type);
        Items items(out_, opening);
        for (const Component component : Components(value)) {
            // Skipped components must not reach next(), which would leave a comma with nothing
            // behind it.
            if (!component.present || component.field == holder) continue;
            items.next();
            print_name(value.type.schema(), *component.field);
            out_.add(' ');
            print(component.value);
        }
        items.close();
    }

    void print_choice(const ValueRef& value) {
        const Alternative alternative = selected(value);
        // The number 0 means that no alternative is selected; this has to be settled before the
        // field is dereferenced below.
        if (!alternative.number) return out_.add(value.count_field() ? "<bad choice>" : "<unknown>");
        if (alternative.field == relay_holder(value.type)) return out_.add("<unknown>");
        print_name(value.type.schema(), *alternative.field);
        out_.add(" : ");
        // The name of a removed alternative is still shown, but its value is not touched.
        if (removed(*alternative.field)) return out_.add("<removed>");
        print(alternative.value);
    }

    void print_elements(const ValueRef& value, Opening opening) {
        const Schema& schema = value.type.schema();
        const uint64_t nameField = value.type->universalTag;  // counted from 1
        uint64_t left = capacity_of(world_, value);
        Items items(out_, opening);
        for (const ValueRef element : Elements(value)) {
            // Elements beyond the capacity are not read, whatever the count says: a count of 5 in
            // a place for 3 prints three. The test stands before next(), so no comma is left over.
            if (left-- == 0) break;
            items.next();
            // 0 means elements without a name, 1 stands for field 0.
            if (nameField) {
                print_name(schema, schema.field(static_cast<unsigned>(nameField - 1)));
                out_.add(' ');
            }
            print(element, Opening::Here);
        }
        items.close();
    }

    // ---- values that may be there encoded, decoded or both

    void print_open_type(const ValueRef& value) {
        const OpenTypeRef contents(value);
        // The decoded value is preferred, but without a PDU number its type is unknown, and the
        // encoding is shown instead.
        if (contents.decoded() && contents.pdu_number() != 0) return print_decoded(contents);
        if (!contents.encoding()) return out_.add("<unknown>");
        add_octets(out_, {contents.encoding(), contents.length()}, out_.width);
    }

    void print_decoded(const OpenTypeRef& contents) {
        const TypeRef type = find_pdu(world_, contents.pdu_number(), true);
        if (!type) return out_.add("<error>");
        // print() raises the depth once more for the inner value, which would indent it twice. At
        // depth 3 it is lowered to 2, and print() makes it 3 again. The error return comes before
        // this, so the depth stays balanced.
        --world_.printDepth;
        print_inner(type, contents.decoded());
        ++world_.printDepth;
    }

    void print_contained(const ValueRef& value, Opening opening) {
        const ContainedRef contained(value);
        const ValueRef string = contained.string();
        uint8_t* const decoded = contained.has_decoded() ? *contained.decoded_slot() : nullptr;
        const bool hasEncoding = string.data_pointer() != nullptr;

        if (opening == Opening::OnNewLine) new_line(out_, 1);
        out_.add("  ");
        if (hasEncoding) {
            // With both forms there, the encoding becomes an ASN.1 comment. Such a comment runs to
            // the end of the line, which is why a line end must come before CONTAINING.
            if (decoded) out_.add("-- ");
            print(string);
        } else if (!decoded) {
            // With neither form there, an empty string stands for the value.
            out_.add(string.type.family() == Family::BitString ? "''B" : "''H");
        }
        if (!decoded) return;

        const ImposedSettings settings(world_);
        // kNone leaves the rules of the record as they are.
        if (contained.rules() != kNone)
            world_.record->encodingRules = static_cast<uint32_t>(contained.rules());
        if (hasEncoding) new_line(out_, 0);
        out_.add("CONTAINING");
        new_line(out_, 0);
        print({contained.decoded_type(), decoded}, Opening::Here);
    }

    ValueOut& out_;
    World& world_;
};

// ---- the call

struct Print {
    ValueOut out;
    TypeRef type;
    uint8_t* value;
    bool isInner;  // of a value that the application is printing, too
};

int print_all(World&, void* state) {
    Print& print = *static_cast<Print*>(state);
    ValuePrinter printer(print.out);
    // An inner value gets no heading and no line end, since it lands in the middle of the text
    // around it.
    if (print.isInner) {
        printer.print_inner(print.type, print.value);
    } else {
        print.out.add("value ");
        print.out.add(name_of(print.type->name));
        print.out.add(" ::= ");
        printer.print({print.type, print.value});
        print.out.add('\n');
    }
    // The last line may have no end, and PrintOut does not flush by itself when it goes away.
    print.out.finish();
    return 0;
}

int print_pdu(World& world, int64_t pdunum, void* value) {
    // The number is 64 bits wide so that negating the smallest int cannot overflow. Without the
    // setting, a negative number goes to find_pdu unchanged.
    const bool isInner = pdunum < 0 && is_set(world, kNegativeIsInner);
    const TypeRef type = find_pdu(world, isInner ? -pdunum : pdunum);
    if (!type) return ZEQ_BAD_PDU_NUMBER;
    if (!value) return ZEQ_BAD_ARGUMENT;

    const Restore depth(world.printDepth);  // a memory fault jumps past whoever changed it
    Print print{ValueOut(world), type, static_cast<uint8_t*>(value), isInner};
    // If the call fails, the failed function hands over the line begun so far, so the text up to
    // the bad value still appears.
    const CallPlan plan{.operation = world.record->runningOperation,
                        .trap = services_trap(world),
                        .errorRoutine = raise_quietly,
                        .isService = true,
                        .failed = [](World&, void* state, int) { static_cast<Print*>(state)->out.finish(); }};
    return run_call(world, plan, print_all, &print);
}

int print_without_world(int pdunum, void* value, ControlTable* table) {
    ZeqGlobal record{};
    // zeqterm runs only after zeqinit has succeeded, and then on each way out, an exception
    // included.
    if (const int code = zeqinit(&record, table)) return code;
    struct End {
        ZeqGlobal& record;
        ~End() { zeqterm(&record); }
    } const end{record};
    return printPDU(&record, pdunum, value, table);
}

}  // namespace

}  // namespace qorvun

using namespace qorvun;

int printPDU(ZeqGlobal* record, int pdunum, void* value, ControlTable* table) {
    if (!table) return ZEQ_NO_CONTROL_TABLE;
    // A missing record is replaced by a temporary one, with which this function is called again.
    if (!record) return print_without_world(pdunum, value, table);
    World* const world = world_of(record);
    if (!world) return ZEQ_NO_CONTROL_TABLE;
    if (world->in_call())
        return run_inner_call(*world, [=] { return printPDU(record, pdunum, value, table); });
    // Must be built before the table is changed, or it would remember the new one.
    const RestoreTable restore(*world);
    put_in_force(*world, table);
    return print_pdu(*world, pdunum, value);
}

int zeqPrintPDU(ZeqGlobal* record, int pdunum, void* value) {
    // Unlike printPDU, this refuses a missing record, as the table is taken from it.
    return record ? printPDU(record, pdunum, value, record->controlTable) : ZEQ_BAD_ARGUMENT;
}
