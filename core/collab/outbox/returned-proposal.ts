/** What never left, or was not taken, may lie on this computer alone. This gives it back to its author, to be written on. */
import { BODY_FIELD, fieldNameOf } from "../../../common/collab/change-review.ts";
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import { withDaysRestored } from "../../../common/collab/proposed-dates.ts";
import { isObjectState } from "../../../common/collab/proposals.ts";
import type { DraftEntry, DraftToWriteOn, ReturnedProposal } from "../../../common/collab/submission.ts";
import { isFilledText, isMapping, isText, ownValue } from "../../../common/unknown-values.ts";
import { declaredBinariesOf } from "../proposals/proposal-upload.ts";
import { renewStagedBinaries, stagingDirIn } from "../proposals/staged-files.ts";
import { openWorldUid } from "../session/world-uid.ts";
import type { OutboxSources } from "./outbox-sources.ts";
import { outboxPathIn, readOutboxFile } from "./outbox-store.ts";
import type { SentProposal } from "./sent-proposals.ts";
import type { StoredEnvelope } from "./stored-envelope.ts";

/** The row goes only once the draft is kept. */
export async function returnUnsentProposal(
  changesetUid: unknown,
  sources: Pick<OutboxSources, "dataFolder" | "nowMs" | "localAccountId">,
): Promise<ReturnedProposal> {
  const unavailable = (reason: string) => ({ outcome: "unavailable", reason }) as const;
  const load = await readOutboxFile(outboxPathIn(sources.dataFolder()));
  if ("detail" in load) return unavailable("the outbox could not be read");
  const item = load.items.find((each) => each.changesetUid === changesetUid);
  if (!item) return unavailable("it is no longer in the outbox");
  // Written again, one that may still arrive would reach the owner twice.
  if (item.state === "pending" || item.state === "delivered")
    return unavailable("it is on its way, or has arrived");
  if ((await openWorldUid()) !== item.worldUid) {
    return unavailable("it was written in another world, so open that one first");
  }
  if ((await sources.localAccountId()) !== item.accountId) {
    return unavailable("it was written under another account, so sign in with that one first");
  }
  const entries = item.changeSet.objects.map((object) => draftOf(object, item.changeSet));
  if (!entries.every((entry) => entry !== null)) return unavailable("its entries could not be read");
  // Without its row they would soon be tidied away: those of a proposal that grew too old at the next pass.
  const files = declaredBinariesOf(item.changeSet).map(({ binaryId }) => binaryId);
  await renewStagedBinaries(stagingDirIn(sources.dataFolder()), item, files, sources.nowMs());
  return { outcome: "ok", ...draftWith(entries, item.changeSet) };
}

function draftWith(entries: DraftEntry[], changeSet: StoredEnvelope): DraftToWriteOn {
  const { intent, aiAssisted } = changeSet as StoredEnvelope & { aiAssisted?: unknown };
  return { intent, aiAssisted: typeof aiAssisted === "boolean" ? aiAssisted : null, entries };
}

