// What follows a decision that has landed: it is remembered, and the collaborator is told. Both steps absorb a repeat,
// so a decision that the death of the process cut short is finished by doing them again.

import {
  BODY_FIELD,
  type DispositionRecord,
  fieldNameOf,
  ruledFields,
} from "../../../common/collab/change-review.ts";
import type { ObjectState } from "../../../common/collab/proposals.ts";
import { type AcceptedCreate, readAcceptedCreate } from "../../../common/collab/verdict-report.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { canonicalContentHash, COLLABORATION_CANONICAL_DOMAIN } from "../../formats/canonical-hash.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import { keyForProvenance } from "../review/disposition-format.ts";
import { readDispositions, recordAcceptance } from "../review/disposition-store.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import {
  forEachLeftNote,
  type NotedWrite,
  type OwnerAcceptance,
  type OwnerRefusal,
} from "./decision-notes.ts";
import { reportCanonicalDecision } from "./decision-reporting.ts";

export interface Remembered {
  dispositionRecorded: boolean;
  dispositionNotice?: string;
}

/** Only for bytes that have landed. Nothing is rolled back when this fails, and nothing is thrown. */
export async function settleAcceptance(
  session: LiveSessionAuthority,
  root: string,
  { changesetUid, provenance, members }: OwnerAcceptance,
  { status, minted }: { status: string; minted: ReadonlyMap<string, AcceptedCreate> },
): Promise<Remembered> {
  const load = await loadManifest(root);
  if (load.state !== "valid") {
    return forgotten(
      "this world has no identity file yet, so the decision could not be remembered for next time",
    );
  }
  const worldUid = load.manifest.world_uid;
  let records: readonly DispositionRecord[] = [];
  const remembered = await recordAcceptance({
    worldRoot: root,
    worldUid,
    changesetUid,
    provenance,
    members,
  }).then(
    (recording): Remembered => {
      if (!recording.ok) return forgotten(recording.reason);
      records = recording.records;
      return { dispositionRecorded: true };
    },
    (error: unknown) => forgotten(`the decision could not be remembered (${messageOf(error)})`),
  );
  await reportCanonicalDecision(session, root, {
    worldUid,
    status,
    changesetUid,
    proposalAttestation: provenance.proposalAttestation,
    decidedAt: new Date().toISOString(),
    dispositionRecorded: remembered.dispositionRecorded,
    members: members.map(({ objectUid, appliedFields, originalOffer, reviewedByteHash }, index) => ({
      objectUid,
      ...soFar(records[index], appliedFields, reviewedByteHash === undefined ? originalOffer : []),
      wholeRejected: false,
      reviewedByteHash,
      isCreate: reviewedByteHash === undefined,
      acceptedCreate: minted.get(objectUid),
    })),
  });
  return remembered;
}

/**
 * The collaborator is shown an entry's last report only, so it also names what was decided in the ones before. What the
 * owner left unticked is still open, except in a new entry: to that one nothing can be added by creating it again.
 */
function soFar(record: DispositionRecord | undefined, applied: readonly string[], closed: readonly string[]) {
  return {
    appliedFields: [...new Set([...(record?.acceptedFields ?? []), ...applied])],
    offeredFields: [...new Set([...(record ? ruledFields(record) : []), ...applied, ...closed])],
  };
}

function forgotten(dispositionNotice: string): Remembered {
  return { dispositionRecorded: false, dispositionNotice };
}

/** `records` are the members' stored records, this refusal included. */
export async function reportRefusal(
  session: LiveSessionAuthority,
  root: string,
  worldUid: string,
  { changesetUid, provenance, members }: OwnerRefusal,
  records: readonly DispositionRecord[],
): Promise<void> {
  await reportCanonicalDecision(session, root, {
    worldUid,
    status: "saved",
    changesetUid,
    proposalAttestation: provenance.proposalAttestation,
    decidedAt: new Date().toISOString(),
    dispositionRecorded: true,
    members: members.map((member, index) => {
      const { objectUid, offeredFields, takenFields = [], wholeEntry, reviewedByteHash } = member;
      const record = records[index]!;
      // Keeping one's own version of the rest does not take back what was accepted before.
      const appliedFields = [...new Set([...record.acceptedFields, ...takenFields])];
      const ruling =
        appliedFields.length > 0
          ? {
              appliedFields,
              offeredFields: [...new Set([...appliedFields, ...ruledFields(record)])],
              wholeRejected: false,
            }
          : { appliedFields, offeredFields, wholeRejected: wholeEntry };
      return { objectUid, reviewedByteHash, ...ruling };
    }),
  });
}

// ---- After a crash -----------------------------------------------------------------------------------------

/** Only once the world's own recovery has run: until then the disk does not show whether a save landed. */
export function finishInterruptedDecisions(
  session: LiveSessionAuthority,
  root: string,
  worldUid: string,
): Promise<void> {
  return forEachLeftNote(root, worldUid, async (decision) => {
    if (decision.kind === "acceptance") {
      const minted = await mintedIfLanded(root, decision.members);
      if (minted) await settleAcceptance(session, root, decision, { status: "saved", minted });
    } else {
      const records = await recordsIfRefused(root, worldUid, decision);
      if (records) await reportRefusal(session, root, worldUid, decision, records);
    }
  });
}

/** The same for what is about to be written and for the file that it became, whatever else the entry holds by then. */
export function fingerprintOfFields({ frontmatter, body }: ObjectState, fields: readonly string[]): string {
  const taken = Object.entries(frontmatter).filter(([key]) => fields.includes(fieldNameOf(key)));
  const prose = fields.includes(BODY_FIELD) ? body.trim() : "";
  return canonicalContentHash(Object.fromEntries(taken), prose, COLLABORATION_CANONICAL_DOMAIN);
}

/** Null unless every entry has left its reviewed bytes and holds the accepted values. */
async function mintedIfLanded(
  root: string,
  writes: readonly NotedWrite[],
): Promise<Map<string, AcceptedCreate> | null> {
  const minted = new Map<string, AcceptedCreate>();
  for (const {
    objectUid,
    entryType,
    entryId,
    relativePath,
    reviewedByteHash,
    appliedFields,
    fingerprint,
  } of writes) {
    const text = await readEntryFile(root, relativePath);
    if (text === null || entryByteHash(text) === reviewedByteHash) return null;
    const { data, content } = parseMarkdownUncached(text);
    if (fingerprintOfFields({ frontmatter: data, body: content }, appliedFields) !== fingerprint) return null;
    const created = readAcceptedCreate({ canonicalObjectUid: data[OBJECT_UID_FIELD], entryType, entryId });
    if (reviewedByteHash === undefined && created) minted.set(objectUid, created);
  }
  return minted;
}

async function recordsIfRefused(
  root: string,
  worldUid: string,
  { changesetUid, provenance, members }: OwnerRefusal,
): Promise<DispositionRecord[] | null> {
  const file = await readDispositions(root, worldUid);
  const records = members.flatMap(({ objectUid, rejectedFields }) => {
    const record = file?.objects[keyForProvenance(changesetUid, objectUid, provenance)];
    return record && rejectedFields.every((field) => ruledFields(record).has(field)) ? [record] : [];
  });
  return records.length === members.length ? records : null;
}
