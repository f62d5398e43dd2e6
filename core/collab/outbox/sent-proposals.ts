/**
 * The whole text of every proposal that has arrived, a file each beside the outbox: what the owner declines, its author may
 * have nowhere else, and what they accept does not reach the author's copy. It goes once this copy has that too, with all else
 * that was proposed for the same entries, or when its world is deleted.
 */
import { mkdir, readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";

import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { isFilledText, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readStateFile, writeFileAtomically } from "../../base/state-files.ts";
import { type AccountFilter, isOfWorld, type Removal } from "../../world/removal/collaboration-records.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { objectVerdictOf } from "../verdicts/pending-verdicts.ts";
import { isStoredEnvelope, type StoredEnvelope } from "./stored-envelope.ts";

export interface SentProposal extends SessionScope {
  changeSet: StoredEnvelope;
  /** What the owner had decided when the service was last asked, entry by entry. */
  rulings: ObjectVerdict[];
  /** Nothing is left to decide, and its author was shown what was declined. */
  isSettled?: true;
}

export const sentProposalsIn = (dataFolder: string) => join(dataFolder, "halvek-collab-sent-proposals");
const pathOf = (folder: string, changesetUid: string) =>
  join(folder, `${encodeURIComponent(changesetUid)}.json`);

export async function keepSentProposal(folder: string, sent: SentProposal): Promise<void> {
  await mkdir(folder, { recursive: true });
  const { worldUid, accountId, changeSet, rulings, isSettled } = sent;
  const kept = { worldUid, accountId, changeSet, rulings, ...(isSettled && { isSettled }) };
  await writeFileAtomically(pathOf(folder, changeSet.changesetUid), JSON.stringify(kept));
}

/** Null also for a file that cannot be understood; it stays. */
export async function readSentProposal(folder: string, changesetUid: string): Promise<SentProposal | null> {
  const reading = await readStateFile(pathOf(folder, changesetUid), (text) =>
    sentProposalOf(JSON.parse(text)),
  );
  return reading.state === "read" ? reading.value : null;
}

export function removeSentProposal(folder: string, changesetUid: string): Promise<void> {
  return rm(pathOf(folder, changesetUid), { force: true });
}

export async function sentProposalUids(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch((error: unknown) => {
    if (isNotFound(error)) return [];
    throw error;
  });
  return names
    .filter((name) => name.endsWith(".json"))
    .map((name) => decodeURIComponent(basename(name, ".json")));
}

export async function removeSentProposalsForWorld(
  folder: string,
  worldUid: string,
  accounts: AccountFilter,
): Promise<Removal> {
  try {
    for (const uid of await sentProposalUids(folder)) {
      const sent = await readSentProposal(folder, uid);
      if (sent && isOfWorld(sent, worldUid, accounts)) await removeSentProposal(folder, uid);
    }
    return { ok: true };
  } catch (error) {
    return { ok: false, detail: messageOf(error) };
  }
}

function sentProposalOf(value: unknown): SentProposal | null {
  if (!isMapping(value)) return null;
  const { worldUid, accountId, changeSet, rulings, isSettled } = value;
  if (!isFilledText(worldUid) || !isFilledText(accountId) || !isStoredEnvelope(changeSet)) return null;
  const verdicts = Array.isArray(rulings) ? rulings.map(objectVerdictOf) : [];
  return {
    worldUid,
    accountId,
    changeSet,
    rulings: verdicts.filter((verdict) => verdict !== null),
    ...(isSettled === true && { isSettled }),
  };
}
