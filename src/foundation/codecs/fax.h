#pragma once

#include "foundation/streams/stream.h"

struct GFaxParams
{
    int k = 0; // below 0: group 4; 0: one-dimensional; above 0: mixed
    bool endOfLine = false, encodedByteAlign = false;
    int columns = 1728, rows = 0;
    bool endOfBlock = true, blackIs1 = false;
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
