#pragma once

#include <string>

// Texts as some clients write them, and gSOAP misreads them.

// gSOAP reads only seven characters of a reference such as "&#128512;", and takes the semicolon for text. This puts two shorter
// references in its place, one for each surrogate.
void splitLongReferences(std::string &xml);

// Joins surrogates that were written one by one, in three bytes each. No other part of the text is changed.
std::string joinSurrogates(std::string text);
