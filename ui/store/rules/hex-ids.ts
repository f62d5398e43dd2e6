/**
 * A new id for a record inside a file: the prefix and hexadecimal digits at random, more of them the harder it is to
 * find one that is not taken. Null when every try was.
 */
export function mintHexId(prefix: string, taken: ReadonlySet<string>): string | null {
  for (let digits = 6; digits <= 32; digits += 2) {
    for (let tries = 0; tries < 8; tries += 1) {
      const candidate = prefix + crypto.randomUUID().replaceAll("-", "").slice(0, digits);
      if (!taken.has(candidate)) return candidate;
    }
  }
  return null;
}
