/*
 * Takes one proposed entry through its check, its name and its save, and gives the card what it
 * needs to show. The check is worked out anew when the world, the pick lists or the spoiler filter
 * change, so a proposal that was refused can pass once the world is mended. The name is typed or
 * rolled. Saving creates the entry first, then joins its factions, and at last records the new id
 * with the message.
 */
import { useMemo, useState } from "react";

import type { AssistantMessage } from "../../../common/ai/assistant.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { saveOnNewest } from "../../store/newest-rows.ts";
import { HIDDEN_ENTRY, isEntryHidden, shownEntryName } from "../../store/rules/visible-entries.ts";
import { useKeptLine } from "../../store/typed-text.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { recordSavedProposal } from "./assistant-store.ts";
import { buildProposedEntry, checkProposal } from "./proposal-check.ts";
import { rollProposalName } from "./proposal-name.ts";

export type StoredProposal = NonNullable<AssistantMessage["proposedEntry"]>;

/** A proposal from its check against the world to its save. */
export function useProposal(messageId: string, proposal: StoredProposal) {
  const listsStatus = useLoaded(useEnumListsStore);
  const pickLists = useEnumListsStore((state) => state.lists);
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  const check = useMemo(
    () =>
      checkProposal(proposal, {
        entries,
        pickLists,
        // The problems are shown on the screen, so an entry that the filter hides goes by a
        // neutral name in them.
        nameOf: (row) => (isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name),
      }),
    [proposal, entries, pickLists, threshold],
  );
  // Null means that nothing has been rolled yet. An empty text means that no name came of it or
  // that somebody has used the box, and it stops the automatic roll.
  const [rolled, setRolled] = useState<string | null>(null);
  const [typed, setTyped] = useKeptLine(`name for the proposal ${messageId}`);
  const [savedNow, setSavedNow] = useState<string>();
  const [notice, setNotice] = useState<string | null>(null);
  const { isBusy, problem, attempt } = useAttempt();

  // Without the lists, every culture would seem to have no names.
  const isChecked = pickLists.length > 0 || listsStatus === "ready" || listsStatus === "error";
  const roll = () => setRolled(check.ok ? rollProposalName(check.type, check.sources) : "");
  // Runs while drawing, and once only, since the roll turns null into a text. It waits for a check
  // that passes, as only that has sources to draw from.
  if (rolled === null && isChecked && check.ok) roll();
  const name = typed || (rolled ?? "");
  function setName(text: string): void {
    // Whoever empties the box is not given the rolled name again.
    setRolled("");
    setTyped(text);
  }
  // The id set in this session counts before the stored one, which arrives later or, if recording
  // fails, not at all.
  const savedId = savedNow ?? proposal.savedAsEntryId;

  async function saveProposedEntry(): Promise<void> {
    if (!check.ok || savedId !== undefined) return;
    // Read at the moment of saving, so that the new id is chosen against the entries present now.
    // The path tells later whether the same world is still open.
    const { entries: present, path, createEntry, setFactionMembership } = useWorldStore.getState();
    const built = buildProposedEntry(
      check,
      name,
      present.map(({ entry }) => entry.id),
    );
    const { id } = (await createEntry(built.type, built.fields, "")).entry;
    // Set before the factions are joined, so that a failure after this point cannot lead to a
    // second entry.
    setSavedNow(id);
    setTyped("");
    const notJoined: string[] = [];
    for (const factionId of built.factions) {
      // The ids belong to the world in which the entry was made, so joining stops once another is
      // open.
      if (useWorldStore.getState().path !== path) break;
      // A faction that fails is noted and the others still get their turn. If the error went
      // further, it would be reported under "Nothing was saved:", although the entry exists.
      await saveOnNewest(() => setFactionMembership(id, factionId, "")).catch(() =>
        notJoined.push(shownEntryName(present, factionId, threshold, "faction") ?? factionId),
      );
    }
    if (notJoined.length > 0) {
      setNotice(`Saved, but it could not be added to ${notJoined.join(", ")}. Add it from the faction.`);
    }
    // The entry exists whether or not the conversation remembers it.
    await recordSavedProposal(messageId, id).catch(() => undefined);
  }

  return {
    check: isChecked ? check : null,
    name,
    setName,
    roll() {
      // A typed name goes before a rolled one, so it has to be cleared for the new roll to show.
      setTyped("");
      roll();
    },
    saved:
      savedId === undefined
        ? null
        : { id: savedId, isHere: findEntryById(entries, savedId, proposal.type) !== undefined },
    notice,
    problem,
    isSaving: isBusy,
    save: () => attempt(saveProposedEntry, "Nothing was saved:"),
  };
}
