/** The form in which two names are the same. A slug will not do: it is empty for "Мира". */
export function nameKey(name: string): string {
  return (
    name
      .normalize("NFKD")
      .replace(/(?<=[\p{sc=Latin}\p{sc=Greek}\p{sc=Cyrillic}\p{sc=Hebrew}\p{sc=Arabic}])\p{M}+/gu, "")
      .toLowerCase()
      .replace(/['’]/g, "")
      // Elsewhere a mark is a vowel or changes the sound, and so the name.
      .replace(/[^\p{L}\p{M}\p{N}]+/gu, " ")
      .trim()
  );
}

/** The name's first, each once. */
export function nameKeysOf({ name, aliases }: { name: string; aliases: readonly string[] }): string[] {
  return [...new Set([name, ...aliases].map(nameKey))].filter((key) => key !== "");
}

/** The form in which two values are the same. Signs count here: -5 is not 5. */
export const valueKey = (value: string): string =>
  value.normalize("NFKC").toLowerCase().replace(/\s+/g, " ").trim();

/** The first of each key. */
export function uniqueBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const first = new Map<string, Item>();
  for (const item of items) if (!first.has(keyOf(item))) first.set(keyOf(item), item);
  return [...first.values()];
}
