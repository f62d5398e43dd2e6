/** A proposed entry in a reader's words, as far as the spoiler filter lets them see it. */
import { useMemo } from "react";

import {
  BODY_FIELD,
  fieldKeyOf,
  type FieldChange,
  type ObjectChange,
  type ReviewableChangeSet,
} from "../../../common/collab/change-review.ts";
import { proposalBinaryReference } from "../../../common/collab/proposal-files.ts";
import { withDaysRestored } from "../../../common/collab/proposed-dates.ts";
import type { ProposalBinary } from "../../../common/collab/proposals.ts";
import { sanitiseDisplayText } from "../../../common/display-text.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { groupBy } from "../../../common/groups.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isFilledText, isText } from "../../../common/unknown-values.ts";
import { withLinksAs } from "../../documents/link-names.ts";
import { wordsOf } from "../../entries/text-comparison.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { entryKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import {
  fieldVisible,
  type SpoilerThreshold,
  spoilerVisible,
  stripAudienceMarkup,
  stripSpoilerBlocks,
} from "../../store/rules/spoilers.ts";
import {
  HIDDEN_BY_FILTER,
  HIDDEN_ENTRY,
  hidesItem,
  shownEntryName,
  withHiddenUnnamed,
} from "../../store/rules/visible-entries.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { humanizeLabel, optionLabel } from "../../widgets/labels.ts";
import { dateAndTime } from "../../widgets/written-dates.ts";
import { fieldLabel } from "../field-label.ts";

const HIDDEN_TITLE = "A change with hidden parts";

export interface ShownField {
  readonly change: FieldChange;
  readonly label: string;
  readonly yours: string;
  readonly theirs: string;
}

export interface ShownChange {
  readonly label: string;
  readonly type: string;
  readonly typeName: string;
  readonly fields: readonly ShownField[];
  /** Some of what differs is not on screen, so the owner cannot judge it. */
  readonly hidesSomething: boolean;
  /** It is proposed as new, and the world has an entry of its name. */
  readonly isNameTaken: boolean;
}

export interface ChangeReader {
  labelOf(this: void, change: ObjectChange): string;
  show(this: void, change: ObjectChange, files?: readonly ProposalBinary[]): ShownChange;
  hidesPartOf(this: void, set: ReviewableChangeSet): boolean;
  /** Its author wrote it with everything in view, so it is hidden with any part. */
  titleOf(this: void, set: ReviewableChangeSet): string;
}

export function useChangeReader(): ChangeReader {
  const entries = useWorldStore((world) => world.entries);
  const schemas = useSchemasStore((store) => store.schemas);
  const threshold = useSpoilerThreshold();
  return useMemo(() => changeReader(entries, schemas, threshold), [entries, schemas, threshold]);
}

