/*
 * The only way by which a collaborator's words reach the owner's entries. The request names a decision; what is written
 * is the plan that was authorised. What the next listing finds if the process dies after each step:
 *
 *   1. The service confirms the owner, and the authorization is spent.   The change, still on offer.
 *   2. Under the locks the plan is judged and a note is written.         The same; the note is dropped.
 *      The owner's version is copied into the Bin if words of it go.
 *   3. The entries and files land, whole or not at all.                  If they did, the note leads on to 4 and 5.
 *   4. The decision is remembered.                                       The note leads on to 5.
 *   5. The report is queued, then sent.                                  The queue holds it for the drain.
 */
import type {
  AcceptancePlanMember,
  CoupledSaveResult,
  CoupledSaveSuccess,
  EchoedMember,
} from "../../../common/collab/change-review.ts";
import { withReason } from "../../../common/display-words.ts";
import {
  hasText,
  isFilledText,
  isMapping,
  isText,
  messageOf,
  textOrEmpty,
} from "../../../common/unknown-values.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import { readEntryFileBytes } from "../../disk/world-file-access.ts";
import { buildRelativePath, type FolderMap } from "../../formats/entry-file-format.ts";
import { dispatchCoupledAcceptance } from "../../saving/persistence-dispatcher.ts";
import { buildSchemaFolderMaps } from "../../schemas/schema-folder-maps.ts";
import { type CopyKeeper, keepCopies } from "../../world/bin/kept-copies.ts";
import { canonicalJson } from "../review/canonical-json.ts";
import type { ReviewDesk } from "../review/served-proposals.ts";
import { currentWorldBinding, isSameWorld } from "../review/world-binding.ts";
import { checkOwnerAcceptance } from "../session/owner-checks.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { verifyAuthorizedCluster } from "./acceptance-authority.ts";
import {
  type AuthorizedAcceptance,
  type LandedAcceptance,
  type Refusal,
  refusal,
} from "./acceptance-types.ts";
import { ownerAcceptanceOf, type ProposalBinarySource, withFilesAtHand } from "./accepted-writes.ts";
import { newDecisionNote } from "./decision-notes.ts";
import { settleAcceptance } from "./decision-settling.ts";
import { landCoupledAcceptanceLocked } from "./ordinary-acceptance.ts";
import { acceptCoupledClusterTrackedLocked } from "./tracked-acceptance.ts";

const FORBIDDEN = [
  "derivation",
  "causedByIndex",
  "caused_by",
  "causedByObjectUid",
  "operation_uid",
  "generated",
];

/** The next opening of the world may still finish these. */
const UNSETTLED_STATUSES = ["interrupted-recoverable", "interrupted-write"];

export async function prepareAndSaveCoupled(
  desk: ReviewDesk,
  request: unknown,
  binaries: ProposalBinarySource | null,
): Promise<CoupledSaveResult> {
  const binding = currentWorldBinding();
  if (!binding) return refusal("no-world", "no world is open, so nothing was written");
  try {
    const { typeToFolder } = await buildSchemaFolderMaps(binding.root);
    if (!isSameWorld(binding)) return worldChanged();
    const authorized = await authorizeCoupledSave(desk, binding.root, request);
    return authorized.ok ? await carryOut(desk, authorized, typeToFolder, binaries) : authorized;
  } catch (error) {
    const kind = isMapping(error) ? error["kind"] : undefined;
    return refusal(isText(kind) ? kind : "invalid-intent", messageOf(error));
  }
}

function worldChanged(): Refusal {
  return refusal("world-changed", "the world moved while this was being prepared, so nothing was written");
}

// ---- Authority ---------------------------------------------------------------------------------------------

async function authorizeCoupledSave(
  desk: ReviewDesk,
  root: string,
  request: unknown,
): Promise<AuthorizedAcceptance | Refusal> {
  const read = readRequest(request);
  if (isText(read)) return refusal("invalid-intent", read);
  const { intent, authorization, members } = read;

  // Before the authorization is spent, so that an outage leaves the decision there to be made again.
  const owner = await checkOwnerAcceptance(desk.session, root);
  if (!owner.ok) return refusal(owner.code === "owner-unverified" ? owner.code : "not-owner", owner.reason);
  const verified = verifyAuthorizedCluster(
    desk,
    authorization,
    members?.map(({ objectUid }) => objectUid),
  );
  if (!verified.ok) return refusal("unauthorized-cluster", verified.reason);
  if (currentWorldBinding()?.root !== root) return worldChanged();
  if (members?.some((echoed) => !verified.plan.members.some((planned) => agree(echoed, planned)))) {
    return refusal(
      "unauthorized-content",
      "this save does not match the change Tavro authorised you to accept, so nothing was written",
    );
  }
  return { ok: true, intent, worldRoot: root, worldUid: owner.worldUid, verified };
}

