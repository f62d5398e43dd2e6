import { useState } from "react";

import { entryLinkTargets } from "../entries/link-targets.ts";
import type { AnyEntry } from "../store/loaded-entry.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { LinkPicker } from "../widgets/link-picker.tsx";
import { LinkTargetsProvider } from "../widgets/link-targets.ts";

interface EntryPickerProps {
  label: string;
  among: readonly AnyEntry[];
  takenIds: readonly string[];
  onPick: (id: string) => void;
}

/** Adds one entry to a list that stands beside it. */
export function EntryPicker({ label, among, takenIds, onPick }: EntryPickerProps) {
  const targets = entryLinkTargets(among, useSpoilerThreshold());
  // Empty again for the next one, and still where the keyboard is.
  const [turn, setTurn] = useState(0);
  return (
    <LinkTargetsProvider value={targets}>
      <LinkPicker
        key={turn}
        autoFocus={turn > 0}
        inline
        label={label}
        placeholder={`${label}…`}
        value={null}
        excludedIds={takenIds}
        onChange={(entry) => {
          if (!entry) return;
          setTurn(turn + 1);
          onPick(entry.id);
        }}
      />
    </LinkTargetsProvider>
  );
}
