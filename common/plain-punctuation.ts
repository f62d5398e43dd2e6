/** As a keyboard has them. Copying changes the style of quotes and dashes. Every character keeps its place. */
export const plainPunctuation = (text: string): string =>
  text
    .replace(/[\u2018-\u201b\u2032]/g, "'")
    .replace(/[\u201c-\u201f\u2033]/g, '"')
    .replace(/[\u2010-\u2015\u2212]/g, "-");

/** Equal for two ways to type one name: neither capitals nor the kind of apostrophe make another of it. */
export const typedName = (name: string): string =>
  plainPunctuation(name).trim().normalize("NFC").toLowerCase();
