#pragma once

class Album;

// Every dialog that edits a value, filled with an example.
void takeEditors(Album &album);
