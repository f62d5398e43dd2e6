/*
 * Builds the nodes of a tree canvas and draws their cards, along with the divider above
 * unconnected entries. The builders turn an entry or a count into a node with a fixed size and
 * known handles; the canvas later gives the node's data back to the component, which casts it to
 * what the builder put in. Objects are shared wherever possible, so that a rebuilt list of nodes
 * does not make unchanged cards draw again.
 */
import { Handle, Position, type NodeHandle, type NodeProps } from "@xyflow/react";
import { memo, useState } from "react";

import { cardPictureAddress } from "../../../common/asset-url.ts";
import type { TreePosition } from "../../../common/tree-layouts.ts";
import { useEntryExcerpt } from "../../entries/entry-excerpt.ts";
import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useShownEntry } from "../../store/use-visible-entries.ts";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { humanizeLabel } from "../../widgets/labels.ts";
import { DIVIDER_TYPE, ENTRY_NODE } from "./nudge.ts";
import type { TreeNode } from "./tree-canvas.tsx";

/** Where lines reach a node; said in advance, so that one out of sight has its lines too, and need not be drawn for them. */
export function handlesOf({ width, height }: { width: number; height: number }): NodeHandle[] {
  // Handles are one pixel in size and start at half the width: a card 200 wide has them at 100.
  const middle = { x: width / 2, width: 1, height: 1 };
  return [
    { ...middle, id: "top", type: "target", position: Position.Top, y: 0 },
    { ...middle, id: "bottom", type: "source", position: Position.Bottom, y: height },
  ];
}
/**
 * One list shared by every entry node. The ids and sides must match the Handle elements that
 * EntryNode draws, since lines name their ends by them. The one at the left is for cards stacked
 * below each other, whose lines come in from the side.
 */
const HANDLES: NodeHandle[] = [
  ...handlesOf(ENTRY_NODE),
  {
    id: "left",
    type: "target",
    position: Position.Left,
    x: 0,
    y: ENTRY_NODE.height / 2,
    width: 1,
    height: 1,
  },
];

/** The entry's row is the node's data: it stays the same object until the entry itself changes. */
export function entryNode(row: AnyEntry, position: TreePosition, isFocus: boolean): TreeNode {
  // The row goes in as it is, not as a copy. The cast is there only for the type that the canvas
  // wants, and EntryNode undoes it.
  return {
    id: row.entry.id,
    type: row.type,
    position,
    data: row as unknown as Record<string, unknown>,
    ...ENTRY_NODE,
    handles: HANDLES,
    ariaRole: "button",
    className: isFocus ? "tree-node--focus" : "",
  };
}

/**
 * The memo pays off because the data is the entry's own row: while the node's props stay the same,
 * moving through the canvas need not draw the card again.
 */
export const EntryNode = memo(function EntryNode({ data }: NodeProps) {
  const row = data as unknown as AnyEntry;
  const schema = useSchemasStore((state) => schemaOf(state.schemas, row.type));
  const picture = useEntryPicture(row);
  const excerpt = useEntryExcerpt(row, { prefer: "summary" });
  const kind = kindOf(useShownEntry(row));
  // Keeps the address that failed and not a mere yes or no. When the entry gets another picture
  // the two differ, and the new one is tried without any reset.
  const [broken, setBroken] = useState<string | null>(null);
  const hasPicture = picture !== null && picture !== broken;
  return (
    <div className="hvk-node tree-node" data-entry-type={row.type}>
      <Handle type="target" id="top" position={Position.Top} />
      <Handle type="target" id="left" position={Position.Left} />
      {hasPicture && (
        <img
          className="tree-node__face"
          src={cardPictureAddress(picture)}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          onError={() => setBroken(picture)}
        />
      )}
      <span className="tree-node__kind">
        <EntryTypeIcon type={row.type} size={12} />
        {kind ?? schema?.name ?? humanizeLabel(row.type)}
      </span>
      <b className="tree-node__name">{row.entry.name || row.entry.id}</b>
      {!hasPicture && <span className="tree-node__text">{excerpt}</span>}
      <Handle type="source" id="bottom" position={Position.Bottom} />
    </div>
  );
});

/** A place says whether it is a region or a building; that tells more than its type. */
function kindOf({ type, entry }: AnyEntry): string | null {
  // This is the field named "type" inside the entry, not the type of the entry itself. For other
  // types it is not looked at.
  const kind = type === "place" ? entry["type"] : undefined;
  // Null lets the card fall back to the schema's name, and then to the type made readable. An
  // empty text must become null as well, because the fallback uses ?? and would keep it.
  return typeof kind === "string" && kind !== "" ? humanizeLabel(kind) : null;
}

// ---- The divider -----------------------------------------------------------------------------------------------

export function dividerNode(position: TreePosition, count: number, width = 1600): TreeNode {
  // The id is fixed, so a canvas can hold one such divider at a time.
  return {
    id: "unconnected-divider",
    type: DIVIDER_TYPE,
    position,
    data: dividerData(count),
    width,
    height: 20,
    draggable: false,
    focusable: false,
  };
}

/**
 * Data objects by count, kept for as long as the module lives. The same count gets the same object
 * each time, so a rebuilt divider does not look changed. Nobody may alter these objects, as all
 * dividers with that count share them.
 */
const dividers = new Map<number, { count: number }>();

function dividerData(count: number) {
  const known = dividers.get(count) ?? { count };
  dividers.set(count, known);
  return known;
}

export function UnconnectedDivider({ data }: NodeProps) {
  // The data from dividerData has no label, so the default stands there: a count of 4 reads
  // "Unconnected (4)".
  const { label = "Unconnected", count } = data as { label?: string; count: number };
  return (
    <div className="tree-divider">
      {label} ({count})<span>Choose a card to connect it.</span>
      <hr />
    </div>
  );
}
