/** The same order in every language and on every computer: fingerprints depend on it. */
export function byCodeUnits(one: string, other: string): number {
  return one < other ? -1 : Number(one > other);
}