export function changeReader(
  entries: readonly LoadedEntry[],
  schemas: readonly Schema[],
  threshold: SpoilerThreshold,
): ChangeReader {
  // An entry without an identity of its own goes by its id. Another program may have left a second file of one.
  const rows = groupBy(entries, ({ rawFrontmatter: { object_uid: uid }, entry }) =>
    isText(uid) ? uid : entry.id,
  );
  const rowsOf = (change: ObjectChange) => rows.get(change.objectUid) ?? namesakesOf(change);
  /** What was proposed twice as new has an identity of the owner's since the first was accepted. */
  function namesakesOf(change: ObjectChange): LoadedEntry[] {
    if (change.changeKind !== "new") return [];
    const { id, entry_type: type } = proposedFieldsOf(change);
    const namesake = isText(id) && isText(type) && entryIndexOf(entries).byKey.get(entryKey(type, id));
    return namesake ? [namesake] : [];
  }
  /** What either side hides is hidden. With no filter nothing is, not even behind a level that cannot be read. */
  const versionsOf = (change: ObjectChange): FrontMatter[] =>
    threshold === "all" ? [] : [...rowsOf(change).map((row) => row.entry), proposedFieldsOf(change)];
  // Of a change without fields to an entry that cannot be found, only a name is known, and that may be a secret.
  const isUnknown = (change: ObjectChange) => change.fields.length === 0 && rowsOf(change).length === 0;
  const isHidden = (change: ObjectChange) =>
    (threshold !== "all" && isUnknown(change)) ||
    versionsOf(change).some((version) => !spoilerVisible(version["spoiler_level"], threshold));
  // A proposal may call an entry anything, so the heading is the name of the entry that would be written.
  const labelOf = (change: ObjectChange) =>
    isHidden(change) ? HIDDEN_ENTRY : rowsOf(change)[0]?.entry.name || inOneLine(change.label);

  const reader = { entries, threshold };

  /** As the entry's own page would say it. In running text a link keeps its brackets, or a new one would not show. */
  function inWords(field: string, text: string, schema: Schema | undefined): string {
    if (field === "updated") return dateAndTime(text) || text;
    if (field === "entry_type") return schemaOf(schemas, text)?.name ?? text;
    if (schema?.fields.find(({ id }) => id === fieldKeyOf(field))?.type === "choice") {
      return text.split(", ").map(optionLabel).join(", ");
    }
    return withLinksAs(text, ({ id, display }) => {
      const name = shownEntryName(entries, id, threshold) ?? id;
      return field === BODY_FIELD || display ? wikiLink(name, display) : name;
    });
  }

  function show(change: ObjectChange, files: readonly ProposalBinary[] = []): ShownChange {
    const versions = versionsOf(change);
    const proposed = proposedFieldsOf(change);
    const proposedType = [proposed["entry_type"], proposed["type"]].find(isFilledText);
    const type = rowsOf(change)[0]?.type ?? proposedType ?? "entry";
    const schema = schemaOf(schemas, type);
    const isWholeHidden = isHidden(change);
    let hidesSomething = isWholeHidden;

    const fields = change.fields.map((field) => {
      const isShown =
        !isWholeHidden &&
        versions.every((version) => fieldVisible(version, fieldKeyOf(field.field), threshold)) &&
        ![field.local, field.proposed].some((value) => hidesItem(fieldKeyOf(field.field), value, reader));
      const stored = [field.local, field.proposed].map((value) => {
        const text = isShown
          ? withHiddenUnnamed(textOf(withoutHiddenPassages(value, threshold)), reader)
          : HIDDEN_BY_FILTER;
        hidesSomething ||= text !== textOf(withoutHiddenPassages(value, "all"));
        return text;
      });
      const words = stored.map((text) => inWords(field.field, text, schema));
      // Two entries can have one name, and two choices one label. Then only what is stored tells them apart.
      const isLost = !hidesSomething && words[0] === words[1] && stored[0] !== stored[1];
      const [yours = "", theirs = ""] = (isLost ? stored : words).map((text) => withFileNames(text, files));
      return { change: field, label: fieldLabel(field.field, schema), yours, theirs };
    });
    return {
      label: labelOf(change),
      type,
      typeName: schema?.name ?? humanizeLabel(type),
      fields,
      hidesSomething,
      isNameTaken: change.changeKind === "new" && rowsOf(change).length > 0,
    };
  }

  // The list asks about every set at each key of a search.
  const judged = new WeakMap<ReviewableChangeSet, boolean>();
  function hidesPartOf(set: ReviewableChangeSet): boolean {
    if (threshold === "all") return false;
    const hides = judged.get(set) ?? set.objects.some((change) => show(change).hidesSomething);
    judged.set(set, hides);
    return hides;
  }

  const titleOf = (set: ReviewableChangeSet) => (hidesPartOf(set) ? HIDDEN_TITLE : inOneLine(set.intent));
  return { labelOf, show, hidesPartOf, titleOf };
}

/** For what a collaborator wrote as a heading: nothing in it may turn round the words beside it, or hide some. */
export function inOneLine(text: string): string {
  return sanitiseDisplayText(text.replace(/\s+/g, " ")) || "Untitled";
}

function proposedFieldsOf({ fields }: ObjectChange): FrontMatter {
  return Object.fromEntries(fields.map(({ field, proposed }) => [field, proposed]));
}

function withoutHiddenPassages(value: unknown, threshold: SpoilerThreshold): unknown {
  if (threshold === "all") return value;
  return stripAudienceMarkup(value, (text) => stripSpoilerBlocks(text, threshold));
}

/** Everything that would be written is shown, even where it has no plain words. */
function textOf(stored: unknown): string {
  const value = withDaysRestored(stored);
  return isText(value) ? value : (wordsOf(value) ?? JSON.stringify(value, null, 1));
}

function withFileNames(text: string, files: readonly ProposalBinary[]): string {
  return files.reduce(
    (named, { binaryId, filename }) =>
      named.replaceAll(proposalBinaryReference(binaryId), () => sanitiseDisplayText(filename)),
    text,
  );
}
