/** What the owner can do with chosen entries of the library: put them into a pack that is authored here, or take them out. */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { entryFactsKey, type PackSummary } from "../../../common/studio/registry.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { packRefOf } from "../../store/loaded-entry.ts";
import { usePackRegistryStore } from "../../store/pack-registry-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { listInPack, packTitleOf, removeFromPack } from "../shared/pack-saves.ts";

/**
 * References are compared by their key text, because a set would tell two equal objects apart. A
 * pack counts as soon as it lists one of the rows, and with no rows chosen the result is empty.
 */
function packsListingAny(packs: readonly PackSummary[], rows: readonly LoadedEntry[]): PackSummary[] {
  const chosen = new Set(rows.map(packRefOf).map(entryFactsKey));
  return packs.filter(({ entry_ids }) => entry_ids.some((member) => chosen.has(entryFactsKey(member))));
}

/** For the small line of the selection bar; nothing for whoever has not read the registry. */
export function usePacksOfSelection(rows: readonly LoadedEntry[]): string | undefined {
  const packs = packsListingAny(
    usePackRegistryStore((state) => state.packs),
    rows,
  );
  if (packs.length === 0) return undefined;
  // One pack is named by its title; three give a count instead, as in "in 3 packs".
  return `in ${packs.length === 1 ? packTitleOf(packs[0]!) : counted(packs.length, "pack")}`;
}

/**
 * The dialog is the same for both actions and takes its words and its work from here. Both `run`
 * functions have the same parameters and give back a promise, which the dialog waits for.
 */
const ACTIONS = {
  add: {
    label: "Add to pack",
    text: "They are part of the pack’s next release. An entry can be in several packs.",
    run: (packId: string, rows: readonly LoadedEntry[]) => listInPack(packId, rows.map(packRefOf)),
  },
  remove: {
    label: "Remove from pack",
    text: "They stay in this world, and are no longer part of the pack’s releases.",
    run: (packId: string, rows: readonly LoadedEntry[]) => removeFromPack(packId, rows.map(packRefOf)),
  },
} as const;

export function AuthorActions({ rows }: { rows: readonly LoadedEntry[] }) {
  useLoaded(usePackRegistryStore);
  const packs = usePackRegistryStore((state) => state.packs);
  // Undefined means that no dialog is open. Action and pack sit in one value, so a pack picked for
  // one action is not carried over to the other. It is cleared on dismissal or once the save has
  // succeeded; a failed save leaves the dialog open with its choice.
  const [asked, setAsked] = useState<{ action: keyof typeof ACTIONS; packId: string }>();
  // An archived pack takes no new entries, but entries can still be taken out of it. Removal
  // offers each pack that lists at least one of the chosen rows, not only those that list them
  // all.
  const offered = {
    add: packs.filter(({ status }) => status !== "archived"),
    remove: packsListingAny(packs, rows),
  };

  return (
    <>
      {(["add", "remove"] as const).map((action) => {
        // The first pack on offer is preselected when the dialog opens. With none on offer, the
        // button is not shown.
        const [first] = offered[action];
        return (
          first && (
            <Button key={action} look="quiet" onClick={() => setAsked({ action, packId: first.pack_id })}>
              {ACTIONS[action].label}…
            </Button>
          )
        );
      })}
      {asked && (
        <FormDialog
          title={`${ACTIONS[asked.action].label}: ${counted(rows.length, "entry", "entries")}`}
          text={ACTIONS[asked.action].text}
          actLabel={ACTIONS[asked.action].label}
          busyLabel="Saving…"
          onAct={() => ACTIONS[asked.action].run(asked.packId, rows).then(() => setAsked(undefined))}
          onDismiss={() => setAsked(undefined)}
          testId="selection-pack"
        >
          <SelectField
            label="Pack"
            value={asked.packId}
            allowEmpty={false}
            options={offered[asked.action].map((pack) => ({ value: pack.pack_id, label: packTitleOf(pack) }))}
            onChange={(packId) => packId && setAsked({ ...asked, packId })}
          />
        </FormDialog>
      )}
    </>
  );
}
