#pragma once

#include "foundation/streams/stream.h"

struct GJPEGParams
{
    int columns = 0, rows = 0, colors = 0;
    int colorTransform = -1; // -1: as the file says; YCCK only when asked
    int quality = 95;
};

class GDCTDecode : public GFilterStream
{
public:
    GDCTDecode(GSource source, const GJPEGParams &params = {});
    ~GDCTDecode() override;
    GJPEGParams GetParams(); // size and colours from the file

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
    GDCTEncode(GSource source, const GJPEGParams &params);
    ~GDCTEncode() override;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};
