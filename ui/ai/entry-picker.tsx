import { useMemo } from "react";

import type { LoadedEntry } from "../store/loaded-entry.ts";
import { foldForSearch } from "../store/rules/naming/naming.ts";
import { LinkPicker } from "../widgets/link-picker.tsx";
import { linkTargetsOf, LinkTargetsProvider } from "../widgets/link-targets.ts";

interface EntryPickerProps {
  label: string;
  among: readonly LoadedEntry[];
  takenIds: readonly string[];
  onPick: (id: string) => void;
}

/** Adds one entry to a list that stands beside it. */
export function EntryPicker({ label, among, takenIds, onPick }: EntryPickerProps) {
  const targets = useMemo(
    () =>
      linkTargetsOf(
        among.map(({ type, entry: { id, name } }) => ({ id, type, name })),
        foldForSearch,
      ),
    [among],
  );
  return (
    <LinkTargetsProvider value={targets}>
      <LinkPicker
        key={takenIds.length}
        inline
        label={label}
        placeholder={`${label}…`}
        value={null}
        excludedIds={takenIds}
        onChange={(entry) => entry && onPick(entry.id)}
      />
    </LinkTargetsProvider>
  );
}
