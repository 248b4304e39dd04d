// The sources of the XML reader: changing between them, references that lead into them, going back in them,
// and telling a place in them.
#include "xml/reader.h"

#include <charconv>

#include "xml/name_checks.h"

namespace qorvun {

// outer_ and around_ are set before the body runs, so they still see the call's earlier reader,
// which the last line replaces.
XmlReader::XmlReader(World& world, std::string_view document, const ReaderSetup& setup)
    : world_(world),
      in_{document.data(), document.data() + document.size(), document.data(), nullptr, 0, false},
      setup_(setup),
      positions_(world, *this),
      outer_(world.call.exerReader),
      around_(world.mode.nestedCall ? world.call.exerReader : nullptr),
      window_(world, document, setup.pieces, setup.first),
      scope_(world),
      entities_(world),
      records_(world),
      attributeTexts_(world),
      composed_(world),
      gathered_(world),
      consumptions_(world) {
    // Only the input of the call earns work. A document inside it may be read many times, and may consist of
    // the texts of entities.
    if (!world.mode.nestedCall) world.xmlWork.documentOctets = document.size();
    if (around_) mustKnowAll = around_->mustKnowAll;
    world.call.exerReader = this;
}

// ---- octets

bool XmlReader::read_next_buffer() {
    // Only the document comes in pieces; while an entity's text or a value is read, the window's
    // text must not take its place.
    if (suspendedCount_) return false;
    const size_t read = offset();
    // extend may move the text, hence the distance taken before it and the pointers set anew
    // behind it. With 5 octets read and 8 in the window afterwards, 3 are new.
    const bool goesOn = window_.extend(in_.start);
    const std::string_view text = window_.text();
    in_.start = text.data();
    in_.at = in_.start + read;
    in_.end = in_.start + text.size();
    world_.xmlWork.documentOctets += text.size() - read;
    return goesOn;
}

void XmlReader::skip_until(char octet) {
    for (;; in_.at = in_.end) {
        peek();
        if (const size_t found = rest().find(octet); found != std::string_view::npos) {
            in_.at += found + 1;
            return;
        }
    }
}

void XmlReader::expect(std::string_view octets, Row row) {
    for (const char octet : octets) {
        if (get_byte() != octet) fail(world_, row);
    }
}

void XmlReader::fail_at_end() {
    fail(world_, in_.entity ? Row::XmlEntityNotWellFormed : Row::EndOfInput);
}

void XmlReader::refuse_octet(char octet) {
    fail(world_, Row::XmlBadDocumentCharacter, static_cast<uint8_t>(octet));
}

// ---- sources and references

void XmlReader::charge(size_t octets) {
    constexpr size_t kFree = 16 << 20, kForEachOctet = 100;
    XmlWork& work = world_.xmlWork;
    work.spent += octets;
    // Readers in one World share this budget. A document of 1024 octets allows 16777216 + 102400 =
    // 16879616.
    if (work.spent > kFree + kForEachOctet * work.documentOctets) fail(world_, Row::XmlTooComplex);
}

void XmlReader::suspend_for(std::string_view text, const ExdEntity* entity) {
    // An entity that refers to itself ends here, before suspended_ overflows.
    if (suspendedCount_ == kMostSuspended) fail(world_, Row::XmlTooComplex);
    suspended_[suspendedCount_++] = in_;
    // leave_source compares the depth kept here, so an entity's text can't leave elements open.
    in_ = {text.data(), text.data() + text.size(), text.data(), entity, depth_, !entity};
}

// Behind "&#" (XML 1.0 4.1).
uint32_t XmlReader::read_character_reference() {
    constexpr uint32_t kLastCharacter = 0x10FFFF;
    const int base = accept('x') ? 16 : 10;
    uint32_t code = 0;
    for (char octet; (octet = get_byte()) != ';';) {
        uint32_t digit = 0;
        if (std::from_chars(&octet, &octet + 1, digit, base).ec != std::errc{})
            fail(world_, Row::XmlBadReferenceCharacter, static_cast<uint8_t>(octet));
        code = code * base + digit;
        // Tested after each digit, so code can't wrap: 0x10FFFF * 16 + 15 still fits 32 bits. In
        // "&#x41;", 4 becomes 4 * 16 + 1 = 65.
        if (code > kLastCharacter) fail(world_, Row::XmlBadCharacterReference);
    }
    // "&#;" ends here too, since no digit has changed the 0.
    if (code == 0) fail(world_, Row::XmlBadCharacterReference);
    return code;
}

// Behind '&', and past the ';'.
std::string_view XmlReader::read_entity_name() {
    const size_t from = offset();
    pass(kNameOctet);
    const Stretch name = {from, offset()};
    if (get_byte() != ';' || name.from == name.to) fail(world_, Row::XmlBadEntityReference);
    return view(name);
}

char predefined_entity(std::string_view name) {
    constexpr std::pair<std::string_view, char> kPredefinedEntities[] = {
        {"lt", '<'}, {"gt", '>'}, {"amp", '&'}, {"apos", '\''}, {"quot", '"'}};
    for (const auto& [known, character] : kPredefinedEntities) {
        if (name == known) return character;
    }
    return 0;
}

const XmlReader::ExdEntity& XmlReader::declared_entity(std::string_view name) {
    const auto* const entity = entities_.find<ExdEntity>(name);
    if (!entity) zeqEXDenError(Row::XmlUnknownEntity, name);
    return *entity;
}

void XmlReader::enter(const ExdEntity& entity) {
    if (entity.is_external()) fail(world_, Row::XmlUnsupportedEntity);
    // Charged at each reference, so entities that multiply one another use up the budget, however
    // short the document is.
    charge(entity.text.size());
    suspend_for(entity.text, &entity);
}

ExdLexeme XmlReader::zeqEXDNewInput(const ExdAttribute& attribute) {
    // No rewind gives a value back, yet every trial reads it.
    if (attribute.serial < attributesMarked_) charge(attribute.value.size());
    // A run from give_character lies in lexeme_.character. The copy's view still points there, and
    // is right again once zeqEXDRestoreInput has copied the characters back.
    const ExdLexeme earlier = lexeme_;
    suspend_for(attribute.value, nullptr);
    lexeme_.inCdata = false;
    // A value of plain octets is one run as it stands; in_.at goes to its end, so run_is_written
    // holds. An empty value goes through zeqEXDGetLex, where isValue makes it End.
    if (in_.at == in_.end || pass_octets(kPlainInValue, in_.at, in_.end) != in_.end) {
        zeqEXDGetLex();
    } else {
        lexeme_.kind = XmlItem::Text;
        lexeme_.run = attribute.value;
        in_.at = in_.end;
    }
    return earlier;
}

void XmlReader::zeqEXDRestoreInput(const ExdLexeme& earlier) {
    resume();
    lexeme_ = earlier;
}

// ---- marks

void XmlReader::consume(ExdAttribute& attribute) {
    // Only attributes older than the innermost mark need an entry; without a mark
    // attributesMarked_ is 0. One that is consumed already gets none, or a rewind would free what
    // was consumed before the mark.
    if (attribute.serial < attributesMarked_ && !attribute.isConsumed)
        consumptions_.push_back({&attribute, attribute.serial});
    attribute.isConsumed = true;
}

// The raised keptHeight_ keeps the records of open tags when those are released under the mark.
// The current source is stored behind the suspended ones: with 2 suspended, in sources_[2].
ExdRescanPoint::ExdRescanPoint(XmlReader& reader)
    : reader_(reader),
      lexeme_(reader.lexeme_),
      depth_(reader.depth_),
      open_(reader.open_),
      bindings_(reader.scope_.innermost()),
      consumptions_(reader.consumptions_.size()),
      outerKeptHeight_(std::exchange(reader.keptHeight_, reader.records_.height())),
      outerAttributesMarked_(std::exchange(reader.attributesMarked_, reader.attributesRead_)),
      sourceCount_(reader.suspendedCount_ + 1) {
    *std::copy_n(reader.suspended_, reader.suspendedCount_, sources_) = reader.in_;
}

ExdRescanPoint::~ExdRescanPoint() {
    reader_.keptHeight_ = outerKeptHeight_;
    reader_.attributesMarked_ = outerAttributesMarked_;
    // Tags released under the mark left their records in place. They go now, down to what the
    // outer mark or the open tag needs.
    if (reader_.open_) reader_.records_.cut_to(std::max(outerKeptHeight_, reader_.open_->stackHeight));
    // What was consumed of later tags is nothing to the marks that remain.
    auto& log = reader_.consumptions_;
    // With the outer mark at 3 attributes, an entry of serial 2 stays, since a rewind to that mark
    // must undo it; one of serial 5 goes.
    const auto isLater = [&](const XmlReader::Consumption& c) { return c.serial >= outerAttributesMarked_; };
    log.resize(std::remove_if(log.begin() + consumptions_, log.end(), isLater) - log.begin());
}

size_t ExdRescanPoint::octets_read_since() const {
    size_t octets = 0;
    for (size_t level = 0; level < sourceCount_; ++level) {
        const XmlReader::Source& then = sources_[level];
        const XmlReader::Source& now =
            level < reader_.suspendedCount_ ? reader_.suspended_[level] : reader_.in_;
        // The end tells whether a level still holds the same source. From octet 10 of 50, having
        // reached 25 counts 15; a source left meanwhile counts 40.
        const bool isStillRead = level <= reader_.suspendedCount_ && now.end == then.end && now.at >= then.at;
        octets += (isStillRead ? now.at : then.end) - then.at;
    }
    // A long run may hold many values, each with trials of its own.
    const size_t untaken = octets ? 0 : std::min(reader_.run().size(), lexeme_.run.size());
    // Where no source has moved, only what was taken of the run counts: 1000 octets then and 990
    // now make 10.
    return octets + lexeme_.run.size() - untaken;
}

void ExdRescanPoint::zeqEXDLexRescan(size_t leastCharge) {
    const size_t givenBack = octets_read_since() + reader_.scope_.return_to(bindings_);
    auto& log = reader_.consumptions_;
    for (size_t i = consumptions_; i < log.size(); ++i) log[i].attribute->isConsumed = false;
    log.resize(consumptions_);

    reader_.records_.cut_to(reader_.keptHeight_);
    reader_.open_ = open_;
    reader_.depth_ = depth_;
    reader_.lexeme_ = lexeme_;
    reader_.suspendedCount_ = sourceCount_ - 1;
    std::copy_n(sources_, sourceCount_ - 1, reader_.suspended_);
    reader_.in_ = sources_[sourceCount_ - 1];
    // Charged last, so a failure finds the reader at the mark already. By default 10 octets given
    // back cost 64, so trials that read nothing aren't free.
    reader_.charge(std::max(givenBack, leastCharge));
}

// ---- positions and errors

// The line ends of an entity's text are line feeds already.
TextPosition XmlReader::ExdEntity::position_of(const char* place, size_t& work) const {
    const size_t at = place - text.data();
    // Going back means counting from the start again, and that is work: after an answer at 100,
    // one at 40 adds 40, while one at 120 would add nothing.
    if (at < counted) work += at;
    if (at < counted || counted == 0) {
        counted = 0;
        countedTo = position;
    }
    for (; counted < at; ++counted) {
        countedTo = text[counted] == '\n' ? TextPosition{countedTo.line + 1, 1}
                                          : TextPosition{countedTo.line, countedTo.column + 1};
    }
    return countedTo;
}

// Of those that are being read.
const XmlReader::ExdEntity* XmlReader::entity_around(const char* place) const {
    for (size_t level = 1; level <= suspendedCount_; ++level) {
        const ExdEntity* const entity = (level == suspendedCount_ ? in_ : suspended_[level]).entity;
        if (entity && lies_in(entity->text, place)) return entity;
    }
    return nullptr;
}

TextPosition XmlReader::position_of(const char* place) {
    if (const ExdEntity* const entity = entity_around(place))
        return entity->position_of(place, world_.xmlWork.spent);
    // A text that was put together stands where the document has been read to.
    if (!lies_in(window_.text(), place)) place = (suspendedCount_ ? suspended_[0] : in_).at;
    return window_.position_of(place, world_.xmlWork.spent);
}

TextPosition XmlReader::position() {
    if (!run_is_written()) return position_of(in_.at);
    const auto isContinuation = [](char octet) { return (octet & 0xC0) == 0x80; };
    // The run isn't empty here, so its first octet can be passed. The continuation octets behind
    // it belong to the same character: for C3 A9 61 the place is that of 61.
    return position_of(std::find_if_not(run().data() + 1, in_.at, isContinuation));
}

TextPosition XmlReader::error_position() {
    if (quoted_) return position_of(quoted_);
    const TextPosition next = position();
    return {next.line, next.column - (next.column != 0)};
}

void XmlReader::zeqEXDenError(Row row, std::string_view name) {
    fail_quoting(name.empty() ? row : zeqEXDCheckName(name).value_or(row), name);
}

void XmlReader::fail_quoting(Row row, std::string_view text) {
    // Zeroed, and one longer than copy may fill, so a text cut at 128 octets still ends in NUL.
    char quoted[128 + 1] = {};
    text.copy(quoted, sizeof quoted - 1);
    const Restore afterwards(quoted_);
    // A text that was put together has no place of its own; quoted_ stays as it was then.
    if (lies_in(window_.text(), text.data()) || entity_around(text.data())) quoted_ = text.data();
    fail(world_, row, quoted);
}

// The trial that must know all may be one of the document around this one.
void XmlReader::refuse_unknown() {
    // Counted first, since fail doesn't return.
    for (XmlReader* reader = this; reader; reader = reader->around_) ++reader->unknownRefused;
    fail(world_, Row::XmlUnknownComponent);
}

}  // namespace qorvun
