/*
 * Asks which of a faction's two records of its people should stay, and removes the other. The
 * comparison supplies the differences on show, the counts under each choice and the list of
 * characters that the removal works through. Nothing is written until a choice is made and
 * confirmed. A failure is passed on to the form with an explanation and the dialog stays open;
 * after success it closes itself.
 */
import { useState } from "react";

import { counted } from "../../../common/display-words.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { LinkToEntry } from "../../editing/read-view/field-value.tsx";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useEntriesOfType } from "../../store/world-store.ts";
import { Facts } from "../../widgets/facts.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { RadioList } from "../../widgets/radio-list.tsx";
import { compareLegacyAndOffices, resolveMixedFaction } from "./mixed-faction.ts";

/** Shows where a faction's two records of its people differ, and keeps one of them. */
export function MixedFactionDialog({ faction, onClose }: { faction: LoadedEntry; onClose: () => void }) {
  const characters = useEntriesOfType("character");
  // Worked out again at each render from the current entries, so after a failed attempt the counts
  // cover just what is still left to remove.
  const comparison = compareLegacyAndOffices(faction.entry, characters);
  const { matches, onlyInLegacy, onlyInOffices, keepOffices, keepLegacy } = comparison;
  // Starts empty because either choice deletes records. Until one is made the button reads "Keep
  // one" and cannot be used.
  const [keep, setKeep] = useState<"offices" | "legacy" | null>(null);
  // Closing comes after the await and outside the try, so an error skips it and the user can try
  // again with the same choice.
  const resolve = async () => {
    if (keep === null) return;
    try {
      await resolveMixedFaction(comparison, keep);
    } catch (error) {
      // The original message goes into the text for the user, and the error itself is kept as the
      // cause.
      throw new Error(
        `Tavro could not finish updating the files (${messageOf(error)}). Anything already changed is kept; the faction stays locked until this is resolved, so you can try again.`,
        { cause: error },
      );
    }
    onClose();
  };
  // Fixes the order of the two headings. A heading whose list is empty is filtered out before it
  // is shown, and if both are empty the whole block is left out.
  const differences = [
    ["Only as a member", onlyInLegacy],
    ["Only in an office", onlyInOffices],
  ] as const;
  return (
    <FormDialog
      title="Keep the offices or the members?"
      text={matches ? "Both name the same people with the same titles." : "The two records differ."}
      actLabel={
        keep === "legacy" ? "Remove the offices" : keep === "offices" ? "Remove the members" : "Keep one"
      }
      busyLabel="Saving…"
      canAct={keep !== null}
      onAct={resolve}
      onDismiss={onClose}
      wide
      testId="mixed-faction"
    >
      {!matches && (
        <Facts
          facts={differences
            .filter(([, holdings]) => holdings.length > 0)
            .map(([title, holdings]) => [
              title,
              holdings.map((holding) => (
                <div key={`${holding.characterId} ${holding.title}`}>
                  <LinkToEntry id={holding.characterId} types={["character"]} />
                  {holding.title && `, ${holding.title}`}
                </div>
              )),
            ])}
        />
      )}
      <RadioList
        label="What to keep"
        value={keep}
        onChange={setKeep}
        options={[
          {
            value: "offices",
            label: "Keep the offices",
            note: `Removes ${counted(keepOffices.factionMemberRows, "member row")} from the faction and ${counted(keepOffices.characterRows, "membership")} from ${counted(keepOffices.characterIds.length, "character")}, with their ranks, years and notes.`,
          },
          {
            value: "legacy",
            label: "Keep the members",
            note: `Removes ${counted(keepLegacy.roleTitles.length, "office")}${keepLegacy.roleTitles.length > 0 ? ` (${keepLegacy.roleTitles.join(", ")})` : ""} and ${counted(keepLegacy.tenureCount, "tenure record")}.`,
          },
        ]}
      />
    </FormDialog>
  );
}
