// What both roads of an acceptance do under the locks before anything lands: judge the plan against the world as it
// stands, plan its files, and write down what is about to happen. Afterwards, read off what its new entries became.

import {
  type AcceptancePlanMember,
  fieldNameOf,
  type LandedEntry,
  type LandedProposalFile,
} from "../../../common/collab/change-review.ts";
import { withDaysRestored } from "../../../common/collab/proposed-dates.ts";
import type { ObjectState, ProposalBinary } from "../../../common/collab/proposals.ts";
import { type AcceptedCreate, readAcceptedCreate } from "../../../common/collab/verdict-report.ts";
import { inOrderOfType } from "../../../common/new-entry-fields.ts";
import type { PersistedIdentity } from "../../../common/persistence.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";
import { listSchemasFromDisk } from "../../formats/entry-types/schema-store.ts";
import type { CrossFamilyIntent, LandedMember, MemberOf } from "../../saving/cross-family-types.ts";
import {
  type AuthorizedAcceptance,
  nothingWritten,
  type Refusal,
  type VerifiedAcceptance,
} from "./acceptance-types.ts";
import type { DecisionNote, OwnerAcceptance } from "./decision-notes.ts";
import { fingerprintOfFields } from "./decision-settling.ts";
import {
  planProposalBinaries,
  type ProposalFilePlan,
  proposalReferencesIn,
  type ReviewCopy,
  rewriteProposalReferences,
} from "./proposed-files.ts";
import { checkProposalWrites, isCreate } from "./write-checks.ts";

const ACCEPTANCE_SUBSYSTEM = "change-inbox:coupled-accept";

export type ProposalBinarySource = (changesetUid: string, file: ProposalBinary) => Promise<ReviewCopy>;

export interface AcceptanceInHand extends AuthorizedAcceptance {
  /** Null without a collaboration service. */
  binaries: ProposalBinarySource | null;
  note: DecisionNote;
}

export interface AcceptedWrites {
  ok: true;
  /** The plan's entries in their order, then its files. */
  intent: CrossFamilyIntent;
  entries: MemberOf<"entry">[];
  files: LandedProposalFile[];
}

/** With what was decided elsewhere: from now on this copy's own record speaks for the entry. */
export function ownerAcceptanceOf(verified: VerifiedAcceptance): OwnerAcceptance {
  const { changesetUid, plan, served, decidedElsewhere } = verified;
  const { author, intent, proposedAt, proposalAttestation, offeredFieldsOf } = served;
  return {
    changesetUid,
    provenance: { author, intent, proposedAt, proposalAttestation },
    members: plan.members.map((member) => {
      const { objectUid, appliedFields, expectedByteHash } = member;
      const { taken = [], refused = [] } = decidedElsewhere.get(objectUid) ?? {};
      const offered = offeredFieldsOf.get(objectUid) ?? appliedFields;
      return {
        objectUid,
        appliedFields: [...taken, ...appliedFields],
        originalOffer: [...new Set([...taken, ...refused, ...offered])],
        ...(refused.length > 0 && { refusedElsewhere: refused }),
        ...(!isCreate(member) && { reviewedByteHash: expectedByteHash }),
      };
    }),
  };
}

