#pragma once

class Album;

// Every dialog that edits a value, filled with an example.
void takeEditors(Album &album);

// The files pane with custom columns, and the statistics, with something to show.
void takeFilledPanes(Album &album);
