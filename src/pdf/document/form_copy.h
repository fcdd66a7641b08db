#pragma once

#include "pdf/objects/copy.h"

// Lists copied fields in the target's form where the source's form makes readers draw them: a widget may have no appearance
// of its own, or an outdated one. Goes by the copies that the strategy knows, of the source's top-level fields.
void CopyForm(const GADoc &source, const GADoc &target, GACloneStrategy &strategy);
