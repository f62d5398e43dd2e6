/** The collaboration service's proposals, their files and the verdicts on them. Every route checks token and role. */
import { isProposalBinaryKind, proposalBinaryFilenameProblem } from "../../common/collab/proposal-files.ts";
import {
  isLowerCaseUuid,
  MAX_PROPOSAL_BINARY_BYTES,
  type ProposalBinary,
  type ProposedChangeSet,
} from "../../common/collab/proposals.ts";
import { ROLES_THAT_MAY_PROPOSE, type WorldRole } from "../../common/collab/roles.ts";
import type { VerdictReport } from "../../common/collab/verdict-report.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { receiveHostedChangeSet } from "../../core/collab/proposals/delivery-boundary.ts";
import { stagedImageContentProblem } from "../../core/collab/proposals/picture-signatures.ts";
import { attestProposalIdentity } from "../../core/collab/review/proposal-attestation.ts";
import { decisionKey, readVerdictReport } from "../../core/collab/verdicts/pending-verdicts.ts";
import { byteSha256Hex } from "../../core/formats/canonical-hash.ts";
import { type Caller, type CollaborationService } from "./collaboration-state.ts";
import { collaborationStandIn } from "./collaboration.ts";
import { Refusal, type ServiceRequest } from "./frame/server.ts";
import type { StandIn } from "./frame/stand-ins.ts";

const ROUTE = "/vodeziz-eviz/proposals";

/**
 * The role is the one held at delivery and is not touched by these routes when the author's role
 * changes later.
 */
export interface StoredProposal {
  worldUid: string;
  /** Empty once the account is erased. */
  authorAccountId: string;
  authorRoleAtDelivery: WorldRole;
  changeSet: ProposedChangeSet;
}

/**
 * A file is uploaded before its proposal exists, so it carries the four ids that tie the two
 * together: world, account, change set and binary.
 */
export interface StoredFile extends Pick<ProposalBinary, "binaryId"> {
  worldUid: string;
  accountId: string;
  changesetUid: string;
  bytes: Uint8Array;
}

/**
 * The report as it was sent, with what the service itself adds. `reportKey` is how a repeated
 * report is recognised.
 */
export interface RecordedVerdict extends VerdictReport {
  worldUid: string;
  reportKey: string;
  recordedAt: string;
  decidedByAccountId: string;
}

/** Oldest first. A test may put into them what the routes would never let in. */
export interface ProposalsService {
  readonly proposals: StoredProposal[];
  readonly files: StoredFile[];
  readonly verdicts: RecordedVerdict[];
}

/**
 * The three groups of routes share the arrays in `kept`, and the same object is returned. What a
 * test pushes into it is therefore seen by the next request.
 */
export const proposalsStandIn: StandIn<ProposalsService> = async (standIns) => {
  const service = await standIns.use(collaborationStandIn);
  const kept: ProposalsService = { proposals: [], files: [], verdicts: [] };
  addProposalRoutes(service, kept);
  addFileRoutes(service, kept);
  addVerdictRoutes(service, kept);
  return kept;
};

const refusal = (status: number, error: string) => new Refusal(status, { error });
/**
 * Gives undefined for a body that is no mapping, and leaves it to the reader of the value to
 * refuse it.
 */
const memberOf = ({ json }: ServiceRequest, key: string) => (isMapping(json) ? json[key] : undefined);

/**
 * Guards what adds proposals or files. Reading goes through `callerOf` alone, so it still works in
 * a closed world for those who remain members.
 */
function proposerOf(service: CollaborationService, request: ServiceRequest): Caller {
  const caller = service.callerOf(request);
  if (!ROLES_THAT_MAY_PROPOSE.includes(caller.role)) throw refusal(403, "role-may-not-propose");
  if (caller.world.closedAt !== null) throw refusal(409, "world-closed");
  return caller;
}

/** The owner sees every proposal of the world, and everybody else their own. */
function proposalsFor({ world, account, role }: Caller, kept: ProposalsService): StoredProposal[] {
  return kept.proposals.filter(
    (row) => row.worldUid === world.worldUid && (role === "owner" || row.authorAccountId === account.id),
  );
}

/**
 * Searches what the caller may see, so somebody else's proposal gets the same 404 as one that does
 * not exist.
 */
