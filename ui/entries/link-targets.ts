/** What the fields of every screen can link to, as far as the reader chose to see the world. */
import { findLinkedEntry } from "../store/entry-index.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { foldForSearch } from "../store/rules/folded-text.ts";
import type { SpoilerThreshold } from "../store/rules/spoilers.ts";
import { HIDDEN_ENTRY, leadsToHidden, visibleEntries } from "../store/rules/visible-entries.ts";
import { linkTargetsOf, type LinkTargets } from "../widgets/link-targets.ts";

const known = new WeakMap<readonly AnyEntry[], Partial<Record<SpoilerThreshold, LinkTargets>>>();

/** A hidden entry is not offered. A link to one keeps its id and is shown without its name, so an edit cannot lose it. */
export function entryLinkTargets(entries: readonly AnyEntry[], threshold: SpoilerThreshold): LinkTargets {
  const made = known.get(entries) ?? {};
  known.set(entries, made);
  return (made[threshold] ??= targetsOf(entries, threshold));
}

function targetsOf(entries: readonly AnyEntry[], threshold: SpoilerThreshold): LinkTargets {
  let all: LinkTargets | undefined;
  // Every save brings a new list of entries, and few screens look for one by its name.
  const allTargets = () =>
    linkTargetsOf(
      visibleEntries(entries, threshold).map(({ type, entry: { id, name } }) => ({ id, type, name })),
      foldForSearch,
    );
  return {
    find: (text, limits) => (all ??= allTargets()).find(text, limits),
    get(id, types) {
      const row = findLinkedEntry(entries, id, types);
      const type = row?.type ?? "";
      if (leadsToHidden({ entries, threshold })(id, types))
        return { id, type, name: HIDDEN_ENTRY, isHidden: true };
      return row && { id, type, name: row.entry.name };
    },
  };
}
