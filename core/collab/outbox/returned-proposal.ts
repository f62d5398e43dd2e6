/** What was refused or given up lies in the outbox alone. This gives it back to its author, to be written on. */
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import { withDaysRestored } from "../../../common/collab/proposed-dates.ts";
import type { ObjectState } from "../../../common/collab/proposals.ts";
import type { DraftEntry, ReturnedProposal } from "../../../common/collab/submission.ts";
import { isFilledText, isMapping, isText, ownValue } from "../../../common/unknown-values.ts";
import { declaredBinariesOf } from "../proposals/proposal-upload.ts";
import { renewStagedBinaries, stagingDirIn } from "../proposals/staged-files.ts";
import { openWorldUid } from "../session/world-uid.ts";
import type { OutboxSources } from "./outbox-sources.ts";
import { outboxPathIn, readOutboxFile, type StoredEnvelope } from "./outbox-store.ts";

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
  const { intent, objects } = item.changeSet;
  const entries = objects.map((object) => draftOf(object, item.changeSet));
  if (!entries.every((entry) => entry !== null)) return unavailable("its entries could not be read");
  // Without its row they would soon be tidied away: those of a proposal that grew too old at the next pass.
  const files = declaredBinariesOf(item.changeSet).map(({ binaryId }) => binaryId);
  await renewStagedBinaries(stagingDirIn(sources.dataFolder()), item, files, sources.nowMs());
  const { aiAssisted } = item.changeSet as { aiAssisted?: unknown };
  return { outcome: "ok", intent, aiAssisted: typeof aiAssisted === "boolean" ? aiAssisted : null, entries };
}

function draftOf(object: unknown, changeSet: StoredEnvelope): DraftEntry | null {
  if (!isMapping(object)) return null;
  const { entryType, entryId, base, proposed } = object;
  if (!isFilledText(entryType) || !isFilledText(entryId) || !isState(proposed)) return null;
  const before = isState(base) ? base : { frontmatter: { id: entryId, entry_type: entryType }, body: null };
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
    create: base === null,
  };
}

function isState(value: unknown): value is ObjectState {
  return isMapping(value) && isMapping(value["frontmatter"]) && isText(value["body"]);
}
