#pragma once

class ConfigNode;

// Rules that several log formats share stand once, in format_rules.cfg of the installation. In a value of a format
// "$format_rules.page_views" stands for the text of that rule. Where the fields of a format have other names,
// "$format_rules.page_views(page: cs_uri_stem, operation: cs_method)" puts these into it.
//
// Gives each value of the format the texts that it names. Profiles get them with the format, and keep them.
void InsertFormatRules(ConfigNode* format);
