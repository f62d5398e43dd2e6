const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** Makes a label out of an identifier: `lastSeenAt` becomes "Last seen at". */
export function humanizeLabel(label: string): string {
  const words = label
    .replace(/(\p{Ll})(\p{Lu})/gu, "$1 $2")
    .replace(/[_.-]+/g, " ")
    .replace(/\s+/g, " ");
  return capitalised(words.trim().toLowerCase());
}

/** One choice of a field as people read it. Fields often store keys, such as `noble-house`. */
export function optionLabel(option: string): string {
  return /^[a-z]+(?:[-_][a-z]+)*$/.test(option) ? humanizeLabel(option) : option;
}

/** The option that a text means: people write "Noble house" for `noble-house`. Signs count: "A+" is not "A". */
export function optionIn(options: readonly string[], text: string): string | undefined {
  const wanted = optionKey(text);
  return wanted === "" ? undefined : options.find((option) => optionKey(option) === wanted);
}

const optionKey = (text: string): string =>
  text
    .normalize("NFKC")
    .toLowerCase()
    .replaceAll("’", "'")
    .replace(/(?<=[\p{L}\p{N}])[\s_-]+(?=[\p{L}\p{N}])/gu, " ")
    .trim();

export function packDisplayName(packId: string): string {
  const words = packId.replace(/[-_.]+/g, " ").trim();
  return words ? capitalised(words.toLowerCase()) : "This pack";
}
