#pragma once

#include "foundation/streams/stream.h"

struct GJPEGParams
{
    int columns = 0, rows = 0, colors = 0;
    int colorTransform = -1; // 0 off, 1 on, -1: on for three colours; what a file itself says comes first
    int quality = 95;
};

// Rows of pixels, one byte a colour. Cut data decode as far as they go; other faults: 2456.
class GDCTDecode : public GFilterStream
{
public:
    explicit GDCTDecode(GSource source, int colorTransform = -1);
    ~GDCTDecode() override;
    GJPEGParams GetParams(); // size and colours, as the file has them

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