function proposalFor(caller: Caller, kept: ProposalsService, changesetUid: string | null): StoredProposal {
  const proposal = proposalsFor(caller, kept).find(
    ({ changeSet }) => changeSet.changesetUid === changesetUid,
  );
  if (!proposal) throw refusal(404, "unknown-proposal");
  return proposal;
}

/**
 * Matches on the author named in the change set, not on `authorAccountId`, which may have been
 * emptied. The upload route never stores two files under the same four ids; if a test does, the
 * later one is found.
 */
function fileOf(
  kept: ProposalsService,
  proposal: StoredProposal,
  binaryId: string | null,
): StoredFile | undefined {
  return kept.files.findLast(
    (file) =>
      file.worldUid === proposal.worldUid &&
      file.accountId === proposal.changeSet.author &&
      file.changesetUid === proposal.changeSet.changesetUid &&
      file.binaryId === binaryId,
  );
}

/**
 * Files come first: the author uploads each binary, then posts the change set that refers to them.
 */
function addProposalRoutes(service: CollaborationService, kept: ProposalsService): void {
  service.server.route(`POST ${ROUTE}`, (request) => {
    const { account, role, world } = proposerOf(service, request);
    const { worldUid } = world;
    // Collected from the whole world, not just from this author, so a change set uid can be
    // delivered once per world.
    const seen = kept.proposals
      .filter((row) => row.worldUid === worldUid)
      .map((row) => row.changeSet.changesetUid);
    const context = { worldUid, accountId: account.id, role };
    const received = receiveHostedChangeSet(memberOf(request, "changeSet"), context, new Set(seen));
    if (received.outcome === "refused")
      throw refusal(received.code === "duplicate-delivery" ? 409 : 400, received.code);

    const { changeSet } = received;
    // Built before it is accepted, because `fileOf` needs a proposal to look by. It is not stored
    // until every binary has been found.
    const proposal = { worldUid, authorAccountId: account.id, authorRoleAtDelivery: role, changeSet };
    for (const { binaryId, sha256 } of changeSet.binaries ?? []) {
      const file = fileOf(kept, proposal, binaryId);
      // The bytes are hashed again, so a file whose content differs from what the change set
      // declares counts as missing. A change set without binaries skips the loop.
      if (!file || byteSha256Hex(file.bytes) !== sha256) throw refusal(409, "binaries-missing");
    }
    kept.proposals.push(proposal);
    return { status: 201, json: { delivered: changeSet.changesetUid } };
  });

  service.server.route(`GET ${ROUTE}`, (request) => {
    const proposals = proposalsFor(service.callerOf(request), kept);
    // Names are given for the authors of visible proposals alone, so a member who is not the owner
    // learns of no other author here. An id without an account simply yields no entry.
    const authorIds = new Set(proposals.map((row) => row.authorAccountId));
    const authors = service.accounts.all
      .filter(({ id }) => authorIds.has(id))
      .map((account) => ({
        accountId: account.id,
        ...(account.displayName
          ? { outcome: "named", displayName: account.displayName }
          : { outcome: "unnamed" }),
        handle: service.handleOf(account) ?? undefined,
      }));
    return { json: { proposals, authors } };
  });
}

