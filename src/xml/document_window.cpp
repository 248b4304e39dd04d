#include "xml/document_window.h"

namespace qorvun {

namespace {

constexpr std::string_view kLineEnds = "\r\n";

constexpr bool ends_line(char octet) {
    return octet == '\r' || octet == '\n';
}

// Where the last line of a text begins.
size_t last_line_of(std::string_view text) {
    return std::find_if(text.rbegin(), text.rend(), ends_line).base() - text.begin();
}

}  // namespace

// CR LF is one line end, and so is each of them alone (XML 1.0 2.11).
void DocumentWindow::Count::pass(std::string_view text) {
    if (text.empty()) return;
    uint32_t lines = text[0] == '\r' || (text[0] == '\n' && !followsReturn);
    for (size_t i = 1; i < text.size(); ++i)
        lines += (text[i] == '\r') + (text[i] == '\n') * (text[i - 1] != '\r');  // without a branch
    position.line += lines;
    const size_t lastLine = lines || text[0] == '\n' ? last_line_of(text) : 0;
    position.column = (lastLine ? 1 : position.column) + static_cast<uint32_t>(text.size() - lastLine);
    followsReturn = text.back() == '\r';
}

// To `at` itself within a line, else to the start of its line.
void DocumentWindow::go_back_to(size_t at) {
    if (at && text_.substr(at, lastAt_ - at).find_first_of(kLineEnds) == text_.npos) {
        last_.position.column -= static_cast<uint32_t>(lastAt_ - at);
    } else {
        at = last_line_of(text_.substr(0, at));
        if (at == 0) {
            last_ = first_;
            lastAt_ = 0;
            return;
        }
        Count between = {{0, 1}, text_[at - 1] == '\r'};
        between.pass(text_.substr(at, lastAt_ - at));
        last_.position = {last_.position.line - between.position.line, 1};
    }
    last_.followsReturn = text_[at - 1] == '\r';
    lastAt_ = at;
}

TextPosition DocumentWindow::position_of(const char* place, size_t& work) {
    const size_t at = lies_in(text_, place) ? place - text_.data() : text_.size();
    if (at < lastAt_) {
        go_back_to(at);
        work += at - lastAt_;
    }
    last_.pass(text_.substr(lastAt_, at - lastAt_));
    lastAt_ = at;
    return last_.position;
}

// Moves the window to the start of the buffer.
void DocumentWindow::hold_text() {
    if (text_.data() != buffer_.begin()) {
        buffer_.resize(text_.size());  // doesn't grow when the window lies in it
        if (!text_.empty()) memmove(buffer_.begin(), text_.data(), text_.size());
    }
    buffer_.resize(text_.size());
    text_ = buffer_.text();
}

bool DocumentWindow::extend(const char* keep) {
    if (keep != text_.data()) {
        size_t unused = 0;
        position_of(keep, unused);
        first_ = last_;
        offset_ += lastAt_;
        text_.remove_prefix(std::exchange(lastAt_, 0));
    }

    const size_t end = offset_ + text_.size();
    while (end == pieceOffset_ + piece_.size()) {
        hold_text();
        const std::optional<std::string_view> next = supply_->swap();
        if (!next) {
            supply_ = nullptr;
            return false;
        }
        pieceOffset_ = end;
        piece_ = *next;
    }
    if (offset_ >= pieceOffset_) {
        text_ = piece_.substr(offset_ - pieceOffset_);
    } else {
        // No more than doubles it: the piece may be far longer than the construct.
        constexpr size_t kLeastStep = 64;
        hold_text();
        buffer_.append(piece_.substr(end - pieceOffset_, std::max(text_.size(), kLeastStep)));
        text_ = buffer_.text();
    }
    return true;
}

}  // namespace qorvun
