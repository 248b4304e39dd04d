// E-XER, compact and without a declaration: the types as they are, and as an XML schema would shape them.
#include "measure.h"

namespace qorvun::test {
namespace {

// Every element lies in one namespace, and the parts of a name are attributes.
Type shaped(const Type& type) {
    TypeSpec spec = type.spec();
    for (Member& component : spec.components)
        component.type = spec.name == "Name" ? component.type.attribute() : shaped(component.type);
    for (Type& item : spec.inner) item = shaped(item);
    return Type(std::move(spec)).in_namespace("urn:example:personnel", "p");
}

const bool kAdded = [] {
    const Codec exer{.links = {Exer{}}, .rules = ZEQ_EXER, .prepare = [](TestWorld& world) {
                         world->encodingFlags |= _XML_DECLARATION | COMPACT_XER_ENCODING;
                     }};
    for (const auto message : {personnel_record, personnel_records})
        for (const Layout layout : kLayouts) {
            const Message plain = message(layout);
            add_benchmarks("exer_shaped", exer, {plain.name, shaped(plain.type), plain.value});
        }
    return add_benchmarks("exer", exer);
}();

}  // namespace
}  // namespace qorvun::test
