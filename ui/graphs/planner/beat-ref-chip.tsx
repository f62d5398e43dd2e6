/*
 * Shows an entry that a beat refers to as a small chip. BeatReference looks the id up in the world
 * store and holds the row against the spoiler threshold. A row that is found and not hidden goes
 * on to Shown, which adds the picture and a click that navigates to the entry. Otherwise the chip
 * gets a name alone and cannot be pressed.
 */
import { useState } from "react";
import { useNavigate } from "react-router";

import { useEntryPicture } from "../../entries/use-entry-picture.ts";
import { entryRoute } from "../../store/entry-route.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isEntryHidden, shownEntryName } from "../../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useEntry, useWorldStore } from "../../store/world-store.ts";

export interface BeatRefChipProps {
  src: string | null;
  name: string;
  onOpen?: (() => void) | undefined;
}

/** An entry that a beat is about: its picture, or its name where there is none to show. */
export function BeatRefChip({ src, name, onOpen }: BeatRefChipProps) {
  // A picture that does not load gives way to the name.
  const [hasFailed, setFailed] = useState(false);
  const content =
    src === null || hasFailed ? (
      <span className="hvk-clip">{name}</span>
    ) : (
      <img src={src} alt={name} draggable={false} onError={() => setFailed(true)} />
    );
  // The `nodrag` class keeps a press on the button from dragging the React Flow node around it.
  return onOpen ? (
    <button type="button" className="planner-ref nodrag" title={name} onClick={onOpen}>
      {content}
    </button>
  ) : (
    <span className="planner-ref" title={name}>
      {content}
    </span>
  );
}

export function BeatReference({ id }: { id: string }) {
  const row = useEntry(id);
  const threshold = useSpoilerThreshold();
  // Falls back to the id when the store gives no name to show.
  const name = useWorldStore(({ entries }) => shownEntryName(entries, id, threshold)) ?? id;
  return row && !isEntryHidden(row, threshold) ? <Shown row={row} /> : <BeatRefChip src={null} name={name} />;
}

/**
 * A component of its own, because its hooks need a row and a hook cannot be called conditionally.
 */
function Shown({ row }: { row: LoadedEntry }) {
  const navigate = useNavigate();
  const { id, name } = row.entry;
  return (
    <BeatRefChip
      src={useEntryPicture(row)}
      name={name || id}
      onOpen={() => void navigate(entryRoute(id, row.type))}
    />
  );
}
