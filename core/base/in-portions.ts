const PORTION = 16;

/** What `work` answers for each item, in order. Enough run at once to keep a disk busy, few enough for any limit on open files. */
export async function inPortions<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  for (let first = 0; first < items.length; first += PORTION) {
    results.push(...(await Promise.all(items.slice(first, first + PORTION).map(work))));
  }
  return results;
}