function addFileRoutes(service: CollaborationService, kept: ProposalsService): void {
  service.server.route(`PUT ${ROUTE}/binary`, (request) => {
    const { account, world } = proposerOf(service, request);
    const { bytes, query } = request;
    const {
      changeset: changesetUid,
      binary: binaryId,
      kind,
      filename = "",
      size,
      sha256,
    } = Object.fromEntries(query);
    // A missing parameter is undefined here. The change set uid needs only to be present, as no
    // proposal exists yet to compare it with.
    if (!changesetUid || !isLowerCaseUuid(binaryId) || !isProposalBinaryKind(kind)) {
      throw refusal(400, "malformed-request");
    }
    if (proposalBinaryFilenameProblem(filename, kind)) throw refusal(400, "malformed-request");
    if (bytes.length > MAX_PROPOSAL_BINARY_BYTES) throw refusal(413, "too-large");
    // The size is compared as text: for 123 bytes "123" passes, while "0123" or no size at all is
    // refused.
    if (String(bytes.length) !== size || byteSha256Hex(bytes) !== sha256)
      throw refusal(400, "binary-mismatch");
    if (kind === "image" && stagedImageContentProblem(bytes, filename)) throw refusal(400, "not-a-picture");

    const place = { worldUid: world.worldUid, accountId: account.id, changesetUid, binaryId };
    // Compares all four ids of `place`, so the same binary id in another change set or from
    // another account is a separate file.
    const stored = kept.files.find((file) =>
      Object.entries(place).every(([key, value]) => Reflect.get(file, key) === value),
    );
    // What a delivered proposal refers to cannot be swapped afterwards.
    if (stored && byteSha256Hex(stored.bytes) !== sha256) throw refusal(409, "binary-mismatch");
    // Sending the same bytes again adds no second row and answers 200 instead of 201, so an upload
    // can be repeated after a lost answer.
    if (!stored) kept.files.push({ ...place, bytes });
    return { status: stored ? 200 : 201, json: { stored: binaryId } };
  });

  service.server.route(`GET ${ROUTE}/binary`, (request) => {
    // A file is reached through its proposal. Until that is delivered, even the uploader gets
    // `unknown-proposal`.
    const proposal = proposalFor(service.callerOf(request), kept, request.query.get("changeset"));
    const file = fileOf(kept, proposal, request.query.get("binary"));
    if (!file) throw refusal(404, "unknown-binary");
    return { headers: { "content-type": "application/octet-stream" }, body: file.bytes };
  });
}

function addVerdictRoutes(service: CollaborationService, kept: ProposalsService): void {
  service.server.route(`POST ${ROUTE}/verdict/granular`, (request) => {
    const caller = service.callerOf(request);
    if (caller.role !== "owner") throw refusal(403, "role-may-not-decide");
    const raw = memberOf(request, "verdict");
    const report = readVerdictReport(raw);
    // The world and the deciding account are set by the service, so a body that tries to name
    // either is refused, not silently overridden.
    if (!report || (isMapping(raw) && ("worldUid" in raw || "decidedByAccountId" in raw))) {
      throw refusal(400, "malformed-verdict");
    }
    const { worldUid, changeSet } = proposalFor(caller, kept, report.changesetUid);
    // Computed afresh from the stored change set. A verdict formed on different content does not
    // match and is refused.
    if (report.proposalAttestation !== attestProposalIdentity(changeSet))
      throw refusal(409, "attestation-mismatch");
    const proposed = new Set(changeSet.objects.map(({ objectUid }) => objectUid));
    // Each object must belong to the proposal and must be decided in some way. One that is not
    // rejected whole and has no accepted and no rejected field spoils the whole report.
    for (const { objectUid, wholeRejected, acceptedFields, rejectedFields } of report.objects) {
      const decidesNothing = !wholeRejected && acceptedFields.length + rejectedFields.length === 0;
      if (!proposed.has(objectUid) || decidesNothing) throw refusal(400, "malformed-verdict");
    }

    // A repeated report finds its key and is answered without a new row, so the first one keeps
    // its time.
    const reportKey = decisionKey(worldUid, report);
    if (kept.verdicts.some((row) => row.reportKey === reportKey))
      return { json: { recorded: "already-reported" } };
    // Readers order verdicts by this time, so no two share one.
    const afterLast = Date.parse(kept.verdicts.at(-1)?.recordedAt ?? "") + 1 || 0;
    // If the last verdict is stamped .500 and the clock also says .500, this one gets .501. The
    // times keep rising even when the clock steps back. Without an earlier verdict `afterLast` is
    // 0 and the clock decides.
    const recordedAt = new Date(Math.max(Date.now(), afterLast)).toISOString();
    // The report is spread first, so the fields set by the service win over any of the same name.
    kept.verdicts.push({ ...report, worldUid, reportKey, recordedAt, decidedByAccountId: caller.account.id });
    return { json: { recorded: "recorded" } };
  });

  service.server.route(`GET ${ROUTE}/verdict/granular`, (request) => {
    const { worldUid, changeSet } = proposalFor(
      service.callerOf(request),
      kept,
      request.query.get("changeset"),
    );
    // The world is compared too, because a change set uid is unique within one world, not across
    // them.
    const verdicts = kept.verdicts.filter(
      (row) => row.worldUid === worldUid && row.changesetUid === changeSet.changesetUid,
    );
    return { json: { verdicts } };
  });
}
