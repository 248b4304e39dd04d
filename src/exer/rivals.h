// Who else could claim an element or an attribute whose name comes from a value.
//
// Names alone don't tell: a decoder that has passed a component takes its name for an unknown one, and relays
// it. So the encoder works out where a decoder will stand, from its frames and from the values that it has
// written, and then asks the decoder's own searches. Nothing is noted beforehand, and values without such
// names pay nothing.
#pragma once

#include "exer/decode_plan.h"
#include "exer/encoder.h"
#include "exer/kept_tag.h"

namespace qorvun::exer {

// It lies in work memory.
class Rivals {
public:
    enum Subject : uint8_t {
        Relayed,   // should be nobody's
        Wildcard,  // should be that of the value that writes it; other wildcards don't count
    };

    // Of the element that `writer` is about to write: its first one, or a further one.
    Rivals(const ExerValueFrame& writer, Subject subject, bool isFirst = true);

    bool take(const ExdQName& element);
    // Of an element that none takes: whether it is an extension to one that is still open before the writer.
    bool relay(const ExdQName& element);

private:
    // A value in which a decoder looks for the element.
    struct Rival {
        TypeRef type;
        const ExerTypeInfo* info;
        FieldSearch search = {};
        unsigned own = kNotListed;  // the child in which the writer lies
        bool isOpenEnd = false;     // it stands before the writer
    };

    // These return whether a decoder has got into the frame's value, and will stay there.
    bool look_at_components(const ExerValueFrame& frame);
    bool look_at_choice(const ExerValueFrame& frame);
    bool look_at_list(const ExerValueFrame& frame);

    // `isListed`: the SEQUENCE around it lists the order of its components.
    bool reads_all_elements(const ExdChild& content, const ValueRef& held, bool isListed);
    void add_open_end(const ExdChild& child, const ValueRef& held, bool isListed = false);
    void add_open_ends(const ValueRef& parent, const ExerTypeInfo& info, bool isOrdered,
                       const FieldSearch& came, unsigned own = kNotListed);
    void add_open_bits(const ExdChild& child);
    void add_open_items(const ValueRef& list, const ExerTypeInfo& info);
    FieldSearch behind_components(const ValueRef& value, const ExerTypeInfo& info, bool inAnyOrder,
                                  unsigned end);
    bool has_written(const ValueRef& parent, const ExerTypeInfo& info, unsigned component);
    bool writes_element(const ExdChild& child, const ValueRef& held);

    bool takes(const Rival& rival, const ExdQName& element);

    Encoder& encoder_;
    World& world_;
    DecodePlans plans_;
    const Subject subject_;
    bool hasBegun_;               // the value that is being looked out of has written an element
    bool isLeftOutside_ = false;  // a decoder won't be in the value that has relayed the element
    WorkVec<Rival> rivals_;
};

// Whether a decoder finds an unknown alternative in the element that USE-TYPE has kept. `name` is the one
// that the element of the CHOICE has.
bool is_unknown_alternative(const ExerValueFrame& choice, std::string_view name, const KeptTag& tag);

// For an attribute in the start tag of a SEQUENCE or SET: the component that a decoder gives it to, or
// kNotListed.
unsigned component_of_attribute(const ExerValueFrame& sequence, const ExdQName& attribute);
// ... whether it is an xsi:type or xsi:nil that a decoder obeys there.
bool is_control_attribute(const ExerValueFrame& sequence, const ExdQName& attribute);

}  // namespace qorvun::exer
