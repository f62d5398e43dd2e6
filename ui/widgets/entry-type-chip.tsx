/*
 * Paints a label as a chip in its entry type's accent variable; unknown types share the `custom`
 * one.
 */
import { Chip } from "./chip.tsx";
import { entryTypeColor } from "./entry-types.ts";

export function EntryTypeChip({ type, label }: { type: string; label: string }) {
  return (
    <Chip variant="entry-type" accentColor={`var(${entryTypeColor(type).accent})`}>
      {label}
    </Chip>
  );
}
