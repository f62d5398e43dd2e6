// What was decided about these changes in another copy of the world: by an owner before this one, or on another computer.
// This copy keeps no record of it. What was accepted there may be missing here, and can then still be taken.

import { identityOfEntry } from "../../../common/collab/entry-identity.ts";
import { type DispositionFile, pairKey } from "../../../common/collab/change-review.ts";
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { type VerdictReadOutcome, withLaterRuling } from "../../../common/collab/verdicts.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import { byCodeUnits } from "../../../common/text-order.ts";
import { readAuthActivation } from "../../account/access-token.ts";
import { ACCEPTING_ROLE } from "../session/owner-checks.ts";
import { resolveVodezizEvizEndpoint } from "../session/service-address.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { readHostedGranularVerdicts } from "../verdicts/verdict-read-back.ts";
import type { AttestedProposal } from "./proposal-attestation.ts";

export interface EarlierRuling {
  taken: readonly string[];
  /** What is not to be offered again. */
  closed: "all" | readonly string[];
}

/** By pair key. */
export type EarlierRulings = ReadonlyMap<string, EarlierRuling>;

export interface VerdictSource {
  read(changesetUid: string): Promise<VerdictReadOutcome>;
  /** The owner has decided since. */
  forget(changesetUid: string): void;
}

/** The inbox does not wait longer. What nobody could tell by then is listed as undecided. */
const PATIENCE_MS = 4000;
const REQUESTS_AT_ONCE = 6;
/** Each decision loads the inbox again, and every change set costs a request. */
const STAYS_TRUE_MS = 60_000;

/** Undefined where no service is configured. Only the owner is told what others decided. */
export function currentVerdictSource(session: LiveSessionAuthority): VerdictSource | undefined {
  const endpoint = resolveVodezizEvizEndpoint();
  if (!endpoint.ok) return undefined;
  const accessToken = async () => (await readAuthActivation())?.accessToken ?? null;
  const answers = new Map<string, { answer: VerdictReadOutcome; worldUid: string; readAt: number }>();
  return {
    async read(changesetUid) {
      const activation = session.currentActivation();
      if (activation?.role !== ACCEPTING_ROLE)
        return { outcome: "unreachable", reason: "this account is not known to own the world now" };
      const { worldUid } = activation;
      const known = answers.get(changesetUid);
      if (known?.worldUid === worldUid && performance.now() - known.readAt < STAYS_TRUE_MS)
        return known.answer;
      const answer = await readHostedGranularVerdicts(worldUid, changesetUid, { endpoint, accessToken });
      if (answer.outcome === "decided" || answer.outcome === "undecided")
        answers.set(changesetUid, { answer, worldUid, readAt: performance.now() });
      return answer;
    },
    forget: (changesetUid) => void answers.delete(changesetUid),
  };
}

export async function readEarlierRulings(
  deliveries: readonly AttestedProposal[],
  {
    entries,
    file,
    source,
  }: { entries: readonly ParsedEntry[]; file: DispositionFile | null; source: VerdictSource },
): Promise<EarlierRulings> {
  const decidedHere = new Set(
    Object.values(file?.objects ?? {}).map((record) => pairKey(record.changesetUid, record.objectUid)),
  );
  const unknown = deliveries.filter(({ set }) =>
    set.objects.some(({ objectUid }) => !decidedHere.has(pairKey(set.changesetUid, objectUid))),
  );
  for (const delivery of deliveries)
    if (!unknown.includes(delivery)) source.forget(delivery.set.changesetUid);
  const verdicts = await verdictsOn(
    unknown.map(({ set: { changesetUid }, identityAttestation }) => ({ changesetUid, identityAttestation })),
    source,
  );
  const inWorld = new Set(entries.map(identityOfEntry));
  return new Map(
    [...verdicts].map(([key, verdict]) => {
      const { wholeRejected, acceptedFields, rejectedFields, acceptedCreate } = verdict;
      const isOver = wholeRejected || (acceptedCreate && inWorld.has(acceptedCreate.canonicalObjectUid));
      return [key, { taken: wholeRejected ? [] : acceptedFields, closed: isOver ? "all" : rejectedFields }];
    }),
  );
}

/**
 * The fields of this entry that another copy has taken by now, however old the listing is: a refusal that did not know of
 * them would tell the collaborator that they are not in the world.
 */
export async function takenByNow(
  proposal: DecidedProposal,
  source: VerdictSource,
): Promise<(objectUid: string) => readonly string[]> {
  const { changesetUid } = proposal;
  source.forget(changesetUid);
  const verdicts = await verdictsOn([proposal], source);
  return (objectUid) => {
    const verdict = verdicts.get(pairKey(changesetUid, objectUid));
    return verdict && !verdict.wholeRejected ? verdict.acceptedFields : [];
  };
}

interface DecidedProposal {
  changesetUid: string;
  identityAttestation: string;
}

/** By pair key. */
async function verdictsOn(
  proposals: readonly DecidedProposal[],
  source: VerdictSource,
): Promise<ReadonlyMap<string, ObjectVerdict>> {
  const found = new Map<string, ObjectVerdict>();
  const waiting = [...proposals];
  let isOver = false;
  const askOneByOne = async () => {
    for (let next = waiting.shift(); next && !isOver; next = waiting.shift()) {
      const { changesetUid, identityAttestation } = next;
      const read = await source.read(changesetUid);
      if (isOver) return;
      if (read.outcome === "unreachable") isOver = true;
      if (read.outcome !== "decided") continue;
      const rows = read.verdicts.filter((row) => row.proposalAttestation === identityAttestation);
      for (const { objects } of rows.toSorted((a, b) => byCodeUnits(a.recordedAt, b.recordedAt)))
        for (const verdict of objects) {
          const key = pairKey(changesetUid, verdict.objectUid);
          found.set(key, withLaterRuling(found.get(key), verdict));
        }
    }
  };
  let timer: NodeJS.Timeout | undefined;
  const patience = new Promise((done) => (timer = setTimeout(done, PATIENCE_MS)));
  await Promise.race([Promise.all(Array.from({ length: REQUESTS_AT_ONCE }, askOneByOne)), patience]);
  clearTimeout(timer);
  isOver = true;
  return found;
}
