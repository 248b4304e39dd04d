// The part of a document that is at hand, and where in the document an octet of it stands.
//
// Usually the window is a piece of the document itself. Only a construct that a piece cuts is put together in
// a buffer. Nobody counts lines while reading: an answer goes on from the one before it.
#pragma once

#include <optional>

#include "xml/reader_memory.h"

namespace qorvun {

// Gives what follows the first piece of a document.
class PieceSupply {
public:
    // None: the document has ended. The piece before is dead afterwards.
    virtual std::optional<std::string_view> swap() = 0;

protected:
    ~PieceSupply() = default;
};

inline bool lies_in(std::string_view text, const char* place) {
    return reinterpret_cast<uintptr_t>(place) - reinterpret_cast<uintptr_t>(text.data()) <= text.size();
}

class DocumentWindow {
public:
    DocumentWindow(World& world, std::string_view piece, PieceSupply* supply, TextPosition first)
        : text_(piece), piece_(piece), supply_(supply), first_{first}, last_(first_), buffer_(world) {}

    std::string_view text() const { return text_; }
    bool may_go_on() const { return supply_; }

    // The window begins with what `keep` pointed to, and holds at least one more octet unless the document
    // has ended.
    bool extend(const char* keep);

    size_t offset_in_piece(const char* place) const {
        return offset_ + (place - text_.data()) - pieceOffset_;
    }

    // Adds to `work` how far it had to go back.
    TextPosition position_of(const char* place, size_t& work);

private:
    struct Count {
        TextPosition position;
        bool followsReturn = false;

        void pass(std::string_view text);
    };

    void hold_text();
    void go_back_to(size_t at);

    std::string_view text_;
    size_t offset_ = 0;  // in the document
    std::string_view piece_;
    size_t pieceOffset_ = 0;
    PieceSupply* supply_;

    Count first_;  // at the start of the window
    Count last_;
    size_t lastAt_ = 0;  // in the window

    LooseVec<char, 128> buffer_;
};

}  // namespace qorvun
