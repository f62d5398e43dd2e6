/** Without the characters that XML forbids. Word pastes some, and a file that holds one does not open. */
export function xmlCharacters(text: string): string {
  // Pasted from Word, U+000B was a line break and U+000C a page break: the words around them must stay apart.
  return text
    .replace(/[\v\f]/g, " ")
    .replace(/[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, "");
}

/** Text for HTML or XML. */
export function escapeMarkup(text: string): string {
  return xmlCharacters(text)
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;")
    .replaceAll('"', "&quot;");
}
