// SET OF and SEQUENCE OF. Items that are elements begin their own lines; all others fill the lines of a
// block.
#include "exer/encode_usual.h"
#include "xml/type_names.h"

namespace qorvun::exer {

namespace {

// How the items of one list are written.
struct ItemLayout {
    Standing standing;
    // Items then go straight to _zeq_eex_enc_content, past _zeq_eex_Type, so the standing isn't
    // passed on.
    bool contentOnly = false;
    bool spaced = false;      // a blank between two of them
    bool inBlock = false;     // on lines that they share
    bool beginsLine = false;  // a CHOICE without an element does so for its alternative
    uint8_t modes = 0;
};

// Worked out once before the walk, since the items share one type and one set of instructions.
ItemLayout layout_of(const ExerValueFrame& list, const EncodePlan& plan, const TypeRef& item,
                     const ExerTypeInfo& info) {
    const bool isList = has(list.info, ZEQ_EXER_LIST), holdsQNames = has(list.info, ZEQ_EXER_HOLDS_QNAMES);
    const bool namesItems = !isList && has(list.info, ZEQ_EXER_NAMES_ITEMS),
               isChoice = item.kind() == Kind::Choice;
    ItemLayout layout;
    layout.contentOnly = isList || holdsQNames || list.modes & kInAttribute;
    layout.spaced = has_spaced_items(list.info, item, info);
    if (layout.spaced) layout.modes = kInList;
    // Assigned, not added: for such a list kAnyAttribute replaces the kInList set just above.
    if (list.modes & kInAttribute && has(list.info, ZEQ_EXER_ANY_ATTRIBUTES)) layout.modes = kAnyAttribute;

    const bool ownLines = list.breaks_lines() && namesItems && (isChoice || !has(info, ZEQ_EXER_BARE_ITEM));
    // Whatever breaks lines without giving each item its own line shares lines, except QNames,
    // which get no breaks at all.
    layout.inBlock = list.breaks_lines() && !ownLines && !holdsQNames;
    // A nameless item that isn't a NULL gets a view whose data is null. The test for beginsLine
    // relies on that null, not on a length of zero.
    layout.standing = {namesItems                  ? plan.item.name
                       : item.kind() == Kind::Null ? pdu_name(info)
                                                   : std::string_view(),
                       ownLines};
    const bool isUntagged = has(info, ZEQ_EXER_UNTAGGED);
    layout.beginsLine = ownLines && isChoice && !layout.contentOnly &&
                        (isUntagged || !layout.standing.name.data()) &&
                        !(isUntagged && has(info, ZEQ_EXER_MODIFIED_ENCODINGS));
    // The walk starts this line itself. With the flag off, encode_elements also adds kXmlStep to
    // the level, so the alternative is still indented below the list.
    if (layout.beginsLine) layout.standing.ownLine = false;
    return layout;
}

}  // namespace

// An array is refused at once when it is too long; a linked list when the walk gets there.
Elements Encoder::checked_items(const ValueRef& list) const {
    const Elements items(list);
    if (items.in_array() && items.array()) check_size(list, items.count());
    return items;
}

// Fixes layout, limit and level first, then writes the items in one pass. The list's own frame
// keeps the position (number, lastItem) while each item gets a fresh inner frame.
void Encoder::encode_elements(ExerValueFrame& frame) {
    const EncodePlan& plan = plans_.of(frame.value.type);
    const Elements items = checked_items(frame.value);
    const ExerTypeInfo& info = description_.info(items.type().index());
    const ItemLayout layout = layout_of(frame, plan, items.type(), info);
    const uint64_t limit = size_limit(frame.value, checking_);
    const unsigned level = frame.level + (layout.standing.ownLine ? 0 : kXmlStep);
    const bool isList = has(frame.info, ZEQ_EXER_LIST), holdsQNames = has(frame.info, ZEQ_EXER_HOLDS_QNAMES);
    // The line of a NULL ends when there is no room for another.
    const bool isNull = items.type().kind() == Kind::Null && frame.breaks_lines() && !layout.contentOnly;
    // Length of the name plus three characters of markup: a name of 4 characters needs 7.
    const size_t nullSize =
        isNull ? strlen(name_in_message(world_, items.type().record())) + sizeof "</>" - 1 : 0;

    // Decided once for the whole list: such items skip the inner frame and the general path
    // through _zeq_eex_Type.
    const bool isUsual = plan.item.usual != UsualElement::No && layout.standing.ownLine &&
                         !layout.contentOnly && frame.takes_usual_elements();

    frame.kind = FrameKind::Elements;
    frame.child = plan.itemIdentifier;
    frame.number = 0;
    frame.lastItem = nullptr;
    for (const ValueRef item : items) {
        // Compares the count before this item. With a limit of 3, items 1 to 3 compare 0, 1 and 2;
        // a fourth compares 3, fails, and is reported as number 4.
        if (static_cast<uint64_t>(frame.number++) == limit) fail(world_, Row::SizeExceeded, frame.number);
        if (isUsual) {
            encode_usual_element(frame, plan.item, item.place);
            continue;
        }
        const bool isFirst = frame.number == 1;
        // In a block the first item always begins a line, later ones only when the current line is
        // full. A line break takes the place of the blank, so the two are never written together.
        if (layout.beginsLine || (layout.inBlock && (isFirst || out_.outbound(level, 1))))
            out_.new_line(level);
        else if (layout.spaced && !isFirst)
            out_.write(' ');

        ExerValueFrame inner(frame, item, info);
        inner.level = level;
        inner.modes |= layout.modes;
        const uint64_t start = out_.written();
        if (layout.contentOnly) {
            _zeq_eex_enc_content(inner);
            // Items of such a list are told apart by white space alone, so an empty one would
            // vanish and the count would be wrong on decoding.
            if (isList && out_.written() == start) fail(world_, Row::XmlListItemEmpty);
        } else {
            _zeq_eex_Type(inner, layout.standing);
            if (isNull && out_.outbound(inner.level, nullSize)) out_.new_line(inner.level);
        }
        // An item that wrote nothing leaves lastItem at the one before it.
        if (out_.written() != start) frame.lastItem = item.place;
    }
    if ((frame.name || isList) && frame.breaks_lines() && !holdsQNames) out_.new_line(frame.level);
}

}  // namespace qorvun::exer

void _zeq_eex_unbnd_seqof(ExerValueFrame* frame) {
    frame->encoder.encode_elements(*frame);
}
// Elements itself tells an array from a linked list, so one handler serves all three names.
QORVUN_ALSO_NAMED(_zeq_eex_unbnd_seqof, _zeq_eex_link_seqof, _zeq_eex_dlink_seqof);
