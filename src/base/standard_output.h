#pragma once

// Called once by main, before anything is printed. From now on a terminal gets text alone, see terminal_text.h; files
// and other programs get all as it was written.
void SetUpStandardStreams();

// Brings everything that was written to the standard output to its reader. An error when some of it was lost. When the
// reader has gone, as in "korvane ... | head", the run ends without an error.
void FlushStandardOutput();