function readRequest(
  request: unknown,
): { intent: string; authorization: unknown; members: EchoedMember[] | null } | string {
  if (!isMapping(request)) return "no coupled save was described";
  const { intent, authorization, members = null } = request;
  if (!hasText(intent)) return "every write states the intent it serves";
  if (members === null) return { intent, authorization, members };
  if (!Array.isArray(members)) return "the members of a coupled save are a list";
  const problem = Array.from(members, memberProblem).find(isText);
  return problem ?? { intent, authorization, members: members as EchoedMember[] };
}

function memberProblem(member: unknown): string | null {
  if (!isMapping(member)) return "every member describes one entry";
  const forbidden = FORBIDDEN.find((key) => Object.hasOwn(member, key));
  if (forbidden)
    return `a save may ask for content, never for canonical causality (member carried '${forbidden}')`;
  if (!isFilledText(member["objectUid"])) return "every member of a coupled save names the change it applies";
  if (!isText(member["type"]) || !isText(member["id"])) return "every member names the entry it writes";
  if (!isMapping(member["frontmatter"])) return "every member carries the fields it would write";
  if (!isText(member["body"])) return "every member carries the body it would write";
  if (!isFilledText(member["expectedByteHash"]))
    return "every member carries the token for the bytes that were reviewed";
  return null;
}

function agree(echoed: EchoedMember, planned: AcceptancePlanMember): boolean {
  return (
    echoed.objectUid === planned.objectUid &&
    echoed.type === planned.entryType &&
    echoed.id === planned.entryId &&
    echoed.expectedByteHash === planned.expectedByteHash &&
    echoed.body === planned.body &&
    canonicalJson(echoed.frontmatter) === canonicalJson(planned.frontmatter)
  );
}

// ---- Landing and verdict -----------------------------------------------------------------------------------

async function carryOut(
  { session, copies }: ReviewDesk,
  authorized: AuthorizedAcceptance,
  typeToFolder: FolderMap,
  source: ProposalBinarySource | null,
): Promise<CoupledSaveResult> {
  const { worldRoot, worldUid, verified } = authorized;
  const binaries = source && (await withFilesAtHand(verified, source));
  const note = newDecisionNote(worldRoot, worldUid);
  const acceptance = { ...authorized, binaries, note };
  try {
    if (verified.replacesOwners) {
      await keepOwnersVersion(copies, authorized, typeToFolder).catch((error: unknown) => {
        throw new Error(withReason("Nothing was written, for your own version could not be kept:", error));
      });
    }
    const landing = await dispatchCoupledAcceptance(worldRoot, typeToFolder, {
      ordinaryLocked: () => landCoupledAcceptanceLocked(acceptance, typeToFolder),
      trackedLocked: (attestation) => acceptCoupledClusterTrackedLocked(acceptance, attestation),
    });
    const result = landing.ok ? await finishCoupledLanding(session, authorized, landing) : landing;
    if (!UNSETTLED_STATUSES.includes(result.status)) await note.remove();
    return result;
  } finally {
    note.release();
  }
}

/** Who takes a collaborator's text over their own may miss a sentence of it later. */
async function keepOwnersVersion(
  copies: CopyKeeper,
  { worldRoot, worldUid, verified }: AuthorizedAcceptance,
  typeToFolder: FolderMap,
): Promise<void> {
  const now = new Date();
  for (const { entryType, entryId, frontmatter, expectedByteHash } of verified.plan.members) {
    const path = buildRelativePath(entryType, entryId, typeToFolder);
    const label = `Your version of ${textOrEmpty(frontmatter["name"]) || entryId}, kept when you took a collaborator's (${now.toLocaleDateString("en-GB", { dateStyle: "medium" })})`;
    await keepCopies({ ...copies, worldUid }, label, [path], async () => {
      const text = await readEntryFileBytes(worldRoot, path);
      // Over any other bytes nothing is written.
      return text && entryByteHash(text.toString()) === expectedByteHash ? text : null;
    });
  }
}

/** Outside the locks, since it may use the network. It never turns a save into a failure. */
async function finishCoupledLanding(
  session: LiveSessionAuthority,
  { worldRoot, verified }: AuthorizedAcceptance,
  { minted, ...landing }: LandedAcceptance,
): Promise<CoupledSaveSuccess> {
  const { status, results } = landing;
  const remembered = await settleAcceptance(session, worldRoot, ownerAcceptanceOf(verified), {
    status,
    minted,
  });
  const created = [...minted].flatMap(
    ([memberUid, { canonicalObjectUid: objectUid, entryType, entryId }]) => {
      const result = results.find(({ type, id }) => type === entryType && id === entryId);
      return result ? [{ memberUid, objectUid, entryType, entryId, relativePath: result.relativePath }] : [];
    },
  );
  return {
    ...landing,
    appliedByObject: Object.fromEntries(
      verified.plan.members.map((member) => [member.objectUid, member.appliedFields]),
    ),
    ...(created.length > 0 && { created }),
    ...remembered,
    ...(verified.replacesOwners && { isOwnersInBin: true as const }),
    ...(status === "saved-cleanup-pending" && { recoveryPending: true }),
  };
}
