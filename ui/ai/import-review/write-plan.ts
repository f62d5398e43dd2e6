/** Decides what a review writes: only what is ticked. */
import { slugify } from "../../../common/new-ids.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { freeStubId } from "../../store/entry-index.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import type { Matchable } from "./entity-matcher.ts";
import type { ReviewField } from "./field-mapping.ts";
import {
  existingKey,
  importableField,
  type MappingContext,
  missingItems,
  readValue,
  storedItems,
  withNamesOf,
} from "./field-values.ts";
import { type ReviewProposal, updatedEntry } from "./review-proposals.ts";

export interface CreateWrite {
  kind: "create";
  key: string;
  type: string;
  base: FrontMatter & { id: string; name: string };
  body: string;
}

export interface UpdateWrite {
  kind: "update";
  key: string;
  type: string;
  entryId: string;
  patch: FrontMatter;
}

export interface SkippedWrite {
  kind: "skip";
  key: string;
  /** `failed`: it cannot be written as it stands. */
  status: "ignored" | "unchanged" | "failed";
  message?: string;
}

export interface WritePlan {
  writes: (CreateWrite | UpdateWrite | SkippedWrite)[];
}

/** A number may follow, and the file system takes only so much. */
const LONGEST_ID = 80;

/** `takenIds` are those of all entries: creating under one of them would replace that entry. */
export function buildWritePlan(
  proposals: readonly ReviewProposal[],
  world: MappingContext,
  takenIds: Iterable<string>,
): WritePlan {
  const newEntries = nameNewEntries(proposals, takenIds);
  // Links between the suggestions name them as the text does, and must lead to what the person made of each.
  const asFound = proposals.flatMap((proposal) => {
    const { key, decision, matchEntryId, typeId: type, originalName: name, aliases } = proposal;
    const id = decision === "update" ? matchEntryId : newEntries.get(key)?.id;
    return id ? [{ id, type, name, aliases }] : [];
  });
  const context = withNamesOf([...asFound, ...newEntries.values()], world);
  // Two proposals may add to the same list of one entry.
  const patched = new Map<string, FrontMatter>();

  const writes = proposals.map((proposal): WritePlan["writes"][number] => {
    const { key, decision, typeId: type, matchEntryId } = proposal;
    const refuse = (message: string): SkippedWrite => ({ kind: "skip", key, status: "failed", message });
    if (decision === "ignore") return { kind: "skip", key, status: "ignored" };
    const ticked = proposal.fields.filter(({ accepted }) => accepted);
    const unfit = ticked.find((field) => storedFormOf(proposal, field, context) === undefined);
    if (unfit) return refuse(`“${unfit.fieldName}” cannot take this value. Correct it or untick it.`);
    const valuesOver = (held: FrontMatter): FrontMatter =>
      Object.fromEntries(
        ticked.map((field) => {
          const value = storedFormOf(proposal, field, context);
          const stored = ownValue(held, field.fieldId);
          const isList = field.mergeMode === "append-list";
          return [field.fieldId, isList ? [...storedItems(stored), ...missingItems(value, stored)] : value];
        }),
      );

    if (decision === "create") {
      const entry = newEntries.get(key);
      if (!entry) return refuse("Give it a name first.");
      const { id, name, aliases } = entry;
      const own = { id, name, ...(aliases.length > 0 && { aliases }) };
      return { kind: "create", key, type, base: { ...own, ...valuesOver(own), id, name }, body: "" };
    }
    if (ticked.length === 0) return { kind: "skip", key, status: "unchanged" };
    if (matchEntryId === null) return refuse("Choose the entry to add to first.");
    const target = existingKey(type, matchEntryId);
    const held = patched.get(target) ?? updatedEntry(proposal, context)?.values ?? {};
    const patch = valuesOver(held);
    patched.set(target, { ...held, ...patch });
    return { kind: "update", key, type, entryId: matchEntryId, patch };
  });
  return { writes };
}

/** Undefined when the field cannot take its proposed value. */
export function storedFormOf(
  { typeId }: ReviewProposal,
  field: ReviewField,
  context: MappingContext,
): unknown {
  const definition = importableField(schemaOf(context.schemas, typeId), field.fieldId);
  return definition && readValue(definition, field.proposedValue, context);
}

function nameNewEntries(
  proposals: readonly ReviewProposal[],
  takenIds: Iterable<string>,
): Map<string, Matchable> {
  // Two ids that differ in case only are one file on most computers.
  const taken = new Set([...takenIds].map((id) => id.toLowerCase()));
  const entries = new Map<string, Matchable>();
  for (const { key, decision, typeId, aliases, name: typed } of proposals) {
    const name = typed.trim();
    if (decision !== "create" || name === "") continue;
    const id = freeStubId(slugify(name).slice(0, LONGEST_ID).replace(/-$/, ""), (one) => taken.has(one));
    taken.add(id);
    entries.set(key, { id, type: typeId, name, aliases: aliases.filter((alias) => alias !== name) });
  }
  return entries;
}
