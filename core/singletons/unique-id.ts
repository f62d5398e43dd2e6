/** The id of a new item of a list: its name in plain letters, with a number when that is taken. */
export function deriveUniqueId(
  name: string,
  existing: readonly { readonly id: string }[],
  /** For a name without a letter or digit. */
  nameless: string,
): string {
  const slug = name
    .toLowerCase()
    .normalize("NFKD")
    .replace(/[\u0300-\u036f]/g, "")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  const base = slug || nameless;
  const taken = new Set(existing.map(({ id }) => id));
  if (!taken.has(base)) return base;
  for (let suffix = 2; suffix < 1_000_000; suffix += 1) {
    if (!taken.has(`${base}-${suffix}`)) return `${base}-${suffix}`;
  }
  throw new Error(`deriveUniqueId: exhausted suffix space for "${name}" (a million collisions?!)`);
}
