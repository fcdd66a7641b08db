#pragma once

#include "corekit/files/disk_room.h"

// For as long as it lives, nothing that others send may take any space.
class DiskShortage
{
public:
    DiskShortage() { ZECore::DiskRoom::keepFree(1ll << 60); }
    ~DiskShortage() { ZECore::DiskRoom::keepFree(m_usual); }
    DiskShortage(const DiskShortage &) = delete;
    DiskShortage &operator=(const DiskShortage &) = delete;

private:
    const qint64 m_usual = ZECore::DiskRoom::bytesKeptFree();
};
