/*
 * Notices when an entry with others below it has changed, and offers to pass the change on. Each
 * row is compared with the one last seen under its id; a row met for the first time only becomes
 * the baseline. One parent is offered at a time, and settling it stores its current row as seen,
 * so the next changed parent gets its turn. The seen rows are kept in view memory per entry type,
 * so they outlast the component. Going the other way, a single child can take fields from its
 * parent, without any such memory.
 */
import { useEffect, useMemo, useState } from "react";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { recallView, rememberView } from "../../store/view-memory.ts";
import { fieldVisible, type SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { Button } from "../../widgets/button.tsx";
import { PropagationModal, type DescendantNode } from "./propagation-modal.tsx";
import { compareWithParentFields, diffPropagatedFields, NON_PROPAGATING_KEYS } from "./propagation.ts";

/**
 * Rows by entry id, as they were when last seen or settled. The row objects themselves are kept,
 * since `firstChanged` skips a row that is still the same object.
 */
type SeenRows = ReadonlyMap<string, LoadedEntry>;

const seenKey = (entryType: string) => `tree-seen:${entryType}`;

/** While nothing is offered, changes do not pile up. */
export function forgetSeenRows(entryType: string): void {
  // With nothing remembered, the next mount starts from an empty map and takes the rows of that
  // moment as its baseline.
  rememberView(seenKey(entryType), undefined);
}

export interface PropagationOfferProps {
  entryType: string;
  rows: readonly LoadedEntry[];
  parentField: string;
}

/** Mounted while the view is to offer it: what changed in a parent since one was last here, for the entries below it. */
export function PropagationOffer({ entryType, rows, parentField }: PropagationOfferProps) {
  const [seen, setSeen] = useState<SeenRows>(() => recallView<SeenRows>(seenKey(entryType)) ?? new Map());
  const [isOpen, setOpen] = useState(false);
  const children = useMemo(() => childrenOf(rows, parentField), [rows, parentField]);
  useEffect(() => rememberView(seenKey(entryType), seen), [entryType, seen]);
  const unseen = rows.filter(({ entry }) => !seen.has(entry.id));
  // Sets state during render, so React renders again at once with the new rows included. This ends
  // after one round, because their ids are then in `seen`; without the length check it would loop.
  if (unseen.length > 0) setSeen(withRows(seen, unseen));

  const threshold = useSpoilerThreshold();
  const offer = firstChanged(
    rows.filter(({ entry }) => children(entry.id).length > 0),
    seen,
    threshold,
  );
  if (!offer) return null;

  const { row, changes } = offer;
  // Serves both "Not now" and a finished save: either way these changes are not offered again.
  // Closing the dialog without saving skips this, so the offer remains.
  const settle = () => {
    setOpen(false);
    setSeen(withRows(seen, [row]));
  };
  return (
    <div className="hvk-canvas__panel tree-offer" role="status" data-testid="propagation-offer">
      <span>“{row.entry.name}” has changed.</span>
      <Button size="small" onClick={() => setOpen(true)}>
        Pass it on…
      </Button>
      <Button size="small" look="quiet" onClick={settle}>
        Not now
      </Button>
      {isOpen && (
        <PropagationModal
          entryType={entryType}
          source={row}
          propagation={{ direction: "from-parent", changes, parentId: row.entry.id, childrenOf: children }}
          onClose={(isDone) => (isDone ? settle() : setOpen(false))}
        />
      )}
    </div>
  );
}

const withRows = (seen: SeenRows, rows: readonly LoadedEntry[]): SeenRows =>
  new Map([...seen, ...rows.map((row) => [row.entry.id, row] as const)]);

/**
 * Answers the first row, in the order given, with a change that may be shown. If all its changed
 * fields are hidden at this threshold, the row is passed over and the search goes on.
 */
function firstChanged(rows: readonly LoadedEntry[], seen: SeenRows, threshold: SpoilerThreshold) {
  for (const row of rows) {
    const before = seen.get(row.entry.id);
    if (!before || before === row) continue;
    const changes = diffPropagatedFields({
      prev: before.entry,
      next: row.entry,
      prevBody: before.body,
      nextBody: row.body,
      nonPropagatingKeys: NON_PROPAGATING_KEYS,
    }).filter(({ key }) => fieldVisible(row.entry, key, threshold));
    if (changes.length > 0) return { row, changes };
  }
  return null;
}

/**
 * Groups the rows by parent once and answers lookups from that index. Rows whose parent field
 * yields no link target are left out, and an id with nothing below it gives an empty list.
 */
function childrenOf(rows: readonly LoadedEntry[], parentField: string) {
  const byParent = new Map<string, LoadedEntry[]>();
  for (const row of rows) {
    const parent = wikiLinkTarget(row.entry[parentField]);
    if (parent !== null) byParent.set(parent, [...(byParent.get(parent) ?? []), row]);
  }
  return (id: string): DescendantNode[] =>
    (byParent.get(id) ?? []).map(({ entry }) => ({
      id: entry.id,
      name: entry.name || entry.id,
      hasChildren: byParent.has(entry.id),
    }));
}

/** For one child: what it could take over from its parent. */
export function InheritFields({ child, parent }: { child: LoadedEntry; parent: LoadedEntry }) {
  const [isOpen, setOpen] = useState(false);
  const threshold = useSpoilerThreshold();
  // The dialog shows the values of both entries side by side, so a field hidden in either one is
  // left out.
  const isShown = (key: string) => [parent, child].every(({ entry }) => fieldVisible(entry, key, threshold));
  return (
    <>
      <Button size="small" look="quiet" onClick={() => setOpen(true)} data-testid="tree-inherit">
        Take over fields…
      </Button>
      {isOpen && (
        <PropagationModal
          entryType={child.type}
          source={parent}
          propagation={{
            direction: "into-child",
            childId: child.entry.id,
            childName: child.entry.name,
            states: compareWithParentFields({
              parent: parent.entry,
              child: child.entry,
              parentBody: parent.body,
              childBody: child.body,
              nonPropagatingKeys: NON_PROPAGATING_KEYS,
            }).filter(({ key }) => isShown(key)),
          }}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
