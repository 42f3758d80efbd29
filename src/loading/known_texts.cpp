/*
 * Enters a text under the next number, counted from 0, and can empty the table so that numbering
 * begins anew.
 */
#include "loading/known_texts.h"

uint32_t KnownTexts::Add(std::string_view text, uint32_t hash) {
  slots.Add({.hash = hash,
             .number = count + 1,
             .start = static_cast<uint32_t>(texts.size()),
             .length = static_cast<uint32_t>(text.size())});
  texts.insert(texts.end(), text.begin(), text.end());
  return count++;
}

void KnownTexts::Clear() {
  slots = HashSlots<Entry>();
  texts.clear();
  count = 0;
}
