/** Writes a word of Latin letters in runes. */

const STANDARD_RUNES: Readonly<Record<string, string>> = Object.fromEntries(
  "thᚦ ngᛜ þᚦ ðᛞ æᚨ øᛟ aᚨ bᛒ cᚲ dᛞ eᛖ fᚠ gᚷ hᚺ iᛁ jᛃ kᚲ lᛚ mᛗ nᚾ oᛟ pᛈ qᚲᚹ rᚱ sᛋ tᛏ uᚢ vᚹ wᚹ xᚲᛋ yᛇ zᛉ"
    .split(" ")
    .map((pair) => [pair.replace(/\p{Script=Runic}/gu, ""), pair.replace(/\P{Script=Runic}/gu, "")]),
);

export interface RuneOptions {
  /** A language's own table, as its file holds it: small letters, and what stands for them. */
  map?: Readonly<Record<string, unknown>> | undefined;
  /** Runes are not doubled, so a run of one character becomes one. */
  collapse?: boolean;
}

export function transliterateToRunes(
  text: string,
  { map = STANDARD_RUNES, collapse = true }: RuneOptions = {},
): string {
  // An empty key would match everywhere and never move on.
  const table = Object.entries(map)
    .filter((row): row is [string, string] => row[0] !== "" && typeof row[1] === "string")
    .sort(([one], [other]) => other.length - one.length);
  const letters = text.normalize("NFD").replace(/[\u0300-\u036f]/g, "");

  let runes = "";
  for (let at = 0; at < letters.length;) {
    const letter = letters[at]!;
    const rest = /[A-Za-z\u00c0-\u00ff]/.test(letter) ? letters.slice(at).toLowerCase() : "";
    const [key, written] = table.find(([start]) => rest.startsWith(start)) ?? [letter, letter];
    runes += written;
    at += key.length;
  }
  return collapse ? runes.replace(/(.)\1+/gsu, "$1") : runes;
}
