/*
 * Shows one entry of a sent change as a list item: a heading with its decision mark, a sentence on
 * what was taken, refused or left open, and notes for special cases. The verdict and the change go
 * through the shared decision helpers, while a hook looks up names in the world, the schemas and
 * the spoiler threshold. If no name is found, the verdict's uid is shown instead.
 */
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Chip, type ChipTone } from "../../widgets/chip.tsx";
import { fieldLabel } from "../field-label.ts";
import type { SentChange } from "./sent-changes.ts";
import { decisionOf, type EntryDecision, entryDecisionSentence, openFieldsOf } from "./sent-verdicts.ts";

const MARKS: Readonly<Record<EntryDecision, { text: string; tone: ChipTone }>> = {
  partial: { text: "◐ Partly taken", tone: "warn" },
  accepted: { text: "✓ Taken", tone: "ok" },
  rejected: { text: "○ Not taken", tone: "neutral" },
  undecided: { text: "◷ No ruling recorded", tone: "neutral" },
};

interface Props {
  verdict: ObjectVerdict;
  number: number;
  change: SentChange;
}

export function SentChangeEntryRow({ verdict, number, change }: Props) {
  const { name, fieldName, hasOwnersCopy } = useNamesOf(verdict, change);
  const openFields = openFieldsOf(verdict, change);
  // Open fields count here, so an entry with one field taken and another undecided is marked as
  // partly taken. The sentence below the heading picks its wording without them and lists them
  // separately.
  const mark = MARKS[decisionOf(verdict, openFields)];
  return (
    <li data-testid="sent-change-entry">
      <h4 className="propose-title">
        Entry {number}
        {name && `: ${name}`}{" "}
        <Chip tone={mark.tone} data-testid="sent-change-entry-decision">
          {mark.text}
        </Chip>
      </h4>
      <p>{entryDecisionSentence(verdict, openFields, fieldName)}</p>
      {verdict.causedByObjectUid && (
        <p data-testid="sent-change-entry-caused-by">
          This entry changed because another one in the same change did. It was decided with it, not on its
          own.
        </p>
      )}
      {verdict.acceptedCreate && !hasOwnersCopy && (
        <p data-testid="sent-change-entry-created-as">
          This new entry is now in the owner’s world. Before you propose more changes to it, Tavro needs the
          owner’s accepted copy. Your own draft is not treated as that copy.
        </p>
      )}
      {!name && <p className="hvk-note">Reference {verdict.objectUid}</p>}
    </li>
  );
}

/** A verdict holds no names. They come from this computer's copy, or from what was remembered of a new entry. */
function useNamesOf({ objectUid, acceptedCreate: became }: ObjectVerdict, { newEntries }: SentChange) {
  const threshold = useSpoilerThreshold();
  const entries = useWorldStore((world) => world.entries);
  const rowOf = (uid: string) => entries.find(({ entry }) => (entry["object_uid"] ?? entry.id) === uid);
  // An accepted new entry can have another uid in the owner's world, so that copy is looked up
  // first and the verdict's own uid second.
  const ownersCopy = became && rowOf(became.canonicalObjectUid);
  const row = ownersCopy ?? rowOf(objectUid);
  // Serves entries that have no row in this world. Without an accepted create there is no type and
  // id to match, so a name is taken only if the change holds exactly one new entry; with two, it
  // could be the wrong one.
  const created = became
    ? newEntries.find(
        ({ entryType, entryId }) => entryType === became.entryType && entryId === became.entryId,
      )
    : newEntries.find(() => newEntries.length === 1);
  const schema = useSchemasStore(({ schemas }) => schemaOf(schemas, row?.type ?? created?.entryType ?? ""));
  return {
    name: row ? (isEntryHidden(row, threshold) ? HIDDEN_ENTRY : row.entry.name) : created?.name,
    fieldName: (field: string) => fieldLabel(field, schema),
    hasOwnersCopy: ownersCopy !== undefined,
  };
}
