#pragma once

#include "foundation/streams/stream.h"

struct GJPEGParams
{
    int columns = 0;
    int rows = 0;
    int colors = 0;

    // The transform is off at 0, on at 1, and at -1 on for three colours that the file does not call R, G and B. A marker in the
    // file overrides it.
    int colorTransform = -1;

    // Encoding takes no higher quality, which would only make the data larger.
    static constexpr int highestQuality = 95;
    int quality = highestQuality;
};

// Rows of pixels, one byte a colour. Truncated data are decoded as far as they go, other faults throw BadJPEG.
class GDCTDecode : public GFilterStream
{
public:
    explicit GDCTDecode(GSource source, int colorTransform = -1);
    ~GDCTDecode() override;

    // Returns the size and the number of colours that the file states.
    GJPEGParams GetParams();

    // False once the data have ended too early. What they lacked of the image is made up.
    bool IsInputComplete() const;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};

class GDCTEncode : public GFilterStream
{
public:
    GDCTEncode(GSource source, const GJPEGParams &params) : GFilterStream(std::move(source)), params_(params) {}

protected:
    bool Produce(std::string &out) override;
    void Restart() override { ended_ = false; }

private:
    GJPEGParams params_;
    bool ended_ = false;
};
