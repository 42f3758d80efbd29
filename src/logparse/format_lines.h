#pragma once

class RunContext;

// Many logs say in a header line what their columns are. This turns such a line into the log fields
// and format options of the current profile. Kinds: "W3C", "WebSTAR", "Netscape", "FW1NG", "FW1",
// "CSV", "CSV GENERIC".
void DeriveFormatFromFieldsLine(RunContext& ctx, const char* line, const char* kind);
