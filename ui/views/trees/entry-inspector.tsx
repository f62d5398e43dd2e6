/*
 * Shows the chosen entry of a tree beside the canvas, with links to open it or to make it the
 * focus, and switches for its place in the layout. The layout belongs to the caller and arrives as
 * the arrangement: its present state is read to decide what to offer, and each action goes back
 * through its change function. Nothing is stored here.
 */
import type { ReactNode } from "react";

import { useEntryExcerpt } from "../../entries/entry-excerpt.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EntryTypeLabel } from "../../widgets/entry-type-label.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { focusHref } from "./tree-route.ts";
import type { ShownTreeLayout } from "./use-tree-layout.ts";

export interface EntryInspectorProps {
  row: AnyEntry;
  treePath: string;
  isFocus: boolean;
  /** Pins count in a focused view only. */
  canPin: boolean;
  arrangement: ShownTreeLayout;
  onClose: () => void;
  children?: ReactNode;
}

/** What the chosen entry is, and what can be done with it here. */
export function EntryInspector(props: EntryInspectorProps) {
  const { row, treePath, isFocus, canPin, arrangement, onClose, children } = props;
  const { id, name } = row.entry;
  // There may be no schema for the type; the label is then made from the type's own name.
  const schema = useSchemasStore((state) => schemaOf(state.schemas, row.type));
  const { layout, change } = arrangement;
  const isPinned = layout.pinnedCharacters.includes(id);
  // Says the same step twice for change: first as the new list of pins worked out from a layout,
  // then as the call that the core needs, with the tree's arguments ahead of the id. Both sides
  // must go the same way, so both follow isPinned. The list is built anew and not altered in
  // place.
  const togglePin = () =>
    change(
      ({ pinnedCharacters: pins }) => ({
        pinnedCharacters: isPinned ? pins.filter((pin) => pin !== id) : [...pins, id],
      }),
      (core, ...tree) =>
        isPinned
          ? core.treeLayoutRemovePinnedCharacter(...tree, id)
          : core.treeLayoutAddPinnedCharacter(...tree, id),
    );
  // Takes this entry's key out by destructuring, which leaves the positions of all others in a new
  // object. With {a, b} and the id a, only b remains. The button for it appears only while the
  // layout holds a position under this id.
  const placeAutomatically = () =>
    change(
      ({ nodePositions: { [id]: _own, ...others } }) => ({ nodePositions: others }),
      (core, ...tree) => core.treeLayoutClearNodePosition(...tree, id),
    );
  const excerpt = useEntryExcerpt(row, { limit: 180 });
  return (
    <>
      <header className="canvas-inspector__head">
        <EntryTypeLabel type={row.type} label={schema?.name ?? humanizeLabel(row.type)} />
        <IconButton icon="x" label="Close" small onClick={onClose} />
      </header>
      <h2 className="hvk-heading">{name || id}</h2>
      {excerpt && <p className="hvk-note">{excerpt}</p>}
      <div className="hvk-actions">
        <LinkButton size="small" href={`#${entryRoute(id, row.type)}`} data-testid="tree-open-entry">
          Open entry
        </LinkButton>
        {!isFocus && (
          <LinkButton size="small" look="quiet" href={focusHref(treePath, id)} data-testid="tree-focus-entry">
            Focus here
          </LinkButton>
        )}
      </div>
      {children}
      {canPin && !isFocus && (
        <Switch checked={isPinned} onChange={togglePin}>
          Keep in this view
        </Switch>
      )}
      {Object.hasOwn(layout.nodePositions, id) && (
        <Button size="small" look="quiet" onClick={placeAutomatically}>
          Place automatically
        </Button>
      )}
    </>
  );
}
