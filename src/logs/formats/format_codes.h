#pragma once

class FormatFields;

// A log format string as a web server's configuration has it (%h %l %u %t "%r" %>s %b) becomes the
// parsing expression, the log fields and the date and time formats of a profile.
void FormatCodesToRegexp(FormatFields& fields, const char* format);
// The same for the custom format of a proxy whose codes are separated by blanks.
void SpaceFormatCodesToRegexp(FormatFields& fields, const char* format);

// Behind one of these: the host, the page and the size have one name in reports, whichever code tells them.
void FeedReportedFields(FormatFields& fields);