/** What of a sent proposal the owner has declined, and that with what they have not decided on. */
export function whatWasNotTaken({ changeSet, rulings }: Pick<SentProposal, "changeSet" | "rulings">) {
  const parts = changeSet.objects.flatMap((object) => {
    const asSent = draftOf(object, changeSet);
    if (!asSent) return [];
    const { objectUid } = object as { objectUid?: unknown };
    const ruling = rulings.find((one) => one.objectUid === objectUid);
    // Sent without a change and declined all the same: the owner's entry is another one, or they have none. Whatever its
    // author has written is somewhere in it, so all of it comes back.
    const isWhole =
      ruling?.wholeRejected && Object.keys(asSent.fields).length === 0 && asSent.body === undefined;
    const entry = (isWhole && draftOf(object, changeSet, { isNew: true })) || asSent;
    const isRuled = (field: string) =>
      ruling !== undefined &&
      (ruling.wholeRejected || [...ruling.acceptedFields, ...ruling.rejectedFields].includes(field));
    const changed = [
      ...Object.keys(entry.fields).map(fieldNameOf),
      ...(entry.body === undefined ? [] : [BODY_FIELD]),
    ];
    const left = changed.filter((field) => !ruling?.acceptedFields.includes(field));
    // The rest of a new entry that the owner took in part is a change of theirs.
    const draft = { ...entry, create: asSent.create && !ruling?.acceptedCreate };
    return { draft, declined: left.filter(isRuled), open: left.filter((field) => !isRuled(field)) };
  });
  const draftOfFields = (fieldsOf: (part: (typeof parts)[number]) => string[]): DraftToWriteOn | null => {
    const entries = parts.flatMap((part) => {
      const fields = fieldsOf(part);
      return fields.length > 0 ? withFieldsOnly(part.draft, fields) : [];
    });
    return entries.length > 0 ? draftWith(entries, changeSet) : null;
  };
  const declined = draftOfFields((part) => part.declined);
  // What could not be read here may not have been taken.
  const isOpen = parts.length < changeSet.objects.length || parts.some(({ open }) => open.length > 0);
  return {
    isOpen,
    isTaken: !isOpen && !declined,
    declined,
    all: draftOfFields((part) => [...part.declined, ...part.open]),
  };
}

function withFieldsOnly({ body, bodyBefore, ...entry }: DraftEntry, names: readonly string[]): DraftEntry {
  const fields = Object.fromEntries(
    Object.entries(entry.fields).filter(([key]) => names.includes(fieldNameOf(key))),
  );
  const text = names.includes(BODY_FIELD) && { body, ...(bodyBefore !== undefined && { bodyBefore }) };
  const needed = referencedBinaryIds([fields, text]);
  return {
    ...entry,
    fields,
    ...text,
    attachments: entry.attachments.filter(({ binaryId }) => needed.has(binaryId)),
  };
}

function draftOf(
  object: unknown,
  changeSet: StoredEnvelope,
  { isNew = isMapping(object) && object["base"] === null } = {},
): DraftEntry | null {
  if (!isMapping(object)) return null;
  const { entryType, entryId, base, proposed } = object;
  if (!isFilledText(entryType) || !isFilledText(entryId) || !isObjectState(proposed)) return null;
  // Nobody writes these.
  const { id, entry_type, object_uid, updated } = proposed.frontmatter;
  const given = { id, entry_type, object_uid, updated };
  const before = isObjectState(base) && !isNew ? base : { frontmatter: given, body: null };
  const keys = new Set([...Object.keys(before.frontmatter), ...Object.keys(proposed.frontmatter)]);
  const changed = [...keys].flatMap((key) => {
    const [old, now] = [before, proposed].map(({ frontmatter }) => ownValue<unknown>(frontmatter, key));
    return JSON.stringify(old) === JSON.stringify(now) ? [] : [[key, withDaysRestored(now) ?? null] as const];
  });
  const lists = changed.flatMap(([key]) => {
    const old = ownValue<unknown>(before.frontmatter, key);
    return Array.isArray(old) ? [[key, withDaysRestored(old) as unknown[]] as const] : [];
  });
  const objectUid = ownValue<unknown>(before.frontmatter, "object_uid");
  const needed = referencedBinaryIds(proposed);
  const attachments = declaredBinariesOf(changeSet)
    .filter(({ binaryId }) => needed.has(binaryId))
    .map(({ binaryId, kind, filename, byteSize }) => ({ binaryId, kind, filename, byteSize }));
  return {
    entryType,
    entryId,
    ...(isText(objectUid) && { objectUid }),
    fields: Object.fromEntries(changed),
    ...(lists.length > 0 && { listsBefore: Object.fromEntries(lists) }),
    ...(proposed.body !== before.body && {
      body: proposed.body,
      ...(before.body !== null && { bodyBefore: before.body }),
    }),
    attachments,
    create: isNew,
  };
}
