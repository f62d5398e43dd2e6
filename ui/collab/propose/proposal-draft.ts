/** A proposal while it is being written. Nothing of it touches the world on this computer. */
import { dequal } from "dequal";

import { BODY_FIELD, fieldNameOf } from "../../../common/collab/change-review.ts";
import { proposalBinaryReference } from "../../../common/collab/proposal-files.ts";
import type { ObjectState } from "../../../common/collab/proposals.ts";
import type {
  AttachedFile,
  DraftEntry,
  EarlierEdit,
  EarlierProposals,
  ProposalSubmissionRequest,
} from "../../../common/collab/submission.ts";
import { slugify } from "../../../common/new-ids.ts";
import { isText, ownValue, textOrEmpty } from "../../../common/unknown-values.ts";
import { findEntryById, freeEntryId } from "../../store/entry-index.ts";
import { entryKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { withEarlierEdits } from "./earlier-edits.ts";
import { joinTexts } from "./joined-texts.ts";

export type { DraftEntry };

export interface ProposalDraft {
  intent: string;
  /** Null until it is answered. */
  aiAssisted: boolean | null;
  entries: DraftEntry[];
  /** When a send began that has not answered. Found at a start, it means that Tavro was closed during it. */
  sendingSince?: string;
  /** The folder that already has a copy of it, because the world seemed to have moved there. */
  copiedTo?: string;
}

export const EMPTY_DRAFT: ProposalDraft = { intent: "", aiAssisted: null, entries: [] };

export const isBegun = ({ intent, entries }: ProposalDraft) => intent.trim() !== "" || entries.length > 0;

export const draftKeyOf = ({ entryType, entryId }: DraftEntry) => entryKey(entryType, entryId);

/** Since it was written, the entry may have got another file name, and another entry the old one. */
export function rowOnDisk(
  { entryType, entryId, objectUid }: DraftEntry,
  world: readonly LoadedEntry[],
): LoadedEntry | undefined {
  const named = findEntryById(world, entryId, entryType);
  if (objectUid === undefined || named?.rawFrontmatter["object_uid"] === objectUid) return named;
  return world.find((row) => row.rawFrontmatter["object_uid"] === objectUid);
}

/** An entry that was proposed as new has another identity in the owner's world, and so in a copy that they gave since. */
export function withOwnersIdentities(
  draft: ProposalDraft,
  ownersUids: EarlierProposals["ownersUids"],
  world: readonly LoadedEntry[],
): ProposalDraft {
  const entries = draft.entries.map((entry) => {
    const { objectUid } = entry;
    if (objectUid === undefined || rowOnDisk(entry, world)) return entry;
    const uid = ownersUids[objectUid]?.find((one) => rowOnDisk({ ...entry, objectUid: one }, world));
    return uid === undefined ? entry : { ...entry, objectUid: uid, create: false };
  });
  return entries.every((entry, place) => entry === draft.entries[place]) ? draft : { ...draft, entries };
}

function withIdentity(entry: DraftEntry, onDisk: LoadedEntry | undefined): DraftEntry {
  const uid = onDisk?.rawFrontmatter["object_uid"];
  return isText(uid) ? { ...entry, objectUid: uid } : entry;
}

export function proposedStateOf(entry: DraftEntry, onDisk: LoadedEntry | undefined): ObjectState {
  const changed = Object.entries(entry.fields).map(([key, value]) => {
    const [before, now] = [
      ownValue(entry.listsBefore ?? {}, key),
      ownValue(onDisk?.rawFrontmatter ?? {}, key),
    ];
    const areLists = Array.isArray(value) && Array.isArray(before) && Array.isArray(now);
    return [key, areLists ? proposedList(value, before, now) : value] as const;
  });
  const fields = Object.entries({ ...onDisk?.rawFrontmatter, ...Object.fromEntries(changed) });
  const isTakenAway = (key: string) => Object.hasOwn(entry.fields, key) && entry.fields[key] === null;
  return {
    frontmatter: Object.fromEntries(fields.filter(([key]) => !isTakenAway(key))),
    body: proposedTextOf(entry, onDisk),
  };
}

/** What has reached the disk since the text was written stays in it. */
function proposedTextOf({ body, bodyBefore }: DraftEntry, onDisk: LoadedEntry | undefined): string {
  if (body === undefined) return onDisk?.body ?? "";
  return onDisk && bodyBefore !== undefined ? joinTexts(bodyBefore, onDisk.body, body) : body;
}

/** What has come to the list on the disk since, or left it, does so here too. */
function proposedList(
  written: readonly unknown[],
  before: readonly unknown[],
  now: readonly unknown[],
): unknown[] {
  const isIn = (list: readonly unknown[], item: unknown) => list.some((other) => dequal(other, item));
  return [
    ...written.filter((item) => isIn(now, item) || !isIn(before, item)),
    ...now.filter((item) => !isIn(before, item) && !isIn(written, item)),
  ];
}

/** What the draft changes in the entries that the world has, by their identities. */
export function changedFieldsOf(
  draft: ProposalDraft,
  world: readonly LoadedEntry[],
): Record<string, string[]> {
  const changes = draft.entries.flatMap((entry) => {
    const row = rowOnDisk(entry, world);
    if (!row || entry.create) return [];
    const { frontmatter, body } = proposedStateOf(entry, row);
    const fields = Object.keys(entry.fields).filter(
      (key) => !dequal(ownValue(frontmatter, key), ownValue(row.rawFrontmatter, key)),
    );
    const names = [...fields.map(fieldNameOf), ...(body === row.body ? [] : [BODY_FIELD])];
    const { object_uid: uid } = row.rawFrontmatter;
    return [[isText(uid) ? uid : entry.entryId, names] as const];
  });
  return Object.fromEntries(changes);
}

export function withField(
  entry: DraftEntry,
  onDisk: LoadedEntry | undefined,
  key: string,
  value: unknown,
): DraftEntry {
  const before = ownValue(onDisk?.rawFrontmatter ?? {}, key);
  return {
    ...withIdentity(entry, onDisk),
    fields: { ...entry.fields, [key]: value ?? null },
    ...(Array.isArray(before) && { listsBefore: { ...entry.listsBefore, [key]: before } }),
  };
}

export function withText(entry: DraftEntry, onDisk: LoadedEntry | undefined, body: string): DraftEntry {
  return { ...withIdentity(entry, onDisk), body, ...(onDisk && { bodyBefore: onDisk.body }) };
}

export function changesNothing(entry: DraftEntry, onDisk: LoadedEntry): boolean {
  const { frontmatter, body } = proposedStateOf(entry, onDisk);
  return body === onDisk.body && JSON.stringify(frontmatter) === JSON.stringify(onDisk.rawFrontmatter);
}

export function draftTextNotice(
  entry: DraftEntry,
  found: LoadedEntry,
  { isAsOnDisk }: { isAsOnDisk: boolean },
): string {
  if (changesNothing(entry, found)) {
    const same = isAsOnDisk ? "what is on your disk" : "your copy with what you proposed before";
    return `This is still word for word ${same}, so it proposes no change to the text. Tavro will send it anyway if you leave it here.`;
  }
  return isAsOnDisk
    ? "Changed from the copy on your disk. The owner sees both, side by side."
    : "Changed from your copy with what you proposed before. The owner sees it beside theirs.";
}

/** A picture or a file of the world on this computer. The owner's world need not have it, and is sent only what is attached. */
export function mentionsOwnFiles({ frontmatter, body }: ObjectState): boolean {
  return /(?:^|[\s"'(<])(?:images|attachments)\/\S/.test(`${body}\n${JSON.stringify(frontmatter)}`);
}

export function withEntryChanged(
  draft: ProposalDraft,
  key: string,
  change: (entry: DraftEntry) => DraftEntry,
): ProposalDraft {
  return {
    ...draft,
    entries: draft.entries.map((entry) => (draftKeyOf(entry) === key ? change(entry) : entry)),
  };
}

/** A file reaches the proposal through its link in the text, and in no other way. */
export function withFileAttached(
  entry: DraftEntry,
  onDisk: LoadedEntry | undefined,
  file: AttachedFile,
): DraftEntry {
  const text = proposedTextOf(entry, onDisk);
  // Taken away again, it leaves the text as it was, with all that stands after the last word.
  const end = text.trimEnd().length;
  // A bracket without its partner would end the link before its address.
  const name = file.filename.replaceAll(/[[\]]/g, "");
  const link = `${file.kind === "image" ? "!" : ""}[${name}](${proposalBinaryReference(file.binaryId)})`;
  return {
    ...withText(entry, onDisk, `${text.slice(0, end)}\n\n${link}${text.slice(end)}`),
    attachments: [...entry.attachments, file],
  };
}

/** Those whose link still stands in the text. */
export function filesToSend({ attachments, body = "" }: DraftEntry): AttachedFile[] {
  return attachments.filter(({ binaryId }) => body.includes(proposalBinaryReference(binaryId)));
}

export function withoutFile(entry: DraftEntry, { binaryId }: AttachedFile): DraftEntry {
  const reference = proposalBinaryReference(binaryId);
  const link = String.raw`(?:\n\n)?!?\[(?:[^[\]\\]|\\.)*\]\(${reference}[^)]*\)`;
  const body = (entry.body ?? "").replaceAll(new RegExp(`${link}|${reference}`, "g"), "");
  return { ...entry, body, attachments: entry.attachments.filter((file) => file.binaryId !== binaryId) };
}

export function proposalProblem({ intent, entries, aiAssisted }: ProposalDraft): string | null {
  if (intent.trim() === "") {
    return "Say what this change is for. The owner sees this sentence beside your work and decides from it.";
  }
  if (entries.length === 0)
    return "Add at least one entry. A proposal is the entries you changed, and their text.";
  if (aiAssisted === null)
    return "Say whether AI helped write this change. The owner sees your answer beside it.";
  return null;
}

/** A new entry is called after the name that it has by now: under an earlier one the owner may have taken another. */
export function withNewFilesNamed(draft: ProposalDraft, world: readonly LoadedEntry[]): ProposalDraft {
  const entries = [...draft.entries];
  for (const [place, entry] of draft.entries.entries()) {
    // A name in another script leaves no letters for a file name.
    const stem = slugify(textOrEmpty(entry.fields["name"]));
    if (!entry.create || stem === "" || rowOnDisk(entry, world)) continue;
    const others = entries.filter((other) => other !== entry).map(({ entryId }) => entryId);
    entries[place] = { ...entry, entryId: freeEntryId(world, stem, others) };
  }
  return { ...draft, entries };
}

export function requestOf(
  draft: ProposalDraft,
  world: readonly LoadedEntry[],
  earlier: readonly EarlierEdit[] = [],
): ProposalSubmissionRequest {
  const { intent, aiAssisted } = draft;
  const entries = draft.entries.map((entry) => {
    const onDisk = rowOnDisk(entry, world);
    const place = { entryType: onDisk?.type ?? entry.entryType, entryId: onDisk?.entry.id ?? entry.entryId };
    if (!onDisk || entry.create) {
      return { ...place, ...proposedStateOf(entry, onDisk), ...(entry.create && { create: true }) };
    }
    const { owners, authors } = withEarlierEdits(onDisk, earlier);
    const { rawFrontmatter: frontmatter, body } = owners;
    return {
      ...place,
      ...proposedStateOf(settledOver(authors, entry), owners),
      ...(owners !== onDisk && { base: { frontmatter, body } }),
    };
  });
  return { intent, entries, ...(aiAssisted !== null && { aiAssisted }) };
}

/** Each change as it has become over that row, without what else the row holds. */
function settledOver(row: LoadedEntry, entry: DraftEntry): DraftEntry {
  const { frontmatter, body } = proposedStateOf(entry, row);
  const { listsBefore: _lists, bodyBefore: _text, ...draft } = entry;
  const fields = Object.keys(entry.fields).map((key) => [key, ownValue(frontmatter, key) ?? null] as const);
  return { ...draft, fields: Object.fromEntries(fields), ...(entry.body !== undefined && { body }) };
}