export async function prepareAcceptedWritesLocked(
  acceptance: AcceptanceInHand,
  typeToFolder: FolderMap,
): Promise<AcceptedWrites | Refusal> {
  const { worldRoot, intent, verified, note } = acceptance;
  const { members } = verified.plan;
  const check = await checkProposalWrites(worldRoot, members, typeToFolder);
  if (!check.ok) return check;
  const files = await planFiles(acceptance);
  if (!files.ok) return files;

  const schemas = members.some(isCreate) ? await listSchemasFromDisk(worldRoot) : [];
  // As after any other save: the library shows first what was written last.
  const updated = new Date().toISOString();
  // All authored: the owner's decision causes every one of them, whatever followed from what in the proposal.
  const entries = members.map((member): MemberOf<"entry"> => {
    const { frontmatter, body } = rewriteProposalReferences(withTakenDays(member), files.landed);
    const fieldsOfType = schemas.find(({ id }) => id === member.entryType)?.fields ?? [];
    return {
      family: "entry",
      type: member.entryType,
      id: member.entryId,
      frontmatter: {
        ...(isCreate(member) ? inOrderOfType(frontmatter, fieldsOfType) : frontmatter),
        updated,
      },
      body,
      expected: member.expectedByteHash,
      derivation: "authored",
    };
  });
  const decision = ownerAcceptanceOf(verified);
  await note.write({
    kind: "acceptance",
    ...decision,
    members: decision.members.map((member, index) => {
      const entry = entries[index]!;
      return {
        ...member,
        entryType: entry.type,
        entryId: entry.id,
        relativePath: buildRelativePath(entry.type, entry.id, typeToFolder),
        fingerprint: fingerprintOfFields(entry, member.appliedFields),
      };
    }),
  });
  const all = [...entries, ...files.members];
  return {
    ok: true,
    intent: { intent, subsystem: ACCEPTANCE_SUBSYSTEM, members: all },
    entries,
    files: files.landed,
  };
}

/** Only in what is taken: the owner's other fields stay as they wrote them. */
function withTakenDays({ frontmatter, body, appliedFields }: AcceptancePlanMember): ObjectState {
  const fields = Object.entries(frontmatter).map(([key, value]) => [
    key,
    appliedFields.includes(fieldNameOf(key)) ? withDaysRestored(value) : value,
  ]);
  return { frontmatter: Object.fromEntries(fields) as ObjectState["frontmatter"], body };
}

/** A file to which only a field refers that the owner did not take is neither fetched nor brought in. */
function filesOf({ plan, served }: VerifiedAcceptance) {
  const referenced = proposalReferencesIn(plan.members);
  return { referenced, needed: served.binaries.filter(({ binaryId }) => referenced.has(binaryId)) };
}

/** Fetched before any lock is taken, since every save of the world would wait for the service too. */
export async function withFilesAtHand(
  verified: VerifiedAcceptance,
  source: ProposalBinarySource,
): Promise<ProposalBinarySource> {
  const copies = new Map<string, ReviewCopy>();
  for (const file of filesOf(verified).needed)
    copies.set(file.binaryId, await source(verified.changesetUid, file));
  return async (_changesetUid, { binaryId }) => copies.get(binaryId)!;
}

async function planFiles({
  worldRoot,
  verified,
  binaries,
}: AcceptanceInHand): Promise<ProposalFilePlan | Refusal> {
  const { changesetUid, plan } = verified;
  const { referenced, needed } = filesOf(verified);
  if (needed.length < referenced.size) {
    return nothingWritten("binary-undeclared", "a change refers to a file the proposal did not declare");
  }
  if (needed.length === 0) return { ok: true, members: [], landed: [] };
  if (!binaries) {
    return nothingWritten(
      "binary-unavailable",
      "this build cannot fetch the files this change carries, so it was not accepted",
    );
  }
  return planProposalBinaries(worldRoot, needed, (file) => binaries(changesetUid, file), plan.members.length);
}

// ---- After the landing -------------------------------------------------------------------------------------

type EntryResult = Pick<LandedMember, "relativePath" | "token" | "created"> & {
  identity?: PersistedIdentity;
};

/** `results` begin with the plan's entries. An identity comes from the landing's own account, never from a file name. */
export function landedEntries(
  members: readonly AcceptancePlanMember[],
  results: readonly EntryResult[],
): { results: LandedEntry[]; minted: Map<string, AcceptedCreate> } {
  const minted = new Map<string, AcceptedCreate>();
  const entries = members.map(({ objectUid, entryType, entryId }, index) => {
    const { relativePath, token, created, identity } = results[index]!;
    const canonicalObjectUid = created && identity?.state === "present" ? identity.value : undefined;
    const became = readAcceptedCreate({ canonicalObjectUid, entryType, entryId });
    if (became) minted.set(objectUid, became);
    return { type: entryType, id: entryId, relativePath, byteHash: token };
  });
  return { results: entries, minted };
}
