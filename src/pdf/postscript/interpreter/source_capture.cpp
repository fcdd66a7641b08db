/*
 * Records the source text of definitions whose keys are watched, by adding up token transcripts
 * from the file in which the literal name appeared.
 */
#include "pdf/postscript/interpreter/source_capture.h"

void PSSourceCapture::OnToken(const PSFile &file, const PSObject &token, std::string_view transcript)
{
    if (!source_) {
        if (token.Is(PSType::Name) && !token.executable && watched_.contains(token.Text())) {
            source_ = &file;
            key_ = token.Text();
            text_.clear();
            depth_ = 0;
        }
        return;
    }
    // Tokens from another file do not belong to the value.
    if (source_ != &file)
        return;
    // The token has no text; a later definition may still be captured.
    if (transcript.empty()) {
        source_ = nullptr;
        return;
    }
    text_ += transcript;
    // "[ 1 2 ]" goes to depth 1 and back to 0, which completes it. A procedure arrives as one
    // token and is complete at once.
    if (token.Is(PSType::Mark))
        ++depth_;
    else if (token.Is(PSType::Name) && token.executable && (token.Text() == "]" || token.Text() == ">>"))
        --depth_;
    if (depth_ > 0)
        return;
    captured_[key_] = std::move(text_);
    watched_.erase(key_);
    source_ = nullptr;
}

std::string PSSourceCapture::GetText(std::string_view key) const
{
    const auto found = captured_.find(key);
    return found == captured_.end() ? std::string() : found->second;
}
