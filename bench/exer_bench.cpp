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

// 10,000 words that only the third member of their union takes.
Message unions() {
    const Type word =
        choice("", {{"i", integer().modified()}, {"b", boolean().modified()}, {"s", utf8()}}).use_union();
    std::string words = R"({s : "word")";
    for (int i = 1; i < 10'000; ++i) words += R"(, s : "word")";
    return {"unions/counted", sequence_of(word).list().named("Words"), words + "}"};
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
    return add_benchmarks("exer", exer) && add_benchmarks("exer", exer, unions());
}();

}  // namespace
}  // namespace qorvun::test
