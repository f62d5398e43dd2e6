/*
 * Edits one person's membership of a faction as a single row in local state, and takes a
 * membership away. Both paths first keep the membership as the store holds it, then compare it
 * again inside saveOnNewest just before writing, so that a change made in between stops the save
 * with an error instead of being overwritten. After a save the dialog first reports who was saved
 * and whether the rank differs, and then asks to be closed.
 */
import { useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { itemsOf } from "../../../common/unknown-values.ts";
import { shownDateValue } from "../../editing/dates/date-text.ts";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { linkIn } from "../../store/consistency-edits.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { isSame, saveOnNewest } from "../../store/newest-rows.ts";
import { changedElsewhere } from "../../store/world-saves.ts";
import type { MembershipDetails } from "../../store/world-state.ts";
import { useWorldStore, useEntriesOfType } from "../../store/world-store.ts";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { factionMembers, membershipOf } from "./faction-organisation.ts";

export interface MemberDialogProps {
  faction: LoadedEntry;
  /** Null to ask for one. A character who is no member yet becomes one. */
  characterId: string | null;
  /** What a new member is called at first. */
  role?: string | undefined;
  /**
   * Called once the save has gone through and before onClose, so the caller's own state is still
   * that of the open dialog. The id matters to a caller that passed null, as the character was
   * picked in here.
   */
  onSaved?: (saved: { characterId: string; isRankChanged: boolean }) => void;
  onClose: () => void;
}

/** A member in the older way of recording a faction's people. It is saved at once, on the faction and the character. */
export function MemberDialog({ faction, onSaved, onClose, ...props }: MemberDialogProps) {
  const characters = useEntriesOfType("character");
  const [characterId, setCharacterId] = useState(props.characterId);
  // Taken once on opening, so that the title, the button and the rank comparison stay the same
  // while the store changes under the open form.
  const [before] = useState(() => membershipOf(faction.entry, characters, props.characterId));
  /** What the person may replace: the membership as it was saved when they opened this, or were told of another one. */
  const [known, setKnown] = useState(() => savedMembership(faction.entry.id, props.characterId));
  // The save replaces the whole row, so all that it holds goes along.
  const [row, setRow] = useState<Record<string, unknown>>(before ?? { role: props.role });
  const text = (key: string) => shownDateValue(row[key]);
  const set = (key: string) => (value: unknown) => setRow({ ...row, [key]: value });
  // Whole years without leading zeros become numbers, up to nine digits: "1204" gives 1204 and
  // "-35" gives -35. Other text stays as typed, such as "007", "c. 1200" or the "-" on the way to
  // a negative year, and an emptied field gives undefined.
  const setYear = (key: string) => (typed: string) =>
    set(key)(/^(0|-?[1-9]\d{0,8})$/.test(typed) ? Number(typed) : typed || undefined);

  const save = async () => {
    if (characterId === null) return;
    const details = {
      rank: row["rank"],
      joinedYear: row["joined_year"],
      leftYear: row["left_year"],
      notes: row["notes"],
    };
    // The comparison and the write share one callback, so the check reads the store when the save
    // runs and not when the form was drawn.
    await saveOnNewest(async () => {
      const saved = savedMembership(faction.entry.id, characterId);
      if (!isSame(saved, known)) {
        // The newer membership becomes the one to compare with, while the typed row stays. A
        // second press on save therefore replaces it, unless it has changed yet again.
        setKnown(saved);
        throw new Error(changedElsewhere("This member"));
      }
      await useWorldStore
        .getState()
        .setFactionMembership(characterId, faction.entry.id, text("role"), details as MembershipDetails);
    });
    // A new member has no earlier rank, so a rank of 2 counts as a change and an untouched one
    // does not.
    onSaved?.({ characterId, isRankChanged: row["rank"] !== before?.["rank"] });
    onClose();
  };
  return (
    <FormDialog
      title={before ? "Edit member" : "New member"}
      actLabel={before ? "Save member" : "Add member"}
      busyLabel="Saving…"
      failure="Nothing was saved."
      canAct={characters.some(({ entry }) => entry.id === characterId)}
      onAct={save}
      onDismiss={onClose}
      testId="member"
    >
      <div className="hvk-fields">
        <LinkPicker
          label="Character"
          wide
          types={["character"]}
          excludedIds={factionMembers(faction.entry, characters).map((member) => member.characterId)}
          disabled={props.characterId !== null}
          value={characterId}
          onChange={(entry) => setCharacterId(entry?.id ?? null)}
        />
        <TextField label="Role" placeholder="Captain" value={text("role")} onChange={set("role")} />
        <NumberField
          label="Rank"
          optional
          placeholder="1 is the highest"
          field={{}}
          value={text("rank")}
          onChange={set("rank")}
        />
        <TextField
          label="Joined in the year"
          optional
          value={text("joined_year")}
          onChange={setYear("joined_year")}
        />
        <TextField
          label="Left in the year"
          optional
          value={text("left_year")}
          onChange={setYear("left_year")}
        />
        <TextField label="Notes" optional wide value={text("notes")} onChange={set("notes")} />
      </div>
    </FormDialog>
  );
}

/**
 * Reads the store directly and not through a hook, so it can run in event handlers and sees what
 * is there at that moment. The result is null when no character is chosen or when either entry is
 * gone.
 */
function savedMembership(factionId: string, characterId: string | null): Record<string, unknown> | null {
  const { getEntryById } = useWorldStore.getState();
  const faction = getEntryById(factionId, "faction");
  const character = characterId === null ? undefined : getEntryById(characterId, "character");
  return faction && character ? membershipOf(faction.entry, [character], characterId) : null;
}

/** Asks, then takes a member off the faction and the faction off the character. A failure is told. */
export async function removeMember(factionId: string, characterId: string): Promise<void> {
  // Kept before the question is asked, so that a change made while it stands open is noticed
  // below.
  const known = savedMembership(factionId, characterId);
  const words = { title: "Remove this member?", okLabel: "Remove", cancelLabel: "Keep", danger: true };
  if (!(await confirmDialog("Their role, rank, years and notes go. The character stays.", words))) return;
  const world = useWorldStore.getState();
  try {
    await saveOnNewest(async () => {
      if (!isSame(savedMembership(factionId, characterId), known)) {
        throw new Error(changedElsewhere("This member"));
      }
      if (world.getEntryById(characterId, "character"))
        return world.removeFactionMembership(characterId, factionId);
      const faction = world.getEntryById(factionId, "faction");
      if (!faction) return;
      // Without the character's entry just the faction's own list is left to mend. All rows that
      // link to this id go, duplicates too, and the others keep their order.
      const members = itemsOf(faction.entry["members"]).filter(
        (row) => linkIn(row, "character") !== characterId,
      );
      await world.updateEntry({ ...faction, entry: { ...faction.entry, members } });
    });
  } catch (error) {
    // A failed save ends here and does not reject, so a caller may leave the promise unawaited.
    await alertDialog(withReason("Nothing was saved:", error), { title: "Remove a member" });
  }
}
