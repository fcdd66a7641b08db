#pragma once

#include "foundation/streams/stream.h"

struct GFaxParams
{
    // Below 0 the rows are coded as group 4, at 0 one-dimensionally, above 0 in both ways.
    int k = 0;

    bool endOfLine = false;
    bool encodedByteAlign = false;
    int columns = 1728;
    int rows = 0;
    bool endOfBlock = true;
    bool blackIs1 = false;
    int damagedRowsBeforeError = 0;
};

// A damaged row repeats the one before.
class GCCITTDecode : public GFilterStream
{
public:
    GCCITTDecode(GSource source, const GFaxParams &params);
    ~GCCITTDecode() override;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};

class GCCITTEncode : public GFilterStream
{
public:
    GCCITTEncode(GSource source, const GFaxParams &params);
    ~GCCITTEncode() override;

protected:
    bool Produce(std::string &out) override;
    void Restart() override;

private:
    struct Imp;
    std::unique_ptr<Imp> imp_;
};
