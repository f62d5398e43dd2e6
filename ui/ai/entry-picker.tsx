import { entryLinkTargets } from "../entries/link-targets.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { LinkPicker } from "../widgets/link-picker.tsx";
import { LinkTargetsProvider } from "../widgets/link-targets.ts";

interface EntryPickerProps {
  label: string;
  among: readonly LoadedEntry[];
  takenIds: readonly string[];
  onPick: (id: string) => void;
}

/** Adds one entry to a list that stands beside it. */
export function EntryPicker({ label, among, takenIds, onPick }: EntryPickerProps) {
  const targets = entryLinkTargets(among, useSpoilerThreshold());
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
