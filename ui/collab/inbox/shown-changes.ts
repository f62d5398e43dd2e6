/** A proposed entry in a reader's words, as far as the spoiler filter lets them see it. */
import { useMemo } from "react";

import { BODY_FIELD, type FieldChange, type ObjectChange } from "../../../common/collab/change-review.ts";
import { proposalBinaryReference } from "../../../common/collab/proposal-files.ts";
import type { ProposalBinary } from "../../../common/collab/proposals.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isFilledText, isText } from "../../../common/unknown-values.ts";
import { wordsOf } from "../../git/entry-comparison.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  FIELD_SPOILERS_KEY,
  fieldVisible,
  type SpoilerThreshold,
  spoilerVisible,
  stripAudienceMarkup,
  stripSpoilerBlocks,
} from "../../store/rules/spoilers.ts";
import { HIDDEN_BY_FILTER, HIDDEN_ENTRY } from "../../store/rules/visible-entries.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { useDoverodizStore } from "../../store/world-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";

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
}

export interface ChangeReader {
  labelOf(this: void, change: ObjectChange): string;
  show(this: void, change: ObjectChange, files?: readonly ProposalBinary[]): ShownChange;
}

/** Fields of every type whose key says little. */
const LABELS = new Map([
  [BODY_FIELD, "Text"],
  ["id", "File name"],
  ["entry_type", "Entry type"],
  ["object_uid", "Identity"],
  ["updated", "Last saved"],
  [FIELD_SPOILERS_KEY, "Hidden from players"],
]);

export function useChangeReader(): ChangeReader {
  const entries = useDoverodizStore((world) => world.entries);
  const schemas = useSchemasStore((store) => store.schemas);
  const threshold = useSpoilerThreshold();
  return useMemo(() => changeReader(entries, schemas, threshold), [entries, schemas, threshold]);
}

export function changeReader(
  entries: readonly LoadedEntry[],
  schemas: readonly Schema[],
  threshold: SpoilerThreshold,
): ChangeReader {
  // An entry without an identity of its own goes by its id.
  const copies = new Map(entries.map((row) => [row.rawFrontmatter["object_uid"] ?? row.entry.id, row]));
  /** What either side hides is hidden. With no filter nothing is, not even behind a level that cannot be read. */
  const versionsOf = (change: ObjectChange): FrontMatter[] =>
    threshold === "all" ? [] : [copies.get(change.objectUid)?.entry ?? {}, proposedFieldsOf(change)];
  const isHidden = (change: ObjectChange) =>
    versionsOf(change).some((version) => !spoilerVisible(version["spoiler_level"], threshold));
  const labelOf = (change: ObjectChange) => (isHidden(change) ? HIDDEN_ENTRY : change.label);

  function show(change: ObjectChange, files: readonly ProposalBinary[] = []): ShownChange {
    const versions = versionsOf(change);
    const proposed = proposedFieldsOf(change);
    const proposedType = [proposed["entry_type"], proposed["type"]].find(isFilledText);
    const type = copies.get(change.objectUid)?.type ?? proposedType ?? "entry";
    const schema = schemaOf(schemas, type);
    const isWholeHidden = isHidden(change);
    let hidesSomething = isWholeHidden;

    const fields = change.fields.map((field) => {
      const isShown =
        !isWholeHidden && versions.every((version) => fieldVisible(version, field.field, threshold));
      const [yours = "", theirs = ""] = [field.local, field.proposed].map((value) => {
        const shown = isShown ? textOf(withoutHiddenPassages(value, threshold)) : HIDDEN_BY_FILTER;
        hidesSomething ||= shown !== textOf(withoutHiddenPassages(value, "all"));
        return withFileNames(shown, files);
      });
      const ownName = schema?.fields.find(({ id }) => id === field.field)?.name;
      return {
        change: field,
        label: LABELS.get(field.field) ?? (ownName || humanizeLabel(field.field)),
        yours,
        theirs,
      };
    });
    return {
      label: labelOf(change),
      type,
      typeName: schema?.name ?? humanizeLabel(type),
      fields,
      hidesSomething,
    };
  }

  return { labelOf, show };
}

function proposedFieldsOf({ fields }: ObjectChange): FrontMatter {
  return Object.fromEntries(fields.map(({ field, proposed }) => [field, proposed]));
}

function withoutHiddenPassages(value: unknown, threshold: SpoilerThreshold): unknown {
  if (threshold === "all") return value;
  return stripAudienceMarkup(value, (text) => stripSpoilerBlocks(text, threshold));
}

/** Everything that would be written is shown, even where it has no plain words. */
function textOf(value: unknown): string {
  return isText(value) ? value : (wordsOf(value) ?? JSON.stringify(value, null, 1));
}

function withFileNames(text: string, files: readonly ProposalBinary[]): string {
  return files.reduce(
    (named, { binaryId, filename }) => named.replaceAll(proposalBinaryReference(binaryId), () => filename),
    text,
  );
}
