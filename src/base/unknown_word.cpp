/*
 * Builds the French message for an unrecognised word, with the known words listed between commas.
 */
#include "base/unknown_word.h"

#include "base/texts.h"

std::string unknown_word(std::string_view what, std::string_view word,
                         const std::vector<std::string_view>& known) {
  return texts::format("%s = \"%s\" inconnu (valeurs possibles : %s)",
                       {what, word, texts::join({known.begin(), known.end()}, ", ")});
}
