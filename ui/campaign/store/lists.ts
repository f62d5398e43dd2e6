/** Changes to records that are values. What changes nothing answers its input, so identity tells whether to save. */

export function replaceIn<Item>(
  items: readonly Item[],
  matches: (item: Item) => boolean,
  change: (item: Item) => Item,
): readonly Item[] {
  const changed = items.map((item) => (matches(item) ? change(item) : item));
  return changed.every((item, index) => item === items[index]) ? items : changed;
}

export function removeFrom<Item>(items: readonly Item[], matches: (item: Item) => boolean): readonly Item[] {
  return items.some(matches) ? items.filter((item) => !matches(item)) : items;
}

/** The record with this member, or without it when there is no value. */
export function withOptional<Holder extends object, Key extends keyof Holder>(
  holder: Holder,
  key: Key,
  value: Holder[Key] | undefined,
): Holder {
  if (holder[key] === value) return holder;
  const changed = { ...holder, [key]: value };
  if (value === undefined) delete changed[key];
  return changed;
}

/** The record with these members; itself when it has them already. */
export function patched<Holder extends object>(holder: Holder, patch: Partial<Holder>): Holder {
  const keys = Object.keys(patch) as (keyof Holder)[];
  return keys.every((key) => holder[key] === patch[key]) ? holder : { ...holder, ...patch };
}
