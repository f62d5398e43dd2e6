/*
 * Puts a rename into words for the person who makes it. Before it is applied, the counts in the
 * preview become a phrase about what else will change; afterwards, the outcome becomes a notice of
 * what followed and what could not. Counts of zero and empty lists leave no words behind, so
 * neither text mentions things that stayed as they were.
 */
import { counted, inWords } from "../../../common/display-words.ts";
import type { EntryRenameOutcome, EntryRenamePreview } from "./entry-rename.ts";

/** What follows the new name beside other entries; empty when nothing does. */
export function otherChanges({ plan, worldFiles }: EntryRenamePreview): string {
  const { selfLinks, edgeEdits, entryTypeEdits } = plan;
  return inWords(
    [
      [selfLinks, "link in its own text", "links in its own text"],
      [edgeEdits.length, "relationship", "relationships"],
      [entryTypeEdits.length, "entry type", "entry types"],
      [worldFiles.length, "settings file", "settings files"],
    ].flatMap(([count, one, many]) =>
      Number(count) > 0 ? counted(Number(count), String(one), String(many)) : [],
    ),
  );
}

export function doneNotice({ links, followUp }: Extract<EntryRenameOutcome, { ok: true }>): string {
  const { changed, failed } = followUp;
  return [
    `The file name is changed${links > 0 ? `, and ${counted(links, "link follows", "links follow")} it` : ""}.`,
    changed.length > 0 && `Also changed: ${inWords(changed)}.`,
    failed.length > 0 && `Could not be changed: ${inWords(failed)}.`,
  ]
    .filter(Boolean)
    .join(" ");
}
