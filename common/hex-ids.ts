// Both processes have it, though neither's types are known here.
declare const crypto: { randomUUID(): string };

/**
 * A random id that is not taken: the prefix and 6 hexadecimal digits, or more when those collide. Null only
 * when chance fails beyond belief.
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
