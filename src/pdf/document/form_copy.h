#pragma once

#include "pdf/objects/copy.h"

class GODocument;

// Lists the fields of copied pages in the target's form where the source's form makes readers draw them: a widget may have no
// appearance of its own, or an outdated one. The strategy knows the copies of the source's fields. The pages are those of the
// target from `index` on.
void CopyForm(GODocument &source, GODocument &target, int index, int count, GACloneStrategy &strategy);
