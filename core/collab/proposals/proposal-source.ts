/**
 * From the service's listing to proposals that the owner may look at. Nothing listed is trusted. A row that fails is
 * refused by name and costs only itself; an outage is an error, never an empty list.
 */
import type {
  DeliveryContext,
  DeliveryOutcome,
  DeliveryRefusal,
  ProposedChangeSet,
} from "../../../common/collab/proposals.ts";
import { isWorldRole } from "../../../common/collab/roles.ts";
import { isFilledText, isMapping, isText } from "../../../common/unknown-values.ts";
import { inPortions } from "../../base/in-portions.ts";
import { giveWay } from "../../base/quick-work.ts";
import { checkProposalBases, fingerprintOfBase } from "./base-fingerprints.ts";
import { malformed, OTHER_AUTHOR, receiveDeliveredChangeSet, refusal } from "./delivery-boundary.ts";
import type { HostedListOutcome } from "./proposal-routes.ts";

const UNAVAILABLE = "hosted-proposals-unavailable";
/** The inbox shows nothing before. What comes later is there at the next look. */
const FILES_PATIENCE_MS = 10_000;

export type DeliveryContextRead =
  | { state: "active"; context: DeliveryContext }
  /** Nobody could look. */
  | { state: "unavailable"; code: string; reason: string }
  /** Not collaborating, and nothing is wrong. */
  | { state: "idle" };

export class HostedProposalsUnavailableError extends Error {
  override readonly name = "HostedProposalsUnavailableError";
  readonly kind = UNAVAILABLE;
  readonly code: string;

  constructor(code: string, reason: string) {
    super(reason);
    this.code = code;
  }
}

export function isHostedProposalsUnavailable(error: unknown): error is HostedProposalsUnavailableError {
  return isMapping(error) && error["kind"] === UNAVAILABLE;
}

export interface ProposalSourceServices {
  context: () => Promise<DeliveryContextRead>;
  list: (worldUid: string) => Promise<HostedListOutcome>;
  /** Fetches and verifies every file that the set declares. */
  reviewBinaries: (
    worldUid: string,
    changeSet: ProposedChangeSet,
  ) => Promise<{ ok: true } | { ok: false; kind: string; reason: string }>;
  onRefused: (refusals: DeliveryRefusal[]) => void;
}

export function hostedProposalSource(services: ProposalSourceServices): () => Promise<ProposedChangeSet[]> {
  return async () => {
    const read = await services.context();
    if (read.state === "unavailable") throw new HostedProposalsUnavailableError(read.code, read.reason);
    if (read.state === "idle") return [];
    const listing = await services.list(read.context.worldUid);
    if (listing.outcome !== "listed") {
      const code = listing.outcome === "refused" ? listing.code : "unreachable";
      throw new HostedProposalsUnavailableError(code, listing.reason);
    }

    // Two rows with one uid both pass. Keeping the first would let the order of arrival choose what the owner sees.
    // Some at once: each whose files do not come costs a wait.
    const rows = await inPortions(listing.payloads, async (payload) => {
      await giveWay();
      const row = readRow(payload, read.context);
      if (row.outcome === "refused") return { refusal: row };
      const set = await reviewableSet(read.context.worldUid, row.changeSet, services);
      if (isText(set)) return { refusal: malformed(set) };
      const authorName = listing.authors?.get(set.author)?.displayName;
      return { set: { ...set, ...(authorName && { authorName }) } };
    });
    const refusals = rows.flatMap(({ refusal: refused }) => refused ?? []);
    if (refusals.length > 0) services.onRefused(refusals);
    return rows.flatMap(({ set }) => set ?? []);
  };
}

function readRow(row: unknown, reader: DeliveryContext): DeliveryOutcome {
  if (!isMapping(row)) return malformed("a listed proposal was not readable");
  const { worldUid, authorAccountId, authorRoleAtDelivery: role, changeSet } = row;
  if (!isFilledText(worldUid)) return malformed("a listed proposal did not say which world it belongs to");
  if (!isText(authorAccountId)) return malformed("a listed proposal did not say who sent it");
  if (!isWorldRole(role)) return malformed("a listed proposal named a role Tavro does not recognise");
  if (changeSet === undefined) return malformed("a listed proposal carried no change to review");
  if (worldUid !== reader.worldUid) {
    return refusal("world-mismatch", "that change belongs to a different world than the one you have open");
  }
  if (!isMapping(changeSet)) return receiveDeliveredChangeSet(changeSet, reader);

  // The service stamps the role into what it stores, and the boundary refuses any envelope that names one.
  const { authorRole, ...unstamped } = changeSet;
  // An erased author stays in the envelope as stored: every verdict attests to just those bytes.
  const isErased = authorAccountId === "";
  if (!isErased && changeSet["author"] !== undefined && changeSet["author"] !== authorAccountId) {
    return refusal("author-mismatch", OTHER_AUTHOR);
  }
  if (!isErased && authorRole !== undefined && authorRole !== role) {
    return refusal(
      "role-claim-in-payload",
      "that change claims a role the Vodeziz’ Eviz did not record for it",
    );
  }
  const received = receiveDeliveredChangeSet(unstamped, reader, new Set(), role);
  if (received.outcome === "accepted" && isErased) received.changeSet.authorErased = true;
  return received;
}

/** What the grammar allows and a review cannot take. Let through, one such row would close the whole inbox. */
function reviewProblem(set: ProposedChangeSet): string | null {
  const bases = checkProposalBases(set);
  if (!bases.ok) return bases.reason;
  const uids = [set.changesetUid, ...set.objects.map(({ objectUid }) => objectUid)];
  const unusable = uids.map(identifierProblem).find((problem) => problem !== null);
  if (unusable) return unusable;
  // The fingerprint leaves out a few stamps by name. Under numbers, none of them escapes the bounds.
  const unbounded = set.objects.find(({ base, proposed }) =>
    [base, proposed].some(
      (state) => state && !fingerprintOfBase({ frontmatter: numbered(state.frontmatter), body: "" }).ok,
    ),
  );
  return unbounded
    ? `${unbounded.label}: what this change carries is nested too deeply or holds a number too large to review`
    : null;
}

export function identifierProblem(uid: string): string | null {
  if (/^\.\.?$|[/\\]/.test(uid)) return "an identifier in this change is a path";
  return uid.includes(" ")
    ? "an identifier in this change holds a space, so no decision about it could be kept"
    : null;
}

function numbered(frontmatter: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(Object.values(frontmatter).entries());
}

/** Or why it is refused. One without its files is listed too: left out, it would look as if nobody had sent it. */
async function reviewableSet(
  worldUid: string,
  set: ProposedChangeSet,
  { reviewBinaries }: ProposalSourceServices,
): Promise<ProposedChangeSet | string> {
  const problem = reviewProblem(set);
  if (problem !== null || !set.binaries) return problem ?? set;
  let timer: NodeJS.Timeout | undefined;
  const patience = new Promise<null>((late) => (timer = setTimeout(late, FILES_PATIENCE_MS, null)));
  const files = await Promise.race([reviewBinaries(worldUid, set), patience]);
  clearTimeout(timer);
  if (!files) return { ...set, filesProblem: "they have not all arrived yet" };
  if (files.ok) return set;
  return files.kind === "mismatch"
    ? `a file sent with this change is not the one it declared: ${files.reason}`
    : { ...set, filesProblem: files.reason };
}
